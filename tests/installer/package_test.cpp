// Packages, deltas and the folder of releases.
#include "src/installer/package.h"

#include "base/digest.h"
#include "base/text.h"
#include "tests/installer/stand_in.h"

namespace qv::installer {
namespace {

using test::failure_of;
using testing::HasSubstr;
using Packing = StandIn;

TEST_F(Packing, ArchiveWithAnEscapingNameIsRefused) {
    for (const char* name : {"../out", "/tmp/out", "a/../../out", "./program", "a//b", "a\\b", ".."}) {
        auto files = package_of("1.0.0").files;
        files[name] = {"x"};
        const auto packed = compress(write_archive(files).value(), Compression::fast).value();
        EXPECT_EQ(failure_of(install(copy, packed, CopyKind::per_user)),
                  std::string("the package is refused: a name outside its folder: ") + name);
        EXPECT_FALSE(platform::path_exists(copy.root()));
    }
}

TEST_F(Packing, ArchiveOfAnotherPackerIsReadUnlessItHoldsMoreThanPlainFiles) {
    ASSERT_OK(write_files(package_of("1.0.0").files, folder / "content"));
    const std::pair<std::string, std::string> cases[] = {
        {"pack", "(no failure)"},
        {"ln -s /etc link; pack link", "link: not a plain file"},
        {"ln program second; pack second", "second: not a plain file"},
        {"mkfifo pipe; pack pipe", "pipe: not a plain file"},
        {"pack --hard-dereference program", "named twice: program"},
        {"truncate -s 8G holes; pack --sparse holes", "holes: larger than the archive"},
        {"pack | head -c 1030", "the package is refused"},
        {"tar c program Update.exe", "the package has no manifest"},
        {"tar c manifest.json program", "the package lacks the program Update.exe"},
        {"sed -i 's|: \"program\"|: \"../sh\"|' manifest.json; pack", "not a plain name: ../sh"}};
    for (const auto& [script, outcome] : cases) {
        const auto tar = platform::run_program(
            {.program = "/bin/sh",
             .arguments = {"-c", "pack() { tar c manifest.json program Update.exe $*; }; " + script},
             .folder = folder / "content"});
        EXPECT_THAT(failure_of(read_archive(tar.value().output)), HasSubstr(outcome)) << script;
    }
}

TEST_F(Packing, DeltaYieldsItsTargetOrNothing) {
    const std::string base = noise(3'000'000);
    const std::string target = "moved" + base;
    std::string delta = make_delta(base, target, Compression::fast).value();
    EXPECT_LT(delta.size(), target.size() / 100);
    EXPECT_TRUE(apply_delta(base, delta) == target);
    EXPECT_FALSE(apply_delta(noise(3'000'001), delta));
    EXPECT_FALSE(apply_delta(base, delta.substr(0, 20)));
    delta[0] ^= 1;
    EXPECT_EQ(failure_of(apply_delta(base, delta)), "the delta does not yield what it was made for");
}

TEST_F(Packing, FeedIsSignedAndDescribesEveryPackage) {
    publish({"1.9.0", "1.10.0"});
    const std::string body = text_of(feed);
    EXPECT_TRUE(verify_ed25519(parse_hex(key.public_key().value()).value(),
                               "Quorvane2 feed v1\nstable\n" + body,
                               parse_hex(trim(text_of(feed.native() + ".sig"))).value()));
    const auto entries = platform::verify_release_entries(body, "standin").value();
    ASSERT_EQ(entries.size(), 3u);
    for (const auto& entry : entries) {
        EXPECT_EQ(entry.sha256, ascii_upper(hex(sha256(text_of(releases / entry.file_name)))));
    }
    EXPECT_EQ(entries[1].notes_markdown, "new in 1.10.0");
    EXPECT_TRUE(entries[2].is_delta());
    EXPECT_LT(entries[2].size, entries[1].size / 5);

    EXPECT_EQ(failure_of(add_release(releases, package_of("1.10.0"), key, Compression::fast)),
              "1.10.0 is not newer than the published 1.10.0");
    EXPECT_THAT(failure_of(add_release(releases, package_of("2"), key, Compression::fast)),
                HasSubstr("not a version: 2"));
    EXPECT_EQ(text_of(feed), body);
}

TEST_F(Packing, KeyIsPrivateAndNeverOverwritten) {
    using std::filesystem::perms;
    EXPECT_EQ(std::filesystem::status(folder / "key").permissions(), perms::owner_read | perms::owner_write);
    EXPECT_FALSE(SigningKey::create(folder / "key"));
    EXPECT_EQ(SigningKey::load(folder / "key").value().public_key().value(), key.public_key().value());
}

}  // namespace
}  // namespace qv::installer
