#include "platform/updater/release_feed.h"

#include <fmt/core.h>

#include "base/digest.h"
#include "base/json_record.h"
#include "base/text.h"
#include "platform/open_file.h"

namespace qv::platform {

namespace {

struct ReleaseEntry : UpdatePackage {
    static constexpr JsonField json[] = {
        json_field<&ReleaseEntry::package_id>("PackageId", json_may_miss),
        json_field<&ReleaseEntry::version>("Version", json_may_miss),
        json_field<&ReleaseEntry::type>("Type", json_may_miss),
        json_field<&ReleaseEntry::file_name>("FileName", json_may_miss),
        json_field<&ReleaseEntry::sha1>("SHA1", json_may_miss),
        json_field<&ReleaseEntry::sha256>("SHA256", json_may_miss),
        json_field<&ReleaseEntry::size>("Size", json_may_miss),
        json_field<&ReleaseEntry::notes_markdown>("NotesMarkdown", json_may_miss),
        json_field<&ReleaseEntry::notes_html>("NotesHtml", json_may_miss),
    };
};

struct ReleaseFeed {
    std::vector<ReleaseEntry> assets;

    static constexpr JsonField json[] = {json_field<&ReleaseFeed::assets>("Assets")};
};

}  // namespace

bool UpdatePackage::is_full() const { return equals_ignoring_ascii_case(type, "full"); }

bool UpdatePackage::is_delta() const { return equals_ignoring_ascii_case(type, "delta"); }

std::string release_feed_name(std::string_view channel) { return fmt::format("releases.{}.json", channel); }

std::string signed_feed_message(std::string_view channel, std::string_view body) {
    return fmt::format("Quorvane2 feed v1\n{}\n{}", channel, body);
}

bool is_plain_file_name(std::string_view name) {
    if (is_one_of(name, "", ".", "..") || name.find_first_of("#%/:?\\") != std::string_view::npos)
        return false;
    while (!name.empty()) {
        const char32_t character = take_character(name);
        if (character < 32 || (character >= 127 && character <= 159)) return false;
    }
    return true;
}

Result<std::vector<UpdatePackage>> verify_release_entries(std::string_view body,
                                                          std::string_view package_id) {
    QV_TRY(const auto feed, with_context(read_json<ReleaseFeed>(body), "the feed is not JSON"));
    for (const UpdatePackage& entry : feed.assets) {
        if (!is_plain_file_name(entry.file_name)) {
            return fail("the feed names a file outside its folder: " + entry.file_name);
        }
        if (!package_id.empty() && !equals_ignoring_ascii_case(entry.package_id, package_id)) {
            return fail("the feed lists another package: " + entry.package_id);
        }
    }
    return std::vector<UpdatePackage>(feed.assets.begin(), feed.assets.end());
}

std::string write_release_feed(std::span<const UpdatePackage> packages) {
    ReleaseFeed feed;
    for (const UpdatePackage& package : packages) feed.assets.push_back({package});
    return write_json_pretty(to_json(feed));
}

Result<> require_digest(const UpdatePackage& package) {
    if (!package.sha256.empty() || !package.sha1.empty()) return {};
    return fail("the feed has no digest for " + package.file_name, ErrorKind::invalid_input);
}

Result<> verify_package_file(const UpdatePackage& package, const std::filesystem::path& file) {
    QV_TRY(require_digest(package));
    QV_TRY(const auto found, with_context(describe_package_file({}, file), package.file_name));
    const bool same_digest = package.sha256.empty()
                                 ? equals_ignoring_ascii_case(package.sha1, found.sha1)
                                 : equals_ignoring_ascii_case(package.sha256, found.sha256);
    if (same_digest && (package.size == 0 || package.size == found.size)) return {};
    return fail(package.file_name + " does not match the feed", ErrorKind::invalid_input);
}

Result<UpdatePackage> describe_package_file(UpdatePackage package, const std::filesystem::path& file) {
    QV_TRY(const auto opened, File::open(file, OpenFor::reading));
    Sha1 sha1;
    Sha256 sha256;
    Bytes buffer(std::size_t{256} * 1024);
    package.size = 0;
    for (std::size_t count = buffer.size(); count == buffer.size(); package.size += count) {
        QV_TRY(count, opened.read_at(package.size, buffer));
        sha1.update({buffer.data(), count});
        sha256.update({buffer.data(), count});
    }
    package.file_name = file.filename();
    package.sha1 = ascii_upper(hex(sha1.finish()));
    package.sha256 = ascii_upper(hex(sha256.finish()));
    return package;
}

}  // namespace qv::platform
