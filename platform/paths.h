// Paths compared and taken apart as people mean them, without asking the disk.
//
// "a//b/", "a/./b" and "a/b" are the same path here. ".." stays a component of its own, because what it
// leads to depends on links. std::filesystem sees more: "a/b/" has an empty file name there, and joining an
// absolute path drops what stood before it.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace qv::platform {

// Fails with ErrorKind::invalid_input for a path with a NUL in it: the system would take what stands before
// the NUL for the path, which is another file. Everything in platform/ that hands a path to the system asks
// this.
Result<> check_path(const std::filesystem::path& path);

// Byte for byte, component by component.
bool same_path(const std::filesystem::path& a, const std::filesystem::path& b);

// Whether `path` is `folder` or begins with it.
bool lies_within(const std::filesystem::path& path, const std::filesystem::path& folder);

// With the current folder in front if it is relative; as it is if nobody knows that folder any more.
std::filesystem::path absolute_path(const std::filesystem::path& path);

// The last component; nothing for "/", "" and paths that end in "..".
std::optional<std::filesystem::path> last_name(const std::filesystem::path& path);

// The path without its last component ("" for a single name); nothing for "/" and "".
std::optional<std::filesystem::path> parent_folder(const std::filesystem::path& path);

// Whether an outside text can be appended to a folder without leaving it: one component, not empty, not "."
// or "..", without "/", "\", NUL or a drive prefix such as "C:". The same on every system, since names
// travel between them.
bool is_plain_name(std::string_view name);

// The folders that a list such as PATH names, in order. Double quotes protect a separator between them and
// belong to no name. An empty entry means the current folder and yields "".
std::vector<std::filesystem::path> split_search_path(std::string_view list, char separator = ':');

}  // namespace qv::platform
