// Text that strangers wrote in other encodings than UTF-8: feeds, web pages, names in torrents.
//
//     std::string title = decode_text(bytes, "Shift_JIS");
//     std::string name = decode_text(bytes, marked_encoding(bytes).value_or(declared));
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace qv {

// Reads bytes as web browsers do (the WHATWG Encoding standard). `label` is any name that they know an
// encoding by, in any case and with blanks around it; as there, "iso-8859-1" means windows-1252 and "gb2312"
// means GBK. An unknown one counts as UTF-8. What is malformed becomes U+FFFD, and the encoding's own
// byte-order mark at the start is left out.
std::string decode_text(ByteView bytes, std::string_view label);

// The encoding that a byte-order mark at the start announces: "utf-8", "utf-16le" or "utf-16be".
std::optional<std::string_view> marked_encoding(ByteView bytes);

// The likely encoding of a text that nobody has labelled, such as a subtitle file: "utf-8" when it is that,
// else what its letters are most common in.
std::string guess_encoding(ByteView bytes);

// What iconv, and with it ffmpeg, calls the encoding that decode_text reads for the label. Not the label: by
// "Shift_JIS" and "EUC-KR" it knows only a part of the letters. Empty for UTF-8 and UTF-16.
std::string_view converter_name(std::string_view label);

}  // namespace qv
