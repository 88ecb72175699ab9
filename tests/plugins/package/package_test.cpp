#include "src/plugins/package/package.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/digest.h"
#include "platform/files.h"
#include "platform/processes.h"
#include "src/plugins/package/value_rules.h"
#include "tests/support/plugin_package.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"

namespace qv::plugins {
namespace {

using namespace std::string_literals;
using test::failure_of;
using test::plugin_files;
using test::zip_of;
using testing::StartsWith;

Result<Manifest> manifest_with(const std::string& members, HostRules rules = HostRules::published) {
    return validate_manifest(plugin_files("demo", "1.0.0", members).at("plugin.json"), rules);
}

std::string png(int side, std::string_view middle = "IDAT") {
    const auto number = [](int value) {
        return "\0\0"s + static_cast<char>(value >> 8) + static_cast<char>(value);
    };
    return fmt::format("{}{}IHDR{}{}12345crc!{}{}xcrc!{}IENDcrc!", png_signature, number(13), number(side),
                       number(side), number(1), middle, number(0));
}

TEST(PluginManifest, NamesTheFirstRuleThatFails) {
    const std::pair<std::string, std::string> cases[] = {
        {R"("author": "a\tb")", "the author has a control character"},
        {R"("glyph": "L1 2")", "the glyph must be the path data"},
        {R"("hosts": ["example.org"])", R"(the permission "net" goes with)"},
        {R"("permissions": [{"name": "net"}])", R"(the permission "net" goes with)"},
        {R"("mediaHosts": ["example.org"])", R"("mediaHosts" goes with)"},
        {R"("permissions": [{"name": "toast"}, {"name": "toast"}])",
         R"(the permission "toast" is listed twice)"},
        {R"("permissions": [{"name": "image", "optional": true}])",
         R"(the permission "image" cannot be optional)"},
        {R"("permissions": [{"name": "toast", "reason": "a b"}])", R"(the reason of "toast" must be)"},
        {R"("permissions": [{"name": "root"}])", "plugin.json: unknown variant `root`"},
        {R"("sections": [{"id": "a", "title": "A"}, {"id": "B", "title": "B"}])",
         "section 2: the id must be"},
        {R"("sections": [{"id": "a", "title": " "}])", "a section's title is empty"},
        {R"("id": "other")", "plugin.json: duplicate field `id`"},
    };
    for (const auto& [members, text] : cases)
        EXPECT_THAT(failure_of(manifest_with(members)), StartsWith(text));
    EXPECT_EQ(failure_of(validate_manifest(R"({"api": 2, "id": []})", HostRules::published)),
              "the plugin is written for API 2, this player speaks 1");
}

TEST(PluginManifest, DropsABadIconOrAccentSilently) {
    const auto icon_of = [](const std::string& bytes) {
        return manifest_with(fmt::format(R"("icon": "data:image/png;base64,{}")", base64(bytes)))
            .value()
            .icon;
    };
    EXPECT_NE(icon_of(png(64)), "");
    for (const std::string& bad :
         {png(63), png(513), png(64, "acTL"), png(64, "tEXt"), png(64) + "x", png(64).substr(0, 40)}) {
        EXPECT_EQ(icon_of(bad), "");
    }
    EXPECT_EQ(manifest_with(R"("icon": 5, "accent": "#FFAA00")").value().accent, "#ffaa00");
    EXPECT_EQ(manifest_with(R"("accent": "orange")").value().accent, "");
}

TEST(PluginRules, IdsAndHostsCannotNameWhatIsNotTheirs) {
    for (auto id : {"abc", "my.plugin-2", "com10", "state.jsonx"}) EXPECT_TRUE(is_valid_plugin_id(id)) << id;
    for (auto id :
         {"", "ab", "My.plugin", "-abc", "abc.", "a..b", "a/b", "con.tools", "com7", "state.json.broken"}) {
        EXPECT_FALSE(is_valid_plugin_id(id)) << id;
    }
    for (auto host : {"localhost", "nas.lan", "10.0.0.1", "http://example.org"}) {
        EXPECT_FALSE(parse_host_pattern(host, HostRules::published)) << host;
        EXPECT_TRUE(parse_host_pattern(host, HostRules::developer)) << host;
    }
    for (auto host :
         {"a.org:0", "a.org:65536", "a.org:+1", "a.org:", "a_b.org", "a.org.", "*", "https://a.org"}) {
        EXPECT_FALSE(parse_host_pattern(host, HostRules::developer)) << host;
    }
    const HostPattern wildcard = parse_host_pattern(" *.Example.org:8443 ", HostRules::published).value();
    EXPECT_TRUE(host_pattern_matches(wildcard, "https", "a.b.EXAMPLE.org", 8443));
    EXPECT_FALSE(host_pattern_matches(wildcard, "https", "example.org", 8443));
    EXPECT_FALSE(host_pattern_matches(wildcard, "https", "badexample.org", 8443));
    EXPECT_FALSE(host_pattern_matches(wildcard, "https", "a.example.org", 443));
    EXPECT_FALSE(host_pattern_matches(wildcard, "http", "a.example.org", 8443));
    EXPECT_EQ(require_http_url(" HTTPS://Example.org/a?b "), "https://example.org:443");
    EXPECT_EQ(failure_of(require_http_url("http://:secret@example.org")),
              "an address with a user name in it");
}

TEST(PluginPackage, TheDigestIsOfNamesLengthsAndContents) {
    EXPECT_EQ(files_digest_hex({{"b", ""}, {"a", "xy"}}),
              hex(sha256("a\0\2\0\0\0\0\0\0\0xyb\0\0\0\0\0\0\0\0\0"s)));
}

TEST(PluginPackage, IsReadAlikeWhoeverPackedIt) {
    const test::TemporaryFolder folder;
    auto files = plugin_files("demo");
    files["main.js"] += std::string(100'000, '/');
    ASSERT_OK(platform::create_folders(folder / "demo/locales"));
    for (const auto& [name, content] : files)
        ASSERT_OK(platform::create_file(folder / "demo" / name, content));
    ASSERT_OK(platform::create_file(folder / "demo/Übersicht.txt", "not kept"));
    EXPECT_EQ(read_plugin_package(folder / "demo").value().files, files);

    for (const std::string packer :
         {"zip -r p.zip demo", "cd demo; zip -0 -r ../p.zip *", "zip -fz -r p.zip demo",
          "zip -r - demo | cat > p.zip", "7z a -tzip p.zip demo", "bsdtar -a -cf p.zip demo",
          "bsdtar -a --options zip:zip64 -cf p.zip demo", "/usr/bin/python3 -m zipfile -c p.zip demo"}) {
        const auto packed = platform::run_program({.program = "/bin/sh",
                                                   .arguments = {"-c", "rm -f p.zip; " + packer},
                                                   .folder = folder.path(),
                                                   .environment = {{"LC_ALL", "C.UTF-8"}}});
        ASSERT_EQ(packed.value().exit_code, 0) << packer << packed->errors;
        const auto package = read_plugin_package(folder / "p.zip");
        ASSERT_TRUE(package) << packer << ": " << failure_of(package);
        EXPECT_EQ(package->files, files) << packer;
    }
}

TEST(PluginPackage, HostileArchivesAreRefused) {
    const auto good = plugin_files("demo");
    const auto with = [&](const test::ZipItem& item) { return zip_of(good, {item}); };
    const auto script = [&](test::ZipItem item) {
        item.name = "main.js";
        return zip_of({{"plugin.json", good.at("plugin.json")}}, {item});
    };
    std::vector<test::ZipItem> crowd;
    for (int i = 0; i < 510; ++i) crowd.push_back({std::to_string(i)});
    // One deflate block that never ends: a literal, then copies of 258 bytes in 13 bits each.
    std::string bomb = "\x4a\x1c";
    for (int i = 0; i < 3000; ++i) bomb += "\x05\xa3\x60\x14\x8c\x82\x51\x30\x0a\x46\xc1\x28\x18";
    std::string idle;  // empty blocks, and a last one
    for (int i = 0; i < 200'000; ++i) idle += "\0\0\0\xff\xff"s;
    idle += "\1\0\0\xff\xff"s;
    std::string flipped = zip_of(good);
    flipped[flipped.find("// version")] = '#';
    std::string miscounted = zip_of(good);
    miscounted[miscounted.size() - 14] = miscounted[miscounted.size() - 12] = 4;

    const std::string unsafe = "the package has a file with an unsafe name: ";
    const std::pair<std::string, std::string> cases[] = {
        {with({"../x"}), unsafe + "../x"},
        {with({"a/./b"}), unsafe + "a/./b"},
        {with({"/x"}), unsafe + "/x"},
        {with({"/"}), unsafe + "/"},
        {with({"c:x"}), unsafe + "c:x"},
        {with({"a\\b"}), unsafe + "a\\\\b"},
        {with({"it's\n"}), unsafe + "it\\'s\\n"},
        {with({"\xff"}), "a file name in the package is not UTF-8"},
        {with({"main.js", "other"}), "the package has the file main.js twice"},
        {zip_of(good, {{"ä"}, {"Ä/"}}), "the package has the file Ä twice"},
        {with({.name = "x", .extra = "up\6\0\1crc!y"s}), "the package has a file with two names: x"},
        {with({"locales/en.json", "[]"}), "locales/en.json: invalid type"},
        {zip_of(good, crowd), "the package has more than 512 files"},
        {"#!/bin/sh\n" + zip_of(good), "the package has something in front of its archive"},
        {zip_of(good).substr(0, 100), "not a plugin package: "},
        {miscounted, "the package's list of files is broken"},
        {zip_of({{"a/plugin.json", ""}, {"b/plugin.json", ""}}), "no plugin.json in the package"},
        {script({.data = "/etc/passwd", .unix_mode = 0120777}), "main.js is not a plain file"},
        {script({.flags = 1}), "main.js: it is encrypted"},
        {script({.method = 12}), "main.js: compression method 12"},
        {script({.data = "\xff"}), "main.js is not UTF-8 text"},
        {script({.data = bomb, .method = 8}), "main.js is larger than 4096 KiB"},
        {script({.data = bomb.substr(0, 50), .method = 8}), "main.js: its compressed data is damaged"},
        {with({"locales/en.json", std::string(256 * 1024 + 1, ' ')}),
         "locales/en.json is larger than 256 KiB"},
        {with({"locales/en.json", idle, 8}), "locales/en.json: its compressed data is damaged"},
        {flipped, "main.js: its checksum is wrong"},
    };
    for (const auto& [archive, text] : cases)
        EXPECT_THAT(failure_of(read_package_archive(archive)), StartsWith(text));

    crowd.pop_back();
    ASSERT_OK(read_package_archive(zip_of(good, crowd)));
    ASSERT_OK(read_package_archive(with({.name = "x", .extra = "up\6\0\1crc!x"s})));
}

TEST(PluginPackage, LinksInAFolderAreNotFollowed) {
    const test::TemporaryFolder folder;
    ASSERT_OK(platform::create_file(folder / "plugin.json", plugin_files("demo").at("plugin.json")));
    std::filesystem::create_symlink("/etc/passwd", folder / "main.js");
    EXPECT_EQ(failure_of(read_plugin_package(folder.path())), "main.js is not a plain file");
    std::filesystem::create_symlink("/etc", folder / "locales");
    EXPECT_EQ(failure_of(read_plugin_package(folder.path())), "locales is not a plain folder");
}

}  // namespace
}  // namespace qv::plugins
