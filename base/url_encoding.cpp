#include <algorithm>

#include "base/digest.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "base/url.h"
#include "base/url_internal.h"

namespace qv {

namespace {

using url_internal::append_percent_encoded;
using url_internal::KeptBytes;

void append_form_encoded(std::string& result, std::string_view text) {
    static constexpr KeptBytes kept(" *-._");
    const std::size_t begin = result.size();
    append_percent_encoded(result, text, kept);
    for (std::size_t i = begin; i < result.size(); ++i)
        if (result[i] == ' ') result[i] = '+';
}

std::string form_decode_part(std::string_view text) {
    std::string spaced(text);
    for (char& c : spaced)
        if (c == '+') c = ' ';
    return lossy_utf8(percent_decode(spaced));
}

}  // namespace

void url_internal::append_percent_encoded(std::string& result, std::string_view text, const KeptBytes& kept) {
    for (char c : text) {
        if (kept(c)) {
            result += c;
        } else {
            const auto byte = static_cast<unsigned char>(c);
            result += '%';
            result += "0123456789ABCDEF"[byte >> 4];
            result += "0123456789ABCDEF"[byte & 15];
        }
    }
}

std::string percent_encode(std::string_view text, std::string_view kept) {
    std::string result;
    append_percent_encoded(result, text, KeptBytes(kept));
    return result;
}

std::string percent_decode(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '%' && i + 2 < text.size()) {
            const int high = hex_digit(text[i + 1]);
            const int low = hex_digit(text[i + 2]);
            if (high >= 0 && low >= 0) {
                result += static_cast<char>(high << 4 | low);
                i += 2;
                continue;
            }
        }
        result += text[i];
    }
    return result;
}

std::string form_encode(std::string_view text) {
    std::string result;
    append_form_encoded(result, text);
    return result;
}

std::string form_encode(const QueryPairs& pairs) {
    std::string result;
    for (const auto& [name, value] : pairs) {
        if (!result.empty()) result += '&';
        append_form_encoded(result, name);
        result += '=';
        append_form_encoded(result, value);
    }
    return result;
}

QueryPairs form_decode(std::string_view text) {
    QueryPairs pairs;
    while (!text.empty()) {
        const std::string_view pair = take_until(text, '&');
        if (pair.empty()) continue;
        const std::size_t equals = std::min(pair.find('='), pair.size());
        pairs.emplace_back(form_decode_part(pair.substr(0, equals)),
                           form_decode_part(pair.substr(std::min(equals + 1, pair.size()))));
    }
    return pairs;
}

}  // namespace qv
