// Connections without sockets, for tests under a TestRuntime.
//
//     const auto [ours, theirs] = connected_streams();
#pragma once

#include <algorithm>
#include <deque>
#include <memory>
#include <utility>
#include <vector>

#include "net/stream.h"
#include "net/sync.h"

namespace qv::test {

class MemoryStream final : public net::Stream {
public:
    struct Pipe {
        std::deque<std::uint8_t> bytes;
        bool closed = false;
        net::Notify changed;
    };

    MemoryStream(std::shared_ptr<Pipe> in, std::shared_ptr<Pipe> out)
        : in_(std::move(in)), out_(std::move(out)) {}
    ~MemoryStream() override { close(); }

    net::Task<Result<std::size_t>> read(std::span<std::uint8_t> first,
                                        std::span<std::uint8_t> second = std::span<std::uint8_t>()) override {
        const auto in = in_;
        while (in->bytes.empty() && !in->closed) co_await in->changed.wait();
        const std::size_t count = take(first);
        co_return count + take(second);
    }
    net::Task<Result<>> write(ByteView first, ByteView second = ByteView()) override {
        if (stalled) co_await std::suspend_always();
        send(first);
        send(second);
        ++writes;
        co_return Result<>();
    }
    net::Task<Result<>> finish() override {
        close();
        co_return Result<>();
    }
    net::Task<> hung_up() override {
        const auto in = in_;
        while (!in->closed) co_await in->changed.wait();
    }

    // The same as write() and finish(), from outside a task.
    void send(ByteView bytes) {
        out_->bytes.insert(out_->bytes.end(), bytes.begin(), bytes.end());
        out_->changed.notify_all();
    }
    void close() {
        out_->closed = true;
        out_->changed.notify_all();
    }
    std::size_t unread() const { return in_->bytes.size(); }

    bool stalled = false;  // writes never end
    int writes = 0;

private:
    std::size_t take(std::span<std::uint8_t> into) {
        const std::size_t count = std::min(into.size(), in_->bytes.size());
        const auto end = in_->bytes.begin() + static_cast<std::ptrdiff_t>(count);
        std::copy(in_->bytes.begin(), end, into.begin());
        in_->bytes.erase(in_->bytes.begin(), end);
        return count;
    }

    std::shared_ptr<Pipe> in_;
    std::shared_ptr<Pipe> out_;
};

inline std::pair<std::shared_ptr<MemoryStream>, std::shared_ptr<MemoryStream>> connected_streams() {
    const auto there = std::make_shared<MemoryStream::Pipe>();
    const auto back = std::make_shared<MemoryStream::Pipe>();
    return {std::make_shared<MemoryStream>(back, there), std::make_shared<MemoryStream>(there, back)};
}

}  // namespace qv::test
