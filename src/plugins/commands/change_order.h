// Lets what the viewer changes about a plugin take effect in the order of the calls, which workers do not
// keep: one that is switched on and at once off again stays off.
//
//     const auto order = std::make_shared<ChangeOrder>();
//     implement_change(commands, order, "setLevel", [](const std::string& id, …) -> Result<> { … });
#pragma once

#include <future>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>

#include "src/commands/registry/commands.h"

namespace qv::plugins {

// For the script's thread alone. A turn may be waited for and ended on any other.
class ChangeOrder {
public:
    // Ends with the object.
    class Turn {
    public:
        void wait_for_earlier() const {
            if (earlier_.valid()) earlier_.wait();
        }

    private:
        friend class ChangeOrder;
        std::promise<void> end_;  // never kept: that it goes is all that the next turn waits for
        std::shared_future<void> earlier_;
    };

    Turn take(const std::string& plugin) {
        Turn turn;
        turn.earlier_ = std::exchange(last_[plugin], turn.end_.get_future().share());
        return turn;
    }

private:
    std::map<std::string, std::shared_future<void>> last_;
};

// A command of "plugins" whose first argument is the plugin's id.
template <class Work>
void implement_change(commands::Commands& commands, const std::shared_ptr<ChangeOrder>& order,
                      std::string_view command, Work work) {
    const auto in_order = [&]<class... Rest>(std::type_identity<std::tuple<std::string, Rest...>>) {
        return [order, work](std::string id, Rest... rest) {
            auto turn = order->take(id);
            return [turn = std::move(turn), work,
                    arguments = std::tuple(std::move(id), std::move(rest)...)]() mutable {
                turn.wait_for_earlier();
                return std::apply(work, std::move(arguments));
            };
        };
    };
    using Arguments = typename host::Signature<Work>::Arguments;
    commands.implement_in_two_steps("plugins", command, in_order(std::type_identity<Arguments>()));
}

}  // namespace qv::plugins
