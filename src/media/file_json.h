// Files in what commands take and answer. A command that takes a std::filesystem::path gets the file that the
// interface means, be it named by its path or by a "file:" address; one that answers with paths names each
// file as `source_of_file` does.
#pragma once

#include <filesystem>
#include <string>

#include "base/json_record.h"
#include "src/media/media_source.h"

namespace qv {

// Links and torrents are no files; their text stays as it is.
template <>
struct JsonForm<std::filesystem::path> {
    static bool read(JsonReader& reader, const Json& from, std::filesystem::path& to) {
        std::string source;
        if (!JsonForm<std::string>::read(reader, from, source)) return false;
        to = media::path_of_source(source).value_or(source);
        return true;
    }
    static Json write(const std::filesystem::path& file) { return media::source_of_file(file); }
};

}  // namespace qv
