// The desktop's names for kinds of files (Shared MIME-info Database).
#pragma once

#include <map>
#include <span>
#include <string>
#include <vector>

#include "base/result.h"
#include "platform/file_types.h"

namespace qv::platform::xdg {

// The user's and the machine's databases at one moment. What cannot be read is empty.
class MimeDatabase {
public:
    static MimeDatabase read();

    // The types of media files with this extension. Where it has several meanings, those of sound and video
    // win: "ts" is a transport stream, not a translation.
    std::vector<std::string> media_types_of(const std::string& extension) const;

    // The type for which this one is an alias, or itself.
    std::string canonical(const std::string& type) const;

    // The types of which this one is a special case: "audio/ogg" for "audio/x-opus+ogg".
    std::vector<std::string> parents_of(const std::string& type) const;

private:
    std::map<std::string, std::vector<std::string>> types_by_extension_;
    std::map<std::string, std::string> aliases_;
    std::map<std::string, std::vector<std::string>> parents_;
};

// Puts the types into the user's database as the package of this id, or takes that package out.
Result<> install_mime_package(const std::string& id, std::span<const NewFileType> types);
Result<> remove_mime_package(const std::string& id);

}  // namespace qv::platform::xdg
