#include "src/installer/helper.h"

#include <fmt/core.h>

#include <chrono>

#include "base/numbers.h"
#include "base/text.h"
#include "platform/files.h"
#include "platform/folders.h"
#include "platform/log.h"
#include "platform/processes.h"
#include "platform/program.h"
#include "platform/updater/start_step.h"
#include "src/home/logs/updater_log.h"
#include "src/installer/compression.h"
#include "src/installer/install.h"
#include "src/installer/package.h"
#include "src/installer/setup_program.h"

namespace qv::installer {

namespace fs = std::filesystem;

namespace {

using namespace std::chrono_literals;
using platform::Installation;
using Arguments = std::span<const std::string>;

constexpr const char* default_folder_name = "Quorvane2";
// A player that takes longer is not closing, and its viewer expects no restart any more.
constexpr auto exit_timeout = 2min;

Result<> run_setup(ByteView package_file, Arguments arguments) {
    CopyKind kind = CopyKind::per_user;
    fs::path root;
    for (const std::string& argument : arguments) {
        if (argument == "--portable") {
            kind = CopyKind::portable;
        } else if (root.empty() && !argument.starts_with('-')) {
            root = argument;
        } else {
            return fail("the arguments are [--portable] [FOLDER]");
        }
    }
    if (root.empty()) {
        const auto parent = kind == CopyKind::portable ? fs::path(".") : platform::roaming_folder();
        if (!parent) return fail("this user has no data folder: name a folder to install into");
        root = *parent / default_folder_name;
    }
    const Installation copy(fs::absolute(root));
    QV_TRY(with_context(install(copy, package_file, kind), "not installed"));
    QV_TRY(const auto manifest, copy.manifest());
    fmt::print("{} {} is installed.\nTo start it:   \"{}\"\nTo remove it:  \"{}\" uninstall\n", manifest.id,
               manifest.version, path_text(copy.current() / manifest.program), path_text(copy.helper()));
    return {};
}

Result<> run_uninstall() {
    QV_TRY(const auto copy, Installation::own());
    QV_TRY(with_context(uninstall(copy), "not removed"));
    fmt::print("The program is removed. Its settings and other data are kept.\n");
    return {};
}

Result<> run_patch(const fs::path& base, const fs::path& target, Arguments deltas) {
    QV_TRY(auto archive, load_archive(base));
    for (const std::string& file : deltas) {
        QV_TRY(const auto delta, with_context(platform::read_file(file, max_archive_bytes), file));
        QV_TRY(archive, with_context(apply_delta(archive, delta), file));
    }
    QV_TRY(const auto package, read_archive(archive));
    QV_TRY(const auto packed, compress(archive, Compression::fast));
    QV_TRY(with_context(platform::replace_file(target, packed), path_text(target)));
    fmt::print("{}\n", package.manifest.version);
    return {};
}

struct ApplyOptions {
    std::optional<std::uint32_t> after;
    bool restart = false;
};

Result<ApplyOptions> parse_apply_options(Arguments arguments) {
    ApplyOptions options;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        if (arguments[i] == "--restart") {
            options.restart = true;
            continue;
        }
        const bool is_after = arguments[i] == "--after" && ++i < arguments.size();
        options.after = is_after ? parse_number<std::uint32_t>(arguments[i]) : std::nullopt;
        if (!options.after) return fail("the arguments are ROOT [--after PID] [--restart]");
    }
    return options;
}

Result<> restart_program(const Installation& copy, bool updated) {
    QV_TRY(const auto manifest, copy.manifest());
    const std::string outcome(updated ? platform::restart_updated : platform::restart_unchanged);
    QV_TRY(platform::start_program({.program = copy.current() / manifest.program,
                                    .environment = {{std::string(platform::restart_variable), outcome}},
                                    .life = platform::Life::on_its_own}));
    return {};
}

Result<> run_apply(const Installation& copy, Arguments arguments) {
    QV_TRY(const auto options, parse_apply_options(arguments));
    QV_TRY(const auto lock, lock_out_other_helpers(copy));
    if (options.after && !platform::wait_for_process(*options.after, exit_timeout)) {
        return fail("the update is left waiting: the player has not ended");
    }
    const platform::WorkingFolder working_folder;
    auto applied = with_context(apply_waiting_update(copy, lock), "not updated");
    working_folder.enter_again();
    if (options.restart) {
        if (const auto started = restart_program(copy, applied.has_value()); !started) {
            platform::log_error(platform::updater_log_target, "no restart: {}", started.error().message());
        }
    }
    return applied;
}

Result<> run_for_person(Arguments arguments) {
    QV_TRY(const auto path, platform::program_path());
    QV_TRY(const auto program, with_context(platform::read_file(path), path_text(path)));
    const auto package_file = package_in_setup_program(program);
    if (arguments.size() == 1 && arguments.front() == "uninstall") {
        if (package_file) return fail("this program installs; \"Update.exe uninstall\" in a copy removes it");
        return run_uninstall();
    }
    if (package_file) return run_setup(*package_file, arguments);
    if (!Installation::own()) return fail("this setup program is incomplete: download it again");
    return fail("this is the player's updater; with the argument \"uninstall\" it removes the player");
}

}  // namespace

int run_helper(Arguments arguments) {
    if (arguments.size() >= 2 && arguments.front() == "apply") {
        home::route_updater_records();
        const auto done = run_apply(Installation(arguments[1]), arguments.subspan(2));
        if (!done) platform::log_error(platform::updater_log_target, "{}", done.error().message());
        return done ? 0 : 1;
    }
    const auto done = arguments.size() >= 4 && arguments.front() == "patch"
                          ? run_patch(arguments[1], arguments[2], arguments.subspan(3))
                          : run_for_person(arguments);
    if (!done) platform::log_line("{}", done.error().message());
    return done ? 0 : 1;
}

}  // namespace qv::installer
