// The input is a ZIP archive. No entry yields more than its limit, and a package holds only known files.
#include "fuzz/fuzz_target.h"
#include "src/plugins/package/package.h"
#include "src/plugins/package/zip.h"

namespace qv::fuzz {

void run(std::string_view input) {
    constexpr std::size_t max_bytes = 1000;
    auto directory = plugins::find_zip_directory(input);
    if (!directory) return;
    while (const auto entry = plugins::take_zip_entry(directory->records).value_or(std::nullopt)) {
        QV_ASSERT(plugins::read_zip_entry(input, *entry, max_bytes).value_or("").size() <= max_bytes);
    }
    const auto package = plugins::read_package_archive(input);
    if (!package) return;
    QV_ASSERT(package->files.size() == 2 + plugins::package_locales(package->files).size());
}

}  // namespace qv::fuzz
