#include "engine/core/text.hpp"

#include "runtime/bits/container/string/coerce.hpp"
#include "runtime/bits/error/error.hpp"

#include <boost/locale/utf.hpp>

#include <algorithm>
#include <iterator>
#include <limits>
#include <mutex>
#include <unordered_map>
#include <vector>

namespace utf = boost::locale::utf;
using orvan::const_string;

namespace
{

constexpr std::size_t kMaxLength = std::numeric_limits<std::int32_t>::max();

void CheckLength(std::size_t length)
{
    if (length > kMaxLength)
        ORVAN_RAISE(orvan::rt::diag::ValueError, "text is too long", orvan::rt::diag::SizeInfo(length));
}

/// Calls `visit` with each character of text in any of Unicode's forms.
template <typename Unit, typename Visit>
void ForEachCharacter(std::basic_string_view<Unit> text, Visit visit)
{
    const Unit* position = text.data();
    const Unit* const end = position + text.size();
    while (position != end)
    {
        const utf::code_point character = utf::utf_traits<Unit>::decode(position, end);
        visit(utf::is_valid_codepoint(character) ? character : 0xFFFD);
    }
}

template <typename Unit>
std::basic_string_view<Unit> WithoutFinalNul(std::basic_string_view<Unit> text)
{
    if (text.ends_with(Unit{}))
        text.remove_suffix(1);
    return text;
}

template <typename Unit>
std::u16string ToUtf16(std::basic_string_view<Unit> text)
{
    std::u16string result;
    result.reserve(text.size());
    ForEachCharacter(text, [&](utf::code_point character)
                     { utf::utf_traits<TCHAR>::encode(character, std::back_inserter(result)); });
    return result;
}

constexpr bool IsUpperCase(TCHAR unit)
{
    return unit >= 'A' && unit <= 'Z';
}

constexpr bool IsLowerCase(TCHAR unit)
{
    return unit >= 'a' && unit <= 'z';
}

constexpr bool IsDigit(TCHAR unit)
{
    return unit >= '0' && unit <= '9';
}

constexpr TCHAR LowerCase(TCHAR unit)
{
    return IsUpperCase(unit) ? unit + ('a' - 'A') : unit;
}

/// Everything that is called something, kept for the life of the process. Names are also made on the render
/// thread.
class NameTable
{
public:
    static NameTable& Get()
    {
        // Never destroyed, as whatever ends with the process may still have a name.
        static NameTable& table = *new NameTable();
        return table;
    }

    std::uint32_t Add(const FString& text)
    {
        const std::lock_guard lock(mutex_);
        const auto [position, isNew] = entries_.try_emplace(text, static_cast<std::uint32_t>(texts_.size()));
        if (isNew)
            texts_.push_back(&position->first);
        return position->second;
    }

    const FString& Text(std::uint32_t entry)
    {
        const std::lock_guard lock(mutex_);
        return *texts_[entry];
    }

private:
    NameTable() { Add("None"); }

    std::mutex mutex_;
    std::unordered_map<FString, std::uint32_t> entries_;
    std::vector<const FString*> texts_;
};

/// The number that a name's text ends with, as in "Rock_12", which is taken off the text; else 0.
/// Digits that wouldn't come back the same, as in "Rock_012", are part of the text.
std::int32_t TakeNumber(std::u16string_view& text)
{
    constexpr std::size_t kMaxDigits = 9; // these always fit
    const std::size_t underscore = text.rfind(u'_');
    if (underscore == text.npos || underscore == 0)
        return 0;
    const std::u16string_view digits = text.substr(underscore + 1);
    const bool isNumber = !digits.empty() && digits.size() <= kMaxDigits &&
                          (digits.front() != '0' || digits.size() == 1) &&
                          std::ranges::all_of(digits, IsDigit);
    if (!isNumber)
        return 0;
    std::int32_t number = 0;
    for (const TCHAR digit : digits)
        number = 10 * number + (digit - '0');
    text = text.substr(0, underscore);
    return number + 1;
}

} // namespace

FString::FString(const char* text) : FString(ToUtf16(std::string_view(text))) {}

FString::FString(std::u16string text) : text_(std::move(text))
{
    CheckLength(text_.size());
}

