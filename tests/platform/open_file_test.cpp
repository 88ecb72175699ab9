#include "platform/open_file.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "tests/support/temporary_folder.h"

namespace qv::platform {
namespace {

using testing::ElementsAre;

std::string read_text(const File& file, std::uint64_t offset, std::size_t length) {
    Bytes buffer(length);
    buffer.resize(file.read_at(offset, buffer).value());
    return std::string(buffer.begin(), buffer.end());
}

class OpenFile : public testing::Test {
protected:
    test::TemporaryFolder folder_;
    const std::filesystem::path path_ = folder_ / "file";
};

TEST_F(OpenFile, EachPurposeTreatsExistingContentInItsOwnWay) {
    struct Case {
        OpenFor purpose;
        ErrorKind when_missing;  // `other`: it is made
        const char* when_there;  // nullptr: it fails with already_exists
    };
    for (const Case& c : {Case{OpenFor::reading, ErrorKind::not_found, "old"},
                          Case{OpenFor::writing, ErrorKind::not_found, "old"},
                          Case{OpenFor::creating, ErrorKind::other, "old"},
                          Case{OpenFor::creating_new, ErrorKind::other, nullptr},
                          Case{OpenFor::emptying, ErrorKind::other, ""}}) {
        std::filesystem::remove(path_);
        const auto fresh = File::open(path_, c.purpose);
        EXPECT_EQ(fresh ? ErrorKind::other : fresh.error().kind(), c.when_missing);

        ASSERT_TRUE(replace_file(path_, "old"));
        const auto existing = File::open(path_, c.purpose);
        ASSERT_EQ(existing.has_value(), c.when_there != nullptr);
        if (existing) {
            EXPECT_EQ(read_text(*existing, 0, 10), c.when_there);
        }
    }
}

TEST_F(OpenFile, ManyThreadsWorkInItAtTheirOwnPositions) {
    const auto file = File::open(path_, OpenFor::creating).value();
    std::vector<std::jthread> threads;
    for (std::uint64_t part = 0; part < 4; ++part) {
        threads.emplace_back([&, part] {
            const std::string text(10'000, static_cast<char>('a' + part));
            for (std::uint64_t n = 0; n < 20; ++n) {
                const std::uint64_t offset = (n * 4 + part) * text.size();
                ASSERT_TRUE(file.write_at(offset, text));
                ASSERT_EQ(read_text(file, offset, text.size()), text);
            }
        });
    }
    threads.clear();
    EXPECT_EQ(file.info()->size, 800'000U);
    EXPECT_EQ(read_text(file, 799'998, 100), "dd");
    EXPECT_EQ(read_text(file, 900'000, 100), "");
}

TEST_F(OpenFile, StaysWithItsContentWhenThePathGetsAnother) {
    ASSERT_TRUE(create_file(path_, "old"));
    const auto file = File::open(path_, OpenFor::writing).value();
    ASSERT_TRUE(replace_file(path_, "new"));
    ASSERT_TRUE(file.write_at(0, "OLD"));
    ASSERT_TRUE(file.flush());
    EXPECT_EQ(read_text(file, 0, 3), "OLD");
    EXPECT_EQ(read_file(path_), "new");
}

TEST_F(OpenFile, DistinguishesDataFromHoles) {
    constexpr std::uint64_t million = 1 << 20;
    const auto file = File::open(path_, OpenFor::creating).value();
    ASSERT_TRUE(file.resize(10 * million));
    EXPECT_EQ(file.info()->allocated, 0U);
    EXPECT_THAT(file.data_ranges(0, 10 * million).value(), ElementsAre());
    for (const std::uint64_t at : {2, 4, 6}) {
        ASSERT_TRUE(file.write_at(at * million, std::string(million, 'x')));
    }
    EXPECT_THAT(file.data_ranges(0, 10 * million).value(),
                ElementsAre(DataRange{2 * million, million}, DataRange{4 * million, million},
                            DataRange{6 * million, million}));
    EXPECT_THAT(file.data_ranges(0, 10 * million, 1).value(), ElementsAre(DataRange{2 * million, million}));
    EXPECT_THAT(file.data_ranges(2 * million + 5, 10).value(), ElementsAre(DataRange{2 * million + 5, 10}));
    EXPECT_THAT(file.data_ranges(20 * million, 10).value(), ElementsAre());
    EXPECT_THAT(file.data_ranges(5 * million, no_limit).value(),
                ElementsAre(DataRange{6 * million, million}));
    EXPECT_EQ(file.data_size(), 3 * million);
}

}  // namespace
}  // namespace qv::platform
