/*
 * Signs a message with a private key given as raw bytes, after checking that the key is usable on
 * the curve.
 */
#include "physics/common/rir/signature.hpp"

#include "runtime/bits/error/error.hpp"

#include <cryptopp/eccrypto.h>
#include <cryptopp/oids.h>
#include <cryptopp/osrng.h>
#include <cryptopp/sha.h>

namespace orvan::physics::rir
{

namespace
{

const CryptoPP::byte* BytesOf(std::span<const char> text)
{
    return reinterpret_cast<const CryptoPP::byte*>(text.data());
}

} // namespace

Array<char> Sign(std::span<const char> message, std::span<const char> key)
{
    CryptoPP::AutoSeededRandomPool random;
    CryptoPP::ECDSA<CryptoPP::ECP, CryptoPP::SHA384>::Signer signer;
    const CryptoPP::Integer exponent(BytesOf(key), key.size());
    signer.AccessKey().Initialize(CryptoPP::ASN1::secp384r1(), exponent);
    // Turns down an exponent that is zero or not below the order of the curve's group.
    if (!signer.GetKey().Validate(random, 0))
        ORVAN_RAISE(rt::diag::ValueError, "signing key is invalid");
    Array<char> signature(signer.SignatureLength());
    // The signer draws a fresh random number each time, so signing one message twice gives
    // different signatures.
    signer.SignMessage(random, BytesOf(message), message.size(),
                       reinterpret_cast<CryptoPP::byte*>(signature.data()));
    return signature;
}

} // namespace orvan::physics::rir
