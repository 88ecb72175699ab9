// A file of groups with keys, in the syntax of the Desktop Entry Specification. Comments, translations and
// the order of the lines survive a change.
#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "base/result.h"

struct _GKeyFile;  // NOLINT(bugprone-reserved-identifier): GLib's name

namespace qv::platform::xdg {

class KeyFile {
public:
    KeyFile();

    // An empty one when there is no such file. Errors name the path.
    static Result<KeyFile> read(const std::filesystem::path& path);

    // What is missing is empty.
    std::vector<std::string> keys(const char* group) const;
    std::string text(const char* group, const std::string& key) const;
    std::vector<std::string> list(const char* group, const std::string& key) const;

    void set_text(const char* group, const std::string& key, const std::string& text);
    // An empty list removes the key.
    void set_list(const char* group, const std::string& key, const std::vector<std::string>& items);

    // Replaces the file in one step, unless nothing has changed. Makes the folder, and writes through a link:
    // people keep such files in a repository of their own. Errors name the path.
    Result<> save(const std::filesystem::path& path) const;

private:
    std::unique_ptr<_GKeyFile, void (*)(_GKeyFile*)> file_;
    bool changed_ = false;
};

}  // namespace qv::platform::xdg
