#include "engine/torrent/storage/open_file_limiter.h"

#include "base/text.h"

namespace qv::engine {

Result<> OpenedFile::access(OpenFileLimiter& limiter, const FileOperation& operation) {
    if (const std::shared_lock lock(mutex_); file_) return run(operation);
    bool opened = false;
    auto result = open_and_run(operation, opened);
    if (opened) limiter.on_opened(shared_from_this());
    return result;
}

Result<> OpenedFile::open_and_run(const FileOperation& operation, bool& opened) {
    const std::unique_lock lock(mutex_);
    if (!file_) {
        QV_TRY(auto file, with_context(open_torrent_file(path_, platform::OpenFor::writing),
                                       "error opening " + qv::quoted(path_.native())));
        file_ = net::share_file(std::move(file));
        opened = true;
    }
    return run(operation);
}

Result<> OpenedFile::run(const FileOperation& operation) const {
    const auto result = operation(*file_);
    if (!result) return fail(result.error().with_context("error accessing " + qv::quoted(path_.native())));
    return {};
}

void OpenedFile::close() {
    const std::unique_lock lock(mutex_);
    file_.reset();
}

bool OpenedFile::try_close() {
    const std::unique_lock lock(mutex_, std::try_to_lock);
    if (lock) file_.reset();
    return lock.owns_lock();
}

void OpenFileLimiter::on_opened(const std::shared_ptr<OpenedFile>& file) {
    const std::scoped_lock lock(mutex_);
    open_.push_back(file);
    for (std::size_t tries = open_.size(); tries > 0 && open_.size() > max_open_; --tries) {
        const auto oldest = open_.front().lock();
        open_.pop_front();
        if (oldest && (oldest == file || !oldest->try_close())) open_.push_back(oldest);
    }
}

}  // namespace qv::engine
