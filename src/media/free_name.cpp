#include "src/media/free_name.h"

#include <fmt/core.h>

#include <string>

#include "platform/files.h"
#include "platform/paths.h"

namespace qv::media {

Result<std::filesystem::path> save_under_free_name(const std::filesystem::path& folder, std::string_view stem,
                                                   std::string_view extension, ByteView content) {
    constexpr int max_number = 99;
    for (int number = 1; number <= max_number; ++number) {
        const std::string name = number == 1 ? fmt::format("{}.{}", stem, extension)
                                             : fmt::format("{} ({}).{}", stem, number, extension);
        if (!platform::is_plain_name(name)) return fail("not a file name", ErrorKind::invalid_input);
        const auto made = platform::create_file(folder / name, content);
        if (made) return folder / name;
        if (made.error().kind() != ErrorKind::already_exists) return fail(made.error());
    }
    return fail("no free name for the subtitle", ErrorKind::already_exists);
}

Result<> try_saving(const std::filesystem::path& folder, std::string_view stem, std::string_view extension,
                    std::size_t size) {
    QV_TRY(const auto trial, save_under_free_name(folder, fmt::format(".{}", stem), extension, Bytes(size)));
    static_cast<void>(platform::remove_file(trial));  // a forgotten cache may have gone with it
    return {};
}

}  // namespace qv::media
