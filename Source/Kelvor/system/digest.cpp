/*
 * Computes CRC-16, CRC-32 or SHA-1 over bytes that a source hands over piece by piece. MakeDigest
 * picks the algorithm, whose state carries on from piece to piece, so the way the bytes are split
 * doesn't change the digest.
 */
#include "Source/Kelvor/system/digest.hpp"

#include "runtime/bits/error/error.hpp"

#include <boost/crc.hpp>
#include <cryptopp/sha.h>

namespace orvan::kelvor
{

namespace
{

template <typename Crc>
TArray<std::uint8_t> MakeCrc(const ByteSource& source)
{
    Crc crc;
    source([&](std::string_view bytes) { crc.process_bytes(bytes.data(), bytes.size()); });
    TArray<std::uint8_t> digest;
    // A 32-bit checksum of 0xCBF43926 is taken at shifts 0, 8, 16 and 24 and becomes 26 39 F4 CB.
    for (unsigned shift = 0; shift < Crc::bit_count; shift += 8)
        digest.push_back(static_cast<std::uint8_t>(crc.checksum() >> shift));
    return digest;
}

TArray<std::uint8_t> MakeSha1(const ByteSource& source)
{
    CryptoPP::SHA1 hash;
    source([&](std::string_view bytes)
           { hash.Update(reinterpret_cast<const CryptoPP::byte*>(bytes.data()), bytes.size()); });
    TArray<std::uint8_t> digest(CryptoPP::SHA1::DIGESTSIZE);
    hash.Final(digest.data());
    return digest;
}

} // namespace

TArray<std::uint8_t> MakeDigest(EKelvorHashFunction hashFunction, const ByteSource& source)
{
    switch (hashFunction)
    {
    case EKelvorHashFunction::crc16:
        return MakeCrc<boost::crc_16_type>(source);
    case EKelvorHashFunction::crc32:
        return MakeCrc<boost::crc_32_type>(source);
    case EKelvorHashFunction::sha1:
        return MakeSha1(source);
    }
    // Reached by a value outside the enumeration, such as a number cast to it.
    ORVAN_RAISE(rt::diag::ArgumentError, "hash function is invalid",
                rt::diag::ValueInfo<EKelvorHashFunction>(hashFunction));
}

} // namespace orvan::kelvor
