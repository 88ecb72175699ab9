#include "platform/paths.h"

#include <algorithm>
#include <system_error>
#include <utility>

#include "base/text.h"

namespace qv::platform {

namespace {

using std::filesystem::path;

bool counts(const path& component) { return !component.empty() && component != "."; }

path::const_iterator skip(path::const_iterator at, path::const_iterator end) {
    return std::find_if(at, end, counts);
}

}  // namespace

Result<> check_path(const path& whole) {
    if (whole.native().contains('\0')) return fail("a path cannot contain a NUL", ErrorKind::invalid_input);
    return {};
}

path absolute_path(const path& whole) {
    std::error_code unknown;
    path absolute = std::filesystem::absolute(whole, unknown);
    return unknown ? whole : absolute;
}

bool lies_within(const path& inner, const path& folder) {
    auto a = skip(inner.begin(), inner.end());
    auto b = skip(folder.begin(), folder.end());
    while (b != folder.end()) {
        if (a == inner.end() || a->native() != b->native()) return false;
        a = skip(++a, inner.end());
        b = skip(++b, folder.end());
    }
    return true;
}

bool same_path(const path& a, const path& b) { return lies_within(a, b) && lies_within(b, a); }

std::optional<path> last_name(const path& whole) {
    std::optional<path> name;
    for (const path& component : whole) {
        if (counts(component)) name = component;
    }
    if (!name || *name == ".." || *name == "/") return std::nullopt;
    return name;
}

std::optional<path> parent_folder(const path& whole) {
    path parent;
    path last;
    for (const path& component : whole) {
        if (!counts(component)) continue;
        parent /= last;
        last = component;
    }
    if (last.empty() || last == "/") return std::nullopt;
    return parent;
}

bool is_plain_name(std::string_view name) {
    if (name.empty() || name == "." || name == "..") return false;
    if (name.find_first_of(std::string_view("/\\\0", 3)) != name.npos) return false;
    return !(is_ascii_letter(name[0]) && name.size() >= 2 && name[1] == ':');
}

std::vector<path> split_search_path(std::string_view list, char separator) {
    std::vector<path> folders;
    std::string folder;
    bool protects = false;
    for (const char c : list) {
        if (c == '"') {
            protects = !protects;
        } else if (c == separator && !protects) {
            folders.emplace_back(std::exchange(folder, {}));
        } else {
            folder += c;
        }
    }
    folders.emplace_back(std::move(folder));
    return folders;
}

}  // namespace qv::platform
