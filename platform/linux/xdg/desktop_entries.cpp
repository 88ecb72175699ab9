#include "platform/linux/xdg/desktop_entries.h"

#include <glib.h>

#include <map>
#include <set>

#include "platform/files.h"
#include "platform/linux/xdg/base_folders.h"
#include "platform/linux/xdg/key_file.h"
#include "platform/processes.h"

namespace qv::platform::xdg {

namespace {

namespace fs = std::filesystem;

// A subfolder's name becomes part of the id. Links to folders are not entered, so the search ends.
void find_entry_files(const fs::path& folder, const std::string& prefix,
                      std::map<std::string, fs::path>& files) {
    for (const FolderEntry& entry : readable_entries(folder)) {
        if (entry.is(FileKind::folder)) {
            find_entry_files(entry.path, prefix + entry.name() + "-", files);
        } else if (entry.name().ends_with(".desktop")) {
            files.emplace(prefix + entry.name(), entry.path);
        }
    }
}

std::string first_word(const std::string& command) {
    char** words = nullptr;
    if (::g_shell_parse_argv(command.c_str(), nullptr, &words, nullptr) == 0) return "";
    std::string first = words[0];
    ::g_strfreev(words);
    return first;
}

std::optional<DesktopEntry> read_entry(const std::string& id, const fs::path& path) {
    const auto file = KeyFile::read(path);
    if (!file || file->text(entry_group, "Hidden") == "true") return std::nullopt;
    const std::string tried = file->text(entry_group, "TryExec");
    auto program = find_program(tried.empty() ? first_word(file->text(entry_group, "Exec")) : tried);
    if (!program) return std::nullopt;
    return DesktopEntry{id, *std::move(program), file->text(entry_group, "Icon"),
                        file->list(entry_group, "MimeType")};
}

}  // namespace

std::vector<DesktopEntry> read_desktop_entries() {
    std::vector<DesktopEntry> entries;
    std::set<std::string> seen;
    for (const fs::path& folder : all_data_folders()) {
        std::map<std::string, fs::path> files;
        find_entry_files(folder / "applications", "", files);
        for (const auto& [id, path] : files) {
            if (!seen.insert(id).second) continue;
            if (auto entry = read_entry(id, path)) entries.push_back(*std::move(entry));
        }
    }
    return entries;
}

std::string exec_value(const fs::path& program) {
    std::string word;
    for (const char c : program.native()) {
        if (std::string_view("\"`$\\").contains(c)) word += '\\';
        if (c == '%') word += '%';
        word += c;
    }
    // Quotes only where they are needed: xdg-open does not understand them.
    if (word.find_first_of(" \t\"'\\><~|&;$*?#()`") != std::string::npos) word = '"' + word + '"';
    // GIO looks for the first word before it reads "%%" as "%".
    return (word.contains('%') ? "env " : "") + word + " %U";
}

}  // namespace qv::platform::xdg
