// An environment variable that has another value, or none, until the test ends.
#pragma once

#include <optional>
#include <string>

#include "platform/environment.h"

namespace qv::test {

class TemporaryVariable {
public:
    TemporaryVariable(std::string name, const std::optional<std::string>& value)
        : name_(std::move(name)), before_(platform::environment_bytes(name_)) {
        set(value);
    }
    ~TemporaryVariable() { set(before_); }
    TemporaryVariable(const TemporaryVariable&) = delete;
    TemporaryVariable& operator=(const TemporaryVariable&) = delete;

private:
    void set(const std::optional<std::string>& value) {
        value ? platform::set_environment(name_, *value) : platform::remove_environment(name_);
    }

    std::string name_;
    std::optional<std::string> before_;
};

}  // namespace qv::test
