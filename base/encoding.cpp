#include "base/encoding.h"

#include <fmt/core.h>
#include <iconv.h>
#include <unicode/ucsdet.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <memory>

#include "base/text.h"

namespace qv {

namespace {

enum class Kind {
    utf8,
    utf16le,
    utf16be,
    one_byte,
    several_bytes,
    unreadable,    // encodings that can smuggle markup past filters: browsers show nothing of them
    user_defined,  // bytes dressed up as characters
};

struct Encoding {
    Kind kind;
    const char* name;         // the system's
    std::string_view labels;  // each between two blanks
};

constexpr Encoding encodings[] = {
    {Kind::utf8, "", " unicode-1-1-utf-8 unicode11utf8 unicode20utf8 utf-8 utf8 x-unicode20utf8 "},
    {Kind::utf16le, "", " csunicode iso-10646-ucs-2 ucs-2 unicode unicodefeff utf-16 utf-16le "},
    {Kind::utf16be, "", " unicodefffe utf-16be "},
    {Kind::one_byte, "CP866", " 866 cp866 csibm866 ibm866 "},
    {Kind::one_byte, "ISO-8859-2",
     " csisolatin2 iso-8859-2 iso-ir-101 iso8859-2 iso88592 iso_8859-2 iso_8859-2:1987 l2 latin2 "},
    {Kind::one_byte, "ISO-8859-3",
     " csisolatin3 iso-8859-3 iso-ir-109 iso8859-3 iso88593 iso_8859-3 iso_8859-3:1988 l3 latin3 "},
    {Kind::one_byte, "ISO-8859-4",
     " csisolatin4 iso-8859-4 iso-ir-110 iso8859-4 iso88594 iso_8859-4 iso_8859-4:1988 l4 latin4 "},
    {Kind::one_byte, "ISO-8859-5",
     " csisolatincyrillic cyrillic iso-8859-5 iso-ir-144 iso8859-5 iso88595 iso_8859-5 iso_8859-5:1988 "},
    {Kind::one_byte, "ISO-8859-6",
     " arabic asmo-708 csiso88596e csiso88596i csisolatinarabic ecma-114 iso-8859-6 iso-8859-6-e "
     "iso-8859-6-i iso-ir-127 iso8859-6 iso88596 iso_8859-6 iso_8859-6:1987 "},
    {Kind::one_byte, "ISO-8859-7",
     " csisolatingreek ecma-118 elot_928 greek greek8 iso-8859-7 iso-ir-126 iso8859-7 iso88597 iso_8859-7 "
     "iso_8859-7:1987 sun_eu_greek "},
    {Kind::one_byte, "ISO-8859-8",
     " csiso88598e csiso88598i csisolatinhebrew hebrew iso-8859-8 iso-8859-8-e iso-8859-8-i iso-ir-138 "
     "iso8859-8 iso88598 iso_8859-8 iso_8859-8:1988 logical visual "},
    {Kind::one_byte, "ISO-8859-10", " csisolatin6 iso-8859-10 iso-ir-157 iso8859-10 iso885910 l6 latin6 "},
    {Kind::one_byte, "ISO-8859-13", " iso-8859-13 iso8859-13 iso885913 "},
    {Kind::one_byte, "ISO-8859-14", " iso-8859-14 iso8859-14 iso885914 "},
    {Kind::one_byte, "ISO-8859-15", " csisolatin9 iso-8859-15 iso8859-15 iso885915 iso_8859-15 l9 "},
    {Kind::one_byte, "ISO-8859-16", " iso-8859-16 "},
    {Kind::one_byte, "KOI8-R", " cskoi8r koi koi8 koi8-r koi8_r "},
    {Kind::one_byte, "KOI8-U", " koi8-ru koi8-u "},
    {Kind::one_byte, "MACINTOSH", " csmacintosh mac macintosh x-mac-roman "},
    {Kind::one_byte, "CP874", " dos-874 iso-8859-11 iso8859-11 iso885911 tis-620 windows-874 "},
    {Kind::one_byte, "CP1250", " cp1250 windows-1250 x-cp1250 "},
    {Kind::one_byte, "CP1251", " cp1251 windows-1251 x-cp1251 "},
    {Kind::one_byte, "CP1252",
     " ansi_x3.4-1968 ascii cp1252 cp819 csisolatin1 ibm819 iso-8859-1 iso-ir-100 iso8859-1 iso88591 "
     "iso_8859-1 iso_8859-1:1987 l1 latin1 us-ascii windows-1252 x-cp1252 "},
    {Kind::one_byte, "CP1253", " cp1253 windows-1253 x-cp1253 "},
    {Kind::one_byte, "CP1254",
     " cp1254 csisolatin5 iso-8859-9 iso-ir-148 iso8859-9 iso88599 iso_8859-9 iso_8859-9:1989 l5 latin5 "
     "windows-1254 x-cp1254 "},
    {Kind::one_byte, "CP1255", " cp1255 windows-1255 x-cp1255 "},
    {Kind::one_byte, "CP1256", " cp1256 windows-1256 x-cp1256 "},
    {Kind::one_byte, "CP1257", " cp1257 windows-1257 x-cp1257 "},
    {Kind::one_byte, "CP1258", " cp1258 windows-1258 x-cp1258 "},
    {Kind::one_byte, "MAC-CYRILLIC", " x-mac-cyrillic x-mac-ukrainian "},
    {Kind::several_bytes, "GB18030",
     " chinese csgb2312 csiso58gb231280 gb18030 gb2312 gb_2312 gb_2312-80 gbk iso-ir-58 x-gbk "},
    {Kind::several_bytes, "BIG5-HKSCS", " big5 big5-hkscs cn-big5 csbig5 x-x-big5 "},
    {Kind::several_bytes, "EUC-JP-MS", " cseucpkdfmtjapanese euc-jp x-euc-jp "},
    {Kind::several_bytes, "ISO-2022-JP", " csiso2022jp iso-2022-jp "},
    {Kind::several_bytes, "CP932", " csshiftjis ms932 ms_kanji shift-jis shift_jis sjis windows-31j x-sjis "},
    {Kind::several_bytes, "CP949",
     " cseuckr csksc56011987 euc-kr iso-ir-149 korean ks_c_5601-1987 ks_c_5601-1989 ksc5601 ksc_5601 "
     "windows-949 "},
    {Kind::unreadable, "", " csiso2022kr hz-gb-2312 iso-2022-cn iso-2022-cn-ext iso-2022-kr replacement "},
    {Kind::user_defined, "", " x-user-defined "},
};

const Encoding& encoding_of(std::string_view label) {
    constexpr std::string_view blanks = " \t\n\f\r";
    const auto begin = std::min(label.find_first_not_of(blanks), label.size());
    label = label.substr(begin, label.find_last_not_of(blanks) + 1 - begin);
    if (label.empty() || label.find(' ') != label.npos) return encodings[0];
    const std::string wanted = fmt::format(" {} ", ascii_lower(label));
    const auto* found = std::ranges::find_if(
        encodings, [&](const Encoding& known) { return known.labels.find(wanted) != wanted.npos; });
    return found == std::end(encodings) ? encodings[0] : *found;
}

constexpr std::size_t max_guessed_size = 8 * 1024;  // ICU looks at no more
constexpr std::int32_t min_confidence = 10;

// Time codes and styles say nothing of a text's language and outweigh its letters.
std::string words_beyond_ascii(std::string_view text, std::size_t max_size) {
    constexpr std::string_view blanks = " \t\r\n<>";
    std::string words;
    while (!text.empty() && words.size() < max_size) {
        const std::string_view word = text.substr(0, text.find_first_of(blanks));
        text.remove_prefix(std::min(word.size() + 1, text.size()));
        if (std::ranges::any_of(word, [](char c) { return (c & 0x80) != 0; }))
            (words += word.substr(0, max_size)) += ' ';
    }
    return words;
}

// Whether over a fifth of their letters are from a to z. Styles, which are only such letters, do not count.
bool mixes_with_ascii(std::string_view words) {
    std::size_t plain = 0;
    std::size_t others = 0;
    while (!words.empty()) {
        const auto end =
            std::ranges::find_if_not(words, [](char c) { return is_ascii_letter(c) || (c & 0x80) != 0; });
        const std::string_view word(words.begin(), end);
        const auto letters = static_cast<std::size_t>(std::ranges::count_if(word, is_ascii_letter));
        if (letters < word.size()) {
            plain += letters;
            others += word.size() - letters;
        }
        words.remove_prefix(std::min(word.size() + 1, words.size()));
    }
    return 4 * plain > others;
}

// Other encodings hardly ever look like it.
bool is_mostly_utf8(std::string_view text) {
    std::size_t characters = 0;
    std::size_t mistakes = 0;
    while (!text.empty()) {
        const char32_t character = take_character(text);
        if (character >= 0x80) ++(character == U'\ufffd' ? mistakes : characters);
    }
    return characters > 4 * mistakes;
}

struct Close {
    void operator()(void* converter) const { ::iconv_close(converter); }
};

// Turns as much as it can take into UTF-8. Without bytes it hands out the letter that it held back, in case
// an accent came. The result is 0 or what stopped it.
int convert_some(iconv_t converter, std::string_view* bytes, std::string& result) {
    std::array<char, 4096> buffer;
    char* to = buffer.data();
    std::size_t space = buffer.size();
    char* from = bytes ? const_cast<char*>(bytes->data()) : nullptr;  // it is only read
    std::size_t left = bytes ? bytes->size() : 0;
    errno = 0;
    const bool stopped = ::iconv(converter, &from, &left, &to, &space) == static_cast<std::size_t>(-1);
    const int problem = stopped ? errno : 0;
    result.append(buffer.data(), to);
    if (bytes) bytes->remove_prefix(bytes->size() - left);
    return problem;
}

// Whether a byte can be the first of several in this encoding.
bool is_lead_byte(const Encoding& encoding, unsigned char byte) {
    const std::string_view name = encoding.name;
    if (encoding.kind != Kind::several_bytes || name == "ISO-2022-JP") return false;
    if (name == "CP932") return (byte >= 0x81 && byte <= 0x9f) || (byte >= 0xe0 && byte <= 0xfc);
    if (name == "EUC-JP-MS") return byte == 0x8e || byte == 0x8f || (byte >= 0xa1 && byte <= 0xfe);
    return byte >= 0x81 && byte <= 0xfe;
}

// What browsers make of a byte at which the system's converter stops.
char32_t stand_in_for(const Encoding& encoding, unsigned char byte) {
    const std::string_view name = encoding.name;
    if (byte == 0x80 && name == "GB18030") return U'€';
    const bool control = encoding.kind == Kind::one_byte ? byte < 0xa0 : byte == 0x80 && name == "CP932";
    return control ? byte : char32_t{0xfffd};
}

std::string convert(std::string_view bytes, const Encoding& encoding) {
    const iconv_t opened = ::iconv_open("UTF-8", encoding.name);
    if (opened == reinterpret_cast<iconv_t>(-1)) return lossy_utf8(bytes);
    const std::unique_ptr<void, Close> converter(opened);
    std::string result;
    while (!bytes.empty()) {
        const int problem = convert_some(opened, &bytes, result);
        if (problem != EILSEQ && problem != EINVAL) continue;
        if (encoding.kind == Kind::one_byte) convert_some(opened, nullptr, result);
        const auto byte = static_cast<unsigned char>(bytes[0]);
        append_character(result, stand_in_for(encoding, byte));
        if (problem == EINVAL) break;  // a character that breaks off at the end
        // The second byte of a pair that means nothing goes with the first, unless it is a plain letter.
        const bool pair = is_lead_byte(encoding, byte) && bytes.size() > 1 && (bytes[1] & 0x80) != 0;
        bytes.remove_prefix(pair ? 2 : 1);
    }
    convert_some(opened, nullptr, result);
    return result;
}

}  // namespace

std::string_view converter_name(std::string_view label) { return encoding_of(label).name; }

std::string decode_text(ByteView bytes, std::string_view label) {
    const Encoding& encoding = encoding_of(label);
    std::string_view text = bytes.text();
    switch (encoding.kind) {
        case Kind::utf8: return lossy_utf8(text.substr(text.starts_with("\xef\xbb\xbf") ? 3 : 0));
        case Kind::utf16le: return decode_utf16le(text.substr(text.starts_with("\xff\xfe") ? 2 : 0));
        case Kind::utf16be: {
            std::string swapped(text.substr(text.starts_with("\xfe\xff") ? 2 : 0));
            for (std::size_t i = 1; i < swapped.size(); i += 2) std::swap(swapped[i - 1], swapped[i]);
            return decode_utf16le(swapped);
        }
        case Kind::one_byte:
        case Kind::several_bytes: return convert(text, encoding);
        case Kind::unreadable: return text.empty() ? "" : "\ufffd";
        case Kind::user_defined: break;
    }
    std::string result;
    for (const std::uint8_t byte : bytes) append_character(result, byte < 0x80 ? byte : 0xf700U + byte);
    return result;
}

std::optional<std::string_view> marked_encoding(ByteView bytes) {
    const std::string_view text = bytes.text();
    if (text.starts_with("\xef\xbb\xbf")) return "utf-8";
    if (text.starts_with("\xff\xfe")) return "utf-16le";
    if (text.starts_with("\xfe\xff")) return "utf-16be";
    return std::nullopt;
}

std::string guess_encoding(ByteView bytes) {
    if (const auto marked = marked_encoding(bytes)) return std::string(*marked);
    if (is_valid_utf8(bytes.text())) return "utf-8";
    const std::string words = words_beyond_ascii(bytes.text(), max_guessed_size);
    if (is_mostly_utf8(words)) return "utf-8";
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<UCharsetDetector, void (*)(UCharsetDetector*)> detector(ucsdet_open(&status),
                                                                                  ucsdet_close);
    ucsdet_setText(detector.get(), words.data(), static_cast<std::int32_t>(words.size()), &status);
    const UCharsetMatch* match = ucsdet_detect(detector.get(), &status);
    // A file of a few words tells nothing.
    const bool is_likely = match != nullptr && ucsdet_getConfidence(match, &status) > min_confidence;
    const std::string_view found = is_likely ? ucsdet_getName(match, &status) : "ISO-8859-1";
    // Of the accents of some languages, such as Italian, the detector makes Cyrillic.
    constexpr std::string_view other_alphabets[] = {
        "ISO-8859-5", "ISO-8859-6",   "ISO-8859-7",   "ISO-8859-8",   "ISO-8859-8-I",
        "KOI8-R",     "windows-1251", "windows-1253", "windows-1255", "windows-1256"};
    if (std::ranges::find(other_alphabets, found) != std::end(other_alphabets) && mixes_with_ascii(words))
        return "windows-1252";
    // The encodings of Windows have the same letters, and the quotes and dashes that texts use. Those of
    // mainframes fit only what is no text, and the system's converters do not know them.
    if (found == "ISO-8859-1" || found.starts_with("IBM")) return "windows-1252";
    if (found == "ISO-8859-7") return "windows-1253";
    if (found == "ISO-8859-8-I") return "windows-1255";
    if (found == "ISO-8859-9") return "windows-1254";
    return std::string(found);
}

}  // namespace qv
