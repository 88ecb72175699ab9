#include "src/installer/release.h"

#include <fmt/core.h>

#include "base/semantic_version.h"
#include "base/text.h"
#include "platform/files.h"
#include "src/installer/setup_program.h"

namespace qv::installer {

namespace fs = std::filesystem;

namespace {

using platform::PackageManifest;
using platform::UpdatePackage;
using Entries = std::vector<UpdatePackage>;

std::string name_stem(const PackageManifest& manifest) {
    return manifest.channel == default_channel ? manifest.id : manifest.id + "-" + manifest.channel;
}

Result<> publish(const fs::path& file, ByteView content, platform::Access access = platform::Access::usual) {
    return with_context(platform::replace_file(file, content, {.access = access}), path_text(file));
}

Result<Entries> read_feed(const fs::path& file, const PackageManifest& manifest) {
    if (!platform::path_exists(file)) return Entries();
    QV_TRY(const auto body, with_context(platform::read_file(file), path_text(file)));
    return platform::verify_release_entries(body, manifest.id);
}

// The newest full package so far, which must be older than `version`.
Result<std::optional<UpdatePackage>> find_predecessor(const Entries& feed, const std::string& version) {
    QV_TRY(const auto next, SemanticVersion::parse(version));
    std::map<SemanticVersion, UpdatePackage> full;
    for (const UpdatePackage& entry : feed) {
        QV_TRY(const auto listed, SemanticVersion::parse(entry.version));
        if (listed >= next)
            return fail(fmt::format("{} is not newer than the published {}", version, entry.version));
        if (entry.is_full()) full.emplace(listed, entry);
    }
    if (full.empty()) return std::nullopt;
    return full.rbegin()->second;
}

Result<UpdatePackage> publish_package(const fs::path& folder, const PackageManifest& manifest,
                                      const std::string& type, ByteView content) {
    const auto file =
        folder / fmt::format("{}-{}-{}.qvpkg", name_stem(manifest), manifest.version, ascii_lower(type));
    QV_TRY(publish(file, content));
    return platform::describe_package_file(
        {.package_id = manifest.id, .version = manifest.version, .type = type}, file);
}

Result<std::string> delta_from(const fs::path& folder, const UpdatePackage& base, ByteView archive,
                               Compression level) {
    QV_TRY(platform::verify_package_file(base, folder / base.file_name));
    QV_TRY(const auto base_archive, load_archive(folder / base.file_name));
    return make_delta(base_archive, archive, level);
}

Result<> publish_feed(const fs::path& file, const Entries& feed, const std::string& channel,
                      const SigningKey& key) {
    const std::string body = platform::write_release_feed(feed);
    if (body.size() > platform::max_feed_bytes) {
        return fail("players would refuse a feed of this size: take old versions out of " + path_text(file));
    }
    QV_TRY(const auto signature, key.sign(platform::signed_feed_message(channel, body)));
    QV_TRY(publish(file.native() + ".sig", signature + "\n"));
    return publish(file, body);
}

}  // namespace

Result<Entries> add_release(const fs::path& folder, Package package, const SigningKey& key,
                            Compression level) {
    const PackageManifest& manifest = package.manifest;
    package.files[std::string(platform::manifest_name)] = {platform::write_package_manifest(manifest)};
    QV_TRY(const auto archive, write_archive(package.files));
    QV_TRY(read_archive(archive));  // nothing is published that a helper would refuse

    const auto feed_file = folder / platform::release_feed_name(manifest.channel);
    QV_TRY(auto feed, read_feed(feed_file, manifest));
    QV_TRY(const auto predecessor, find_predecessor(feed, manifest.version));
    QV_TRY(with_context(platform::create_folders(folder), path_text(folder)));

    Entries added;
    QV_TRY(const auto packed, compress(archive, level));
    QV_TRY(added.emplace_back(), publish_package(folder, manifest, "Full", packed));
    added.back().notes_markdown = manifest.notes;
    if (predecessor && platform::path_exists(folder / predecessor->file_name)) {
        QV_TRY(const auto delta, delta_from(folder, *predecessor, archive, level));
        QV_TRY(added.emplace_back(), publish_package(folder, manifest, "Delta", delta));
    }
    const std::string& helper = package.files.at(std::string(platform::helper_name)).content;
    QV_TRY(publish(folder / (name_stem(manifest) + "-setup"), make_setup_program(helper, packed),
                   platform::Access::program));
    feed.insert(feed.end(), added.begin(), added.end());
    QV_TRY(publish_feed(feed_file, feed, manifest.channel, key));
    return added;
}

}  // namespace qv::installer
