// Renderers know one format under different MIME types, and refuse the spellings that they do not list.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace qv::dlna {

// The types of the http-get entries in a ConnectionManager's "Sink" list, each once.
std::vector<std::string> sink_mimes(std::string_view sink);

// In lower case; empty when the last segment has none of 1 to 5 bytes.
std::string path_extension(std::string_view path);
std::string url_extension(std::string_view url);

// The extension's first type that the renderer lists; else `given` if it is one of the extension's; else the
// extension's first. For an unknown extension, `given`.
std::string choose_dlna_mime(std::span<const std::string> listed, std::string_view extension,
                             std::string_view given);

// For the MPEG-TS stream of a conversion.
std::string choose_conversion_mime(std::span<const std::string> listed);

}  // namespace qv::dlna
