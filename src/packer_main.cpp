// What tools/package runs:
//
//     packer KEY_FILE                                                      makes a key
//     packer KEY_FILE CONTENT RELEASES VERSION CHANNEL NOTES fast|best     adds a release
#include <fmt/core.h>

#include <algorithm>
#include <vector>

#include "base/text.h"
#include "host/script_engine.h"
#include "platform/log.h"
#include "src/home/services.h"
#include "src/installer/release.h"

namespace qv::installer {
namespace {

Result<> make_key(const std::string& file) {
    QV_TRY(const auto key, SigningKey::create(file));
    QV_TRY(const auto public_key, key.public_key());
    fmt::print("{}\n", public_key);
    return {};
}

// Reads the interface without running any of it. With a slip in its text no window would open.
Result<> check_interface(const PackedFiles& files) {
    const std::string file = "interface.js";
    const auto interface = files.find(file);
    if (interface == files.end()) return fail(file + " is missing");
    QV_TRY(host::ScriptEngine::check_system());
    QV_TRY(const auto modules, host::ModuleTable::make({}));
    host::ScriptEngine engine(modules, {}, host::Caller{"packer"});
    return engine.run("return; " + interface->second.content, file);
}

// Not refused: the feed's key can be changed only in steps, and a build may be for testing.
void warn_of_unreachable_copies(const std::string& public_key) {
    const home::Services& services = home::built_in_services();
    const auto is_key = [&](const std::string& key) { return equals_ignoring_ascii_case(key, public_key); };
    if (services.update_origin.empty()) {
        platform::log_line(
            "warning: this version will find no updates: it was built without QV_UPDATE_ORIGIN");
    } else if (std::ranges::none_of(services.update_keys, is_key)) {
        platform::log_line("warning: this version will refuse the feed: {} is not among its QV_UPDATE_KEYS",
                           public_key);
    }
}

Result<> run_packer(const std::vector<std::string>& arguments) {
    enum Place { key_file, content, releases, version, channel, notes, compression, count };
    if (arguments.size() == 1) return make_key(arguments[key_file]);
    if (arguments.size() != count) return fail("this program is run by tools/package");
    if (!is_valid_utf8(arguments[notes])) return fail("the notes are not UTF-8");

    QV_TRY(const auto key, SigningKey::load(arguments[key_file]));
    Package package{.manifest = {.id = "Quorvane2",
                                 .version = arguments[version],
                                 .channel = arguments[channel],
                                 .program = "quorvane2",
                                 .notes = arguments[notes]}};
    QV_TRY(package.files, read_files(arguments[content]));
    QV_TRY(check_interface(package.files));
    QV_TRY(const auto public_key, key.public_key());
    warn_of_unreachable_copies(public_key);
    const auto level = arguments[compression] == "fast" ? Compression::fast : Compression::best;
    QV_TRY(const auto added, add_release(arguments[releases], std::move(package), key, level));
    for (const auto& entry : added) fmt::print("{}: {} bytes\n", entry.file_name, entry.size);
    return {};
}

}  // namespace
}  // namespace qv::installer

int main(int count, char** arguments) {
    const auto done = qv::installer::run_packer({arguments + 1, arguments + count});
    if (!done) qv::platform::log_line("{}", done.error().message());
    return done ? 0 : 1;
}
