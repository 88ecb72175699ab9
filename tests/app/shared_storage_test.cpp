// Several windows of one player, killed at any moment, share one storage.
//
// `QV_KILLS=500 ./app_tests --gtest_filter='SharedStorage*'` is the long run.
#include <gmock/gmock.h>

#include <chrono>
#include <memory>
#include <mutex>
#include <random>
#include <set>
#include <thread>

#include <fmt/format.h>

#include "base/json.h"
#include "base/numbers.h"
#include "host/storage_file.h"
#include "platform/file_lock.h"
#include "platform/files.h"
#include "tests/app/player.h"
#include "tests/support/eventually.h"
#include "tests/support/virtual_display.h"

namespace qv::test {
namespace {

using namespace std::chrono_literals;

// The first player takes changes over, the others send one every few milliseconds and report which are saved.
// Each sets a new key, and one key that its window writes again and again.
constexpr const char* interface = R"(
    const mpv = native("mpv");
    if (mpv.isGuest()) {
        for (let n = 1;; ++n) {
            const k = `${mpv.guestIndex()}/${n}`;
            const changes = [{ k, v: "x" }, { k: `${mpv.guestIndex()}/last`, v: `${n}` }];
            try {
                await mpv.saveGuestChanges(JSON.stringify({ n, changes }));
                console.log(k);
            } catch {}
            await new Promise((done) => setTimeout(done, 5));
        }
    }
    const take = () => {
        for (const text of mpv.takeGuestChanges()) {
            for (const { k, v } of JSON.parse(text).changes) localStorage.setItem(k, v);
        }
    };
    mpv.on("window", take);
    take();
    if (mpv.startedWithFile()) ui.close();
)";

class SharedStorage : public testing::Test {
protected:
    SharedStorage() {
        player.write("interface.js", interface);
        player.environment.push_back({"QVUI_PAYLOAD", (player.folder / "interface.js").native()});
        player.environment.push_back({"QVUI_HIDDEN", "1"});
    }

    // A running window whose answers are collected until it is killed.
    class Running {
    public:
        Running(const platform::Command& command, SharedStorage& test)
            : started_(platform::start_program(command).value()), listening_([this, &test] {
                  while (auto line = started_.output.next_line()) {
                      const std::scoped_lock lock(test.mutex_);
                      test.saved_.insert(*std::move(line));
                  }
              }) {}
        ~Running() {
            started_.process.kill();
            started_.process.wait();
        }

    private:
        platform::Started started_;
        std::jthread listening_;
    };

    std::unique_ptr<Running> start(bool guest) {
        auto command = player.command();
        command.output = platform::Stream::pipe;
        if (guest) {
            const auto folder = player.folder / fmt::format("guest-{}", ++guests_);
            EXPECT_TRUE(platform::create_folders(folder));
            command.environment.push_back({"QV_GUEST_DIR", folder.native()});
            command.environment.push_back({"QV_GUEST_ORIGIN", data.native()});
            command.environment.push_back({"QV_GUEST_INDEX", std::to_string(guests_)});
        }
        return std::make_unique<Running>(command, *this);
    }

    std::size_t saved() {
        const std::scoped_lock lock(mutex_);
        return saved_.size();
    }

    VirtualDisplay display;
    Player player;
    const std::filesystem::path data = player.folder / "data";
    std::mutex mutex_;  // guards what follows
    std::set<std::string> saved_;

private:
    int guests_ = 0;
};

TEST_F(SharedStorage, LosesNothingThatWasSavedWhoeverIsKilled) {
    const char* wanted = std::getenv("QV_KILLS");
    const int kills = wanted ? parse_number<int>(wanted).value() : 8;
    std::mt19937 random(std::random_device{}());
    const auto up_to = [&](int max) { return std::uniform_int_distribution(0, max)(random); };

    std::vector<std::unique_ptr<Running>> windows;
    for (const bool guest : {false, true, true}) windows.push_back(start(guest));
    ASSERT_TRUE(eventually([&] { return saved() > 0; }));
    for (int kill = 0; kill < kills; ++kill) {
        std::this_thread::sleep_for(std::chrono::milliseconds(up_to(400)));
        const auto victim = static_cast<std::size_t>(up_to(2));
        windows[victim].reset();
        const auto file = host::HostStorageFile::read(data);
        ASSERT_TRUE(file) << file.error().message();
        std::this_thread::sleep_for(std::chrono::milliseconds(up_to(200)));
        windows[victim] = start(victim > 0);
    }
    windows.clear();

    EXPECT_TRUE(platform::FileLock::try_exclusive(data / "storage.owner"));
    player.write("film.mkv", "");
    const auto done = player.run({"film.mkv"});
    EXPECT_EQ(done.exit_code, 0) << done.errors;
    const auto storage = host::HostStorageFile::read(data);
    ASSERT_TRUE(storage) << storage.error().message();
    std::set<std::string> kept;
    for (const Json& entry : storage->entries) kept.insert(entry.array().at(0).text());
    std::vector<std::string> lost;
    std::ranges::set_difference(saved_, kept, std::back_inserter(lost));
    EXPECT_THAT(lost, testing::IsEmpty());
    for (const std::string& key : saved_) {
        const std::size_t number = key.find('/') + 1;
        const std::string* last = host::find_storage_entry(storage->entries, key.substr(0, number) + "last");
        ASSERT_TRUE(last) << key;
        ASSERT_GE(parse_number<int>(*last), parse_number<int>(key.substr(number)))
            << "an older value came back";
    }
    std::printf("%zu changes saved, %zu kept\n", saved_.size(), kept.size());

    std::set<std::string> files;
    const auto left = platform::list_folder(data).value();
    for (const auto& entry : left) files.insert(entry.name());
    EXPECT_THAT(files, testing::IsSubsetOf({"cache", "guest-changes.lock", "localStorage.json",
                                            "storage.lock", "storage.owner"}));
}

TEST_F(SharedStorage, IsUpToDateInANewWindow) {
    player.write("interface.js", R"(
        const mpv = native("mpv");
        if (mpv.isGuest()) {
            console.log(localStorage.getItem("fresh"));
        } else {
            localStorage.setItem("fresh", "just changed");
            await mpv.openWindow([]);
        }
        ui.close();
    )");
    auto command = player.command();
    command.output = platform::Stream::pipe;
    auto started = platform::start_program(command).value();
    EXPECT_EQ(started.output.next_line(), "just changed");
    EXPECT_EQ(started.output.next_line(), std::nullopt);  // both have ended
}

TEST_F(SharedStorage, GetsWhatTheInterfaceHadNoTimeToTake) {
    player.write("interface.js", R"(
        const mpv = native("mpv");
        if (mpv.isGuest()) {
            await mpv.saveGuestChanges(JSON.stringify({ changes: [{ k: "late", v: "x" }] }));
            ui.close();
        } else {
            mpv.on("window", ui.close);
            await mpv.openWindow([]);
        }
    )");
    const auto done = player.run();
    EXPECT_EQ(done.exit_code, 0) << done.errors;
    const auto storage = host::HostStorageFile::read(data);
    ASSERT_TRUE(storage) << storage.error().message();
    EXPECT_EQ(write_json(storage->entries), R"([["late","x"]])");
    EXPECT_FALSE(platform::path_exists(data / "guest-changes"));
}

}  // namespace
}  // namespace qv::test
