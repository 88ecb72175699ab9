// Everything that an update is read from: the feed, the setup program, a package, its archive and a delta.
#include "fuzz/fuzz_target.h"
#include "platform/updater/release_feed.h"
#include "src/installer/compression.h"
#include "src/installer/package.h"
#include "src/installer/setup_program.h"

namespace qv::fuzz {

namespace {

void read_as_feed(std::string_view input) {
    const auto entries = platform::verify_release_entries(input, "");
    if (!entries) return;
    for (const auto& entry : *entries) {
        QV_ASSERT((std::filesystem::path("/packages") / entry.file_name).lexically_normal().parent_path() ==
                  "/packages");
    }
    const std::string written = platform::write_release_feed(*entries);
    const auto again = platform::verify_release_entries(written, "");
    QV_ASSERT(again && platform::write_release_feed(*again) == written);
}

void read_as_archive(std::string_view input) {
    const auto package = installer::read_archive(input);
    if (!package) return;
    for (const auto& [name, file] : package->files) {
        QV_ASSERT((std::filesystem::path("/staging") / name).lexically_normal().native() ==
                  "/staging/" + name);
    }
}

void read_as_delta(std::string_view input) {
    const std::string_view base = input.substr(input.size() / 2);
    static_cast<void>(installer::apply_delta(base, input));  // either outcome is fine
    const auto delta = installer::make_delta(base, input, installer::Compression::fast);
    QV_ASSERT(delta && installer::apply_delta(base, *delta) == input);
}

}  // namespace

void run(std::string_view input) {
    read_as_feed(input);
    read_as_archive(input);
    read_as_delta(input);
    const ByteView package_file = installer::package_in_setup_program(input).value_or(input);
    if (const auto archive = installer::decompress(package_file)) read_as_archive(*archive);
}

}  // namespace qv::fuzz
