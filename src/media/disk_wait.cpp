#include "src/media/disk_wait.h"

#include <cstdint>

#include "host/event_sink.h"
#include "platform/files.h"
#include "platform/open_file.h"

namespace qv::media {

std::unexpected<Error> disk_silence() { return fail("the disk does not answer", ErrorKind::timed_out); }

Result<> wanted_until_closing() {
    if (host::closing_token().stop_requested()) return fail("the player closes", ErrorKind::cancelled);
    return {};
}

bool DiskWatch::go_on(std::chrono::seconds patience) {
    silent_from_ = net::time_after(patience);
    return !is_given_up_;
}

Result<> DiskWatch::check() {
    QV_TRY(wanted_until_closing());
    if (net::now() < silent_from_.load()) return {};
    is_given_up_ = true;
    return disk_silence();
}

bool is_file_that_answers(const std::filesystem::path& path) {
    if (!platform::is_file(path)) return false;
    std::uint8_t first = 0;
    const auto file = platform::File::open(path, platform::OpenFor::reading);
    if (file) static_cast<void>(file->read_at(0, {&first, 1}));  // its user tells what is wrong
    return true;
}

Result<bool> is_file_in_time(const std::filesystem::path& path, std::function<Result<>()> is_wanted) {
    QV_TRY(is_wanted());
    return net::block_on(answer_in_time(net::on_pool(is_file_that_answers, path), std::move(is_wanted)));
}

}  // namespace qv::media