FString& FString::operator+=(const FString& other)
{
    CheckLength(text_.size() + other.text_.size());
    text_ += other.text_;
    return *this;
}

std::weak_ordering operator<=>(const FString& left, const FString& right) noexcept
{
    return std::lexicographical_compare_three_way(
        left.text_.begin(), left.text_.end(), right.text_.begin(), right.text_.end(),
        [](TCHAR a, TCHAR b) { return std::weak_ordering(LowerCase(a) <=> LowerCase(b)); });
}

std::size_t std::hash<FString>::operator()(const FString& text) const noexcept
{
    std::uint64_t hash = 0;
    for (const TCHAR unit : std::u16string_view(text))
        hash = orvan::CombineHash(hash, LowerCase(unit));
    return hash;
}

FName::FName(const FString& text)
{
    std::u16string_view base = text;
    number_ = TakeNumber(base);
    if (!base.empty())
        entry_ = NameTable::Get().Add(FString(std::u16string(base)));
}

FString FName::ToString() const
{
    const FString& base = NameTable::Get().Text(entry_);
    return number_ == 0 ? base : base + ("_" + std::to_string(number_ - 1)).c_str();
}

bool FName::IsValidXName(const FString& text)
{
    return std::u16string_view(text).find_first_of(u"\"' ,\n\r\t") == std::u16string_view::npos;
}

FString FName::NameToDisplayString(const FString& text, bool isBool)
{
    std::u16string_view name = text;
    if (isBool && name.size() > 1 && name[0] == 'b' && IsUpperCase(name[1]))
        name.remove_prefix(1);

    std::u16string words;
    for (std::size_t i = 0; i < name.size(); ++i)
    {
        if (name[i] == '_' || name[i] == ' ')
            continue;
        // A run of capitals is a word, but for the last one if small letters follow: "RGB Color".
        const bool beginsWord = i == 0 || name[i - 1] == '_' || name[i - 1] == ' ' ||
                                (IsUpperCase(name[i]) && (!IsUpperCase(name[i - 1]) ||
                                                          (i + 1 < name.size() && IsLowerCase(name[i + 1]))));
        if (beginsWord && !words.empty())
            words += ' ';
        words += beginsWord && IsLowerCase(name[i]) ? static_cast<TCHAR>(name[i] - ('a' - 'A')) : name[i];
    }
    return FString(std::move(words));
}

FText FText::FromString(FString text)
{
    FText result;
    result.text_ = std::move(text);
    return result;
}

const_string ToConstString(const FString& text)
{
    const std::u16string_view counted = WithoutFinalNul(std::u16string_view(text));
    std::size_t size = 0;
    ForEachCharacter(counted,
                     [&](utf::code_point character) { size += utf::utf_traits<char>::width(character); });
    return const_string::Build(size,
                               [&](char* target)
                               {
                                   ForEachCharacter(
                                       counted, [&](utf::code_point character)
                                       { target = utf::utf_traits<char>::encode(character, target); });
                               });
}

const_string ToConstString(const FName& name)
{
    return ToConstString(name.ToString());
}

FString ToFString(std::string_view text)
{
    CheckLength(text.size()); // UTF-16 never has more units
    return FString(ToUtf16(WithoutFinalNul(text)));
}

FString ToFString(std::wstring_view text)
{
    CheckLength(text.size());
    return FString(ToUtf16(text));
}

std::string& CoerceTo(std::string& target, const FString& text)
{
    return target += ToConstString(text);
}

std::string& CoerceTo(std::string& target, const FName& name)
{
    return target += ToConstString(name);
}

bool ParseFields(std::string_view text, std::string_view names, std::span<float> fields)
{
    char separator = '(';
    for (std::size_t index = 0; index < names.size(); ++index)
    {
        const std::size_t end = text.find_first_of(",)", 1);
        if (end == text.npos || text[0] != separator || text[1] != names[index] || text[2] != '=')
            return false;
        const auto field = orvan::rt::bits::str::TryCoerce<float>(text.substr(3, end - 3));
        if (!field)
            return false;
        fields[index] = *field;
        text.remove_prefix(end);
        separator = ',';
    }
    return text == ")";
}
