#include "src/app/installer_hooks.h"

#include <fmt/core.h>

#include "base/text.h"
#include "platform/program.h"
#include "platform/registry.h"
#include "src/home/folders.h"
#include "src/home/installed_version.h"
#include "src/home/logs/updater_log.h"
#include "src/system/file_types/own_registration.h"

namespace qv::app {

namespace {

constexpr std::string_view prefix = platform::hook_argument_prefix;

// Links that begin with "quorvane2:" opened this copy. Another copy may have taken them over since; then they
// stay as they are.
Result<> forget_link_scheme() {
    QV_TRY(const auto program, platform::program_path());
    QV_TRY(auto edit, platform::RegistryEdit::begin());
    const auto command =
        edit.tree.value(platform::Root::user, R"(Software\Classes\quorvane2\shell\open\command)", "");
    if (!command) return {};
    const auto opener =
        std::string_view(*command).substr(std::min(command->find_first_not_of('"'), command->size()));
    if (!starts_with_ignoring_ascii_case(opener, program.native())) return {};
    edit.tree.remove_key(R"(Software\Classes\quorvane2)");
    return edit.save();
}

}  // namespace

bool started_by_installer(std::span<const std::string> arguments) {
    return !arguments.empty() && arguments.front().starts_with(prefix);
}

void run_installer_hook(std::span<const std::string> arguments) {
    const std::string_view hook = std::string_view(arguments.front()).substr(prefix.size());
    const std::string version = arguments.size() > 1 ? arguments[1] : "";
    home::append_update_log(
        fmt::format("hook {}{} {}", hook, hook == "before-update" ? " (obsolete)" : "", version));
    if (hook == "after-install" || hook == "after-update") system::register_file_types_from_hook();
    if (hook == "before-uninstall") {
        system::unregister_file_types_from_hook();
        if (auto done = forget_link_scheme(); !done) {
            home::append_update_log("link scheme: " + done.error().message());
        }
    }
}

platform::StartStep pass_updater_start_step(std::span<const std::string> arguments) {
    using platform::WaitingUpdate;
    const auto step = platform::run_start_step(
        arguments, home::guest_update_block_reason() ? WaitingUpdate::leave : WaitingUpdate::apply);
    if (step.first_run) home::append_update_log("first run " + home::installed_version_text());
    if (step.updated) {
        home::append_update_log("restarted after update " + home::installed_version_text());
        home::note_restart_after_update();
    }
    return step;
}

}  // namespace qv::app
