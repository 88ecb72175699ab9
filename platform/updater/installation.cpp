#include "platform/updater/installation.h"

#include "base/json_record.h"
#include "base/semantic_version.h"
#include "base/text.h"
#include "platform/files.h"
#include "platform/library.h"
#include "platform/program.h"

namespace qv::platform {

namespace {

struct Manifest : PackageManifest {
    static constexpr JsonField json[] = {
        json_field<&Manifest::id>("id"),
        json_field<&Manifest::version>("version"),
        json_field<&Manifest::channel>("channel"),
        json_field<&Manifest::program>("program"),
        json_field<&Manifest::notes>("notes", json_may_miss),
    };
};

struct Refusal : RefusedVersion {
    static constexpr JsonField json[] = {json_field<&Refusal::version>("version"),
                                         json_field<&Refusal::reason>("reason")};
};

}  // namespace

Result<PackageManifest> parse_package_manifest(std::string_view text) {
    QV_TRY(PackageManifest manifest, read_json<Manifest>(text));
    QV_TRY(with_context(SemanticVersion::parse(manifest.version), "not a version: " + manifest.version));
    for (const auto& name : {manifest.id, manifest.channel, manifest.program}) {
        if (!is_plain_file_name(name)) return fail("not a plain name: " + name, ErrorKind::invalid_input);
    }
    return manifest;
}

std::string write_package_manifest(const PackageManifest& manifest) {
    return write_json_pretty(to_json(Manifest{manifest}));
}

Result<Installation> Installation::own() {
    QV_TRY(const auto program, program_path());
    const auto folder = program.parent_path();
    if (Installation beside(folder); program == beside.helper() && is_folder(beside.state())) return beside;
    if (equals_ignoring_ascii_case(folder.filename().native(), "current")) {
        if (Installation above(folder.parent_path()); path_exists(above.helper())) return above;
    }
    return fail("no updater above the program's folder", ErrorKind::not_found);
}

bool Installation::is_portable() const { return path_exists(portable_marker()); }

Result<PackageManifest> Installation::manifest() const {
    QV_TRY(const auto text,
           with_context(read_file(current() / manifest_name, max_feed_bytes), "the installed manifest"));
    return with_context(parse_package_manifest(text), "the installed manifest");
}

// The note is a feed of one entry.
Result<UpdatePackage> Installation::waiting_update() const {
    QV_TRY(const auto text, read_file(waiting_note(), max_feed_bytes));
    QV_TRY(const auto entries, verify_release_entries(text, ""));
    if (entries.size() != 1)
        return fail("the note of the waiting update is damaged", ErrorKind::invalid_input);
    return entries.front();
}

Result<> Installation::set_waiting_update(const UpdatePackage& package) const {
    return replace_file(waiting_note(), write_release_feed({&package, 1}));
}

std::optional<std::string> Installation::refusal_of(std::string_view version) const {
    const auto file = file_info(refusal_note());
    if (!file || file->modified < libraries_changed_at()) return std::nullopt;
    auto refusal = read_json<Refusal>(read_file(refusal_note(), max_feed_bytes).value_or(""));
    if (!refusal || refusal->version != version) return std::nullopt;
    return std::move(refusal->reason);
}

Result<> Installation::set_refusal(const RefusedVersion& refused) const {
    return replace_file(refusal_note(), write_json(to_json(Refusal{refused})));
}

}  // namespace qv::platform
