// A fixture: the three modules as a script meets them, with stand-ins for every service and the keyring.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <memory>
#include <string>

#include "src/home/services.h"
#include "tests/support/stand_in_service.h"
#include "tests/support/temporary_folder.h"

namespace qv::test {

class TestInterface;
using Texts = std::vector<std::string>;

struct CatalogFixture : testing::Test {
    CatalogFixture();
    ~CatalogFixture() override;

    // Runs the body of an async function and returns its value as JSON text. It finds `ask(command, …)`,
    // which resolves to the value in "done" or to "error: …"; `web` and `secure`, the stand-ins' addresses;
    // and `here`. The modules are made at the first call, from `services`.
    std::string run(const std::string& script);
    // One command:  ask("catalogReady", "web")
    std::string ask(const std::string& command, const std::string& arguments = "");
    // As a new start of the player.
    void restart();

    void write(const std::string& path, const std::string& text) const;
    std::string text_of(const std::string& path) const;  // "(none)" when it cannot be read

    TemporaryFolder folder;  // holds "data" and "cache"
    StandInService web;
    StandInService secure{Scheme::https};
    home::Services services;

    using Secrets = std::map<std::string, std::string>;
    platform::Locked<Secrets> keyring;
    std::atomic<bool> keyring_refuses = false;    // to write and to delete
    std::atomic<bool> keyring_is_locked = false;  // refuses to read
    std::function<void()> on_keyring_read = [] {};
    std::function<void()> on_keyring_write = [] {};

private:
    std::unique_ptr<TestInterface> interface_;
};

// What `ask` returns for a failure.
inline std::string error(const std::string& text) { return "\"error: " + text + '"'; }

}  // namespace qv::test
