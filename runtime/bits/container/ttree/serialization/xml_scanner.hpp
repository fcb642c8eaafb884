#pragma once

#include "runtime/bits/container/ttree/serialization/formats.hpp"
#include "runtime/bits/error/error.hpp"

#include <string>
#include <string_view>
#include <vector>

namespace orvan::rt::bits::ttree
{

/// Splits an XML text into its parts, in place, and checks that it is well-formed: raises RapidxmlLoadError
/// where it isn't. Skips comments, declarations and document types. The text ends at its first NUL.
///
/// A copy goes on from the same place.
class XmlScanner
{
public:
    enum class Part
    {
        Element, ///< its attributes follow, then its content, then its end
        Attribute,
        ElementEnd,
        Text,
        CharacterData,
        Instruction,
        TextEnd,
    };

    XmlScanner(std::string_view text, args::XmlWhitespaces whitespaces);

    Part Next();

    /// The name of the element or attribute or the target of the instruction, a piece of the scanned text.
    std::string_view Name() const { return name_; }

    /// The value of the attribute, the text or the data of the instruction as it is written, a piece of the
    /// scanned text.
    std::string_view Source() const { return source_; }

    /// The source with its references replaced; a malformed one raises its error only here. Valid until the
    /// next call.
    std::string_view Decode();

    /// How many elements are open.
    std::size_t Depth() const { return openNames_.size(); }

    // Where a piece of the scanned text begins, counted from 1.
    diag::LineInfo LineOf(std::string_view piece) const;
    diag::ColumnInfo ColumnOf(std::string_view piece) const;

private:
    Part ReadElement();
    Part ReadAttribute();
    Part ReadText();
    bool ReadCharacterData();
    bool ReadInstruction();
    Part ReadElementEnd();
    Part EndElement();
    void SkipDocumentType();
    std::size_t DecodeReference(std::string_view source);

    void SkipBlanks();

    bool Take(char character)
    {
        const bool isThere = rest_.starts_with(character);
        rest_.remove_prefix(isThere);
        return isThere;
    }

    bool Take(std::string_view token);
    void Expect(char character, const const_string& phrase);
    std::string_view TakePast(std::string_view token);
    [[noreturn]] void Fail(const const_string& phrase, std::string_view piece) const;

    [[noreturn]] void Fail(const const_string& phrase) const { Fail(phrase, rest_); }

    std::string_view text_;
    std::string_view rest_;
    bool trimsText_;
    bool isInTag_ = false;
    std::vector<std::string_view> openNames_;
    std::string_view name_;
    std::string_view source_;
    std::string decoded_;
};

} // namespace orvan::rt::bits::ttree
