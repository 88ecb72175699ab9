// A desktop's records in a temporary folder: a user's home, and a machine that has this one's file types but
// only the programs that the test installs. This process and all that it starts see them instead of the real
// ones.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "platform/files.h"
#include "platform/processes.h"
#include "tests/support/temporary_variable.h"

namespace qv::test {

class ScratchDesktop {
public:
    // `home` outlives it.
    explicit ScratchDesktop(const std::filesystem::path& home) : home_(home) {
        std::filesystem::create_directories(machine_ / "applications");
        std::filesystem::create_directory_symlink("/usr/share/mime", machine_ / "mime");
        std::filesystem::create_directories(home / ".config");
    }

    // As a package does it. `keys` are further lines of the entry.
    void install(const std::string& id, const std::string& exec, const std::vector<std::string>& types = {},
                 const std::string& keys = "") {
        std::string listed;
        for (const std::string& type : types) {
            listed += type + ";";
            cache_ += type + "=" + id + ".desktop;\n";
        }
        write_machine("applications/" + id + ".desktop", "[Desktop Entry]\nType=Application\nName=" + id +
                                                             "\nExec=" + exec + "\nMimeType=" + listed +
                                                             "\n" + keys);
        write_machine("applications/mimeinfo.cache", cache_);
    }

    void write_machine(const std::string& path, const std::string& text) const {
        std::filesystem::create_directories((machine_ / path).parent_path());
        platform::replace_file(machine_ / path, text, {.durable = false}).value();
    }

    std::filesystem::path user_list() const { return home_ / ".config/mimeapps.list"; }

    // Runs gio, xdg-mime or the like, and returns its output. What it opens goes on without it.
    static std::string run(const std::string& tool, std::vector<std::string> arguments) {
        return platform::run_program({.program = "/usr/bin/" + tool,
                                      .arguments = std::move(arguments),
                                      .environment = {{"LC_ALL", "C"}},
                                      .life = platform::Life::on_its_own})
            .value()
            .output;
    }

    // The entry that opens the type in the eyes of GIO, such as "mpv.desktop"; empty when there is none.
    static std::string opener_of(const std::string& type) {
        const std::string answer = run("gio", {"mime", type});
        if (!answer.starts_with("Default application")) return "";
        const std::string line = answer.substr(0, answer.find('\n'));
        return line.substr(line.rfind(' ') + 1);
    }

private:
    const std::filesystem::path home_;
    const std::filesystem::path machine_ = home_ / "machine";
    std::string cache_ = "[MIME Cache]\n";
    const TemporaryVariable variables_[7]{{"HOME", home_.native()},
                                          {"XDG_DATA_HOME", (home_ / ".local/share").native()},
                                          {"XDG_CONFIG_HOME", (home_ / ".config").native()},
                                          {"XDG_DATA_DIRS", machine_.native()},
                                          {"XDG_CONFIG_DIRS", (machine_ / "etc").native()},
                                          {"XDG_CURRENT_DESKTOP", "X-Generic"},
                                          {"APPDATA", (home_ / "roaming").native()}};
};

}  // namespace qv::test
