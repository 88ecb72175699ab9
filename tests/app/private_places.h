// A fixture for the places in private films: the real program, whose scripts hide films and tell places.
#pragma once

#include <csignal>
#include <filesystem>
#include <string>
#include <vector>

#include "platform/files.h"
#include "tests/app/playback_fixture.h"
#include "tests/support/network_namespace.h"

namespace qv::test {

constexpr int killed = 128 + SIGKILL;  // as an exit code

class PrivatePlaces : public Playback {
protected:
    // Scripts find these. `signal` and `waitFor` talk with other windows, and with the test, which asks
    // `player.has(sign)` and answers with `player.write(sign, "")`.
    platform::Finished run(const std::string& script, int exit_code = 0) {
        return Playback::run("const here = '" + player.folder.native() + R"(';
            const begin = (...options) => mpv.init([["pause", true], ["save-position-on-quit", true],
                                                    ["watch-later-directory", "~~/places"], ...options], []);
            const hide = (...paths) => mpv.setPrivatePaths(paths, false, [], false, "");
            const hideAll = (all = true) => mpv.setPrivatePaths([], all, [], false, "");
            const seek = (seconds) => mpv.command("seek", [seconds, "absolute+exact"]);
            const tellPlace = () => console.log(mpv.getProperty("time-pos", "double"));
            const crash = async () => {
                mpv.command("run", ["kill", "-KILL", String(mpv.getProperty("pid", "int64"))]);
                await until(() => false);
            };
            const signal = (sign) => mpv.command("run", ["touch", `${here}/${sign}`]);
            const waitFor = (sign) => until(async () => (await mpv.pathsExist([`${here}/${sign}`]))[0]);
            )" + script,
                             exit_code);
    }

    // Where mpv keeps private places for as long as a film plays.
    void use_own_session() {
        const std::filesystem::path session = player.folder / "session";
        std::filesystem::create_directory(session);
        std::filesystem::permissions(session, std::filesystem::perms::owner_all);
        set("XDG_RUNTIME_DIR", session);
    }

    // In a network of its own (RUN_IN_OWN_NETWORK).
    void put_places_on_disk_without_labels() const {
        const std::string folder = player.folder / "data/mpv-home/places";
        configure_network("mkdir -p " + folder + "; mount -t ramfs ramfs " + folder);
    }

    // The files that mpv has kept, in a folder of their own or not.
    std::vector<platform::FolderEntry> places(const std::filesystem::path& folder = "") const {
        return platform::readable_entries(player.folder / "data/mpv-home/places" / folder);
    }
};

}  // namespace qv::test
