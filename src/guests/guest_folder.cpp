#include "src/guests/guest_folder.h"

#include "base/numbers.h"
#include "base/text.h"
#include "platform/files.h"

namespace qv::guests {

namespace {
constexpr const char* pid_file = "guest.pid";
}

Result<> write_guest_pid_file(const std::filesystem::path& guest_folder, std::uint32_t process) {
    // The id means nothing after a power cut.
    return platform::replace_file(guest_folder / pid_file, std::to_string(process), {.durable = false});
}

std::optional<std::int64_t> read_guest_pid(const std::filesystem::path& guest_folder) {
    const auto text = platform::read_file(guest_folder / pid_file, 1024);
    return text ? parse_number<std::int64_t>(trim(*text)) : std::nullopt;
}

}  // namespace qv::guests
