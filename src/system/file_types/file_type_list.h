// The file types that the player opens. The list is file-types.json, which is built into the program.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json_record.h"
#include "base/result.h"
#include "platform/file_types.h"

namespace qv::system {

struct Group {
    std::string name;                     // "video"
    std::string description;              // "Video file"
    std::string rank;                     // "Default", "Alternate" or "Owner"
    std::vector<std::string> extensions;  // in lower case, without their point

    // Whether the player becomes the default where the viewer has chosen none, or is only offered.
    bool takes_default() const { return rank != "Alternate"; }

    static constexpr JsonField json[] = {
        json_field<&Group::name>("name"),
        json_field<&Group::description>("description"),
        json_field<&Group::rank>("rank"),
        json_field<&Group::extensions>("extensions"),
    };
};

struct FileTypeList {
    std::vector<Group> groups;
    std::vector<platform::NewFileType> new_types;  // the document's "imported" and "exported"
};

std::string_view file_types_json();
Result<FileTypeList> parse_file_types_json(std::string_view text);

// Read at the first call, from any thread. Empty, with a line in the log, should the document be broken.
const FileTypeList& builtin_file_types();

}  // namespace qv::system
