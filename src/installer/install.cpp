#include "src/installer/install.h"

#include <fmt/core.h>

#include <chrono>

#include "base/semantic_version.h"
#include "base/text.h"
#include "platform/files.h"
#include "platform/library.h"
#include "platform/log.h"
#include "platform/processes.h"
#include "src/installer/compression.h"
#include "src/installer/package.h"

namespace qv::installer {

namespace fs = std::filesystem;

namespace {

using namespace std::chrono_literals;
using platform::FileLock;
using platform::Installation;
using platform::PackageManifest;
using platform::UpdatePackage;

constexpr std::string_view log_target = platform::updater_log_target;
constexpr auto hook_timeout = 30s;
// For windows that close together with the one that asked for the update.
constexpr auto closing_timeout = 1s;

Result<FileLock> lock_out_windows(const Installation& copy) {
    auto lock = FileLock::exclusive_before(copy.running_lock(), closing_timeout);
    if (!lock && lock.error().kind() == ErrorKind::busy)
        return fail("a window of this copy is still open", ErrorKind::busy);
    return lock;
}

void run_hook(const Installation& copy, const PackageManifest& manifest, std::string_view hook) {
    const auto started = platform::start_program(
        {.program = copy.current() / manifest.program,
         .arguments = {std::string(platform::hook_argument_prefix).append(hook), manifest.version}});
    if (!started) {
        platform::log_warn(log_target, "the hook {} does not start: {}", hook, started.error().message());
    } else if (const auto exit_code = started->process.wait_before(hook_timeout); !exit_code) {
        platform::log_warn(log_target, "the hook {} hangs and is ended", hook);
    } else if (*exit_code != 0) {
        platform::log_warn(log_target, "the hook {} ended with {}", hook, *exit_code);
    }
}

Result<> remove_if_there(const fs::path& path) {
    if (!platform::path_exists(path, platform::Links::keep)) return {};
    return with_context(platform::remove_tree(path), path_text(path));
}

// For what only takes up space.
void clear_away(const fs::path& path) {
    if (const auto removed = remove_if_there(path); !removed) {
        platform::log_warn(log_target, "left behind: {}", removed.error().message());
    }
}

Result<> move_all_but(const PackedFiles& packed, const fs::path& from, const std::string& prefix,
                      const fs::path& to) {
    QV_TRY(const auto entries, platform::list_folder(from / prefix));
    for (const platform::FolderEntry& entry : entries) {
        const std::string name = prefix + entry.name();
        if (packed.contains(name)) continue;
        const auto inside = packed.lower_bound(name + "/");
        if (inside != packed.end() && inside->first.starts_with(name + "/") &&
            entry.is(platform::FileKind::folder)) {
            QV_TRY(move_all_but(packed, from, name + "/", to));
            continue;
        }
        QV_TRY(platform::create_folders((to / name).parent_path()));
        QV_TRY(platform::rename_path(entry.path, to / name));
    }
    return {};
}

// A path that is free for what the viewer has put beside the program.
fs::path new_kept_folder(const Installation& copy) {
    fs::path kept = copy.root() / "kept";
    for (int number = 2; platform::path_exists(kept, platform::Links::keep); ++number)
        kept = copy.root() / fmt::format("kept-{}", number);
    return kept;
}

// Somebody may have put films beside the program, whose folder is about to be deleted. What did not come with
// the package moves to a folder of its own. False when that fails: the whole folder must be kept then.
bool move_viewers_files(const Installation& copy) {
    const fs::path kept = new_kept_folder(copy);
    const auto archive = load_archive(copy.installed_package());
    const auto package = archive ? read_archive(*archive) : fail(archive.error());
    const auto moved = package ? move_all_but(package->files, copy.current(), "", kept)
                               : fail(package.error().with_context("no list of the program's own files"));
    if (moved) return true;
    static_cast<void>(platform::remove_empty_folder(kept));  // unless something has been moved
    platform::log_warn(log_target, "the former version is kept whole: {}", moved.error().message());
    return false;
}

// Before "current" is deleted.
Result<> keep_viewers_files(const Installation& copy) {
    if (!platform::is_folder(copy.current()) || move_viewers_files(copy)) return {};
    return with_context(platform::rename_path(copy.current(), new_kept_folder(copy)),
                        "the viewer's files in " + path_text(copy.current()));
}

// A version that does not start could not update itself either, so it must not replace one that does.
Result<> unpack_if_it_starts(const Package& package, const fs::path& folder) {
    QV_TRY(write_files(package.files, folder));
    return with_context(platform::check_program_loads(folder / package.manifest.program),
                        "version " + package.manifest.version + " would not start");
}

Result<> stage(const Installation& copy, const Package& package) {
    QV_TRY(remove_if_there(copy.staging()));
    auto unpacked = unpack_if_it_starts(package, copy.staging());
    if (!unpacked) clear_away(copy.staging());
    return unpacked;
}

// A helper that is running goes on from its old file.
Result<> take_helper_from(const fs::path& program, const Installation& copy) {
    QV_TRY(const auto helper, platform::read_file(program / platform::helper_name));
    platform::remove_unfinished_files(copy.root());
    return platform::replace_file(copy.helper(), helper, {.access = platform::Access::program});
}

// The file is verified once more: it has lain on the disk since its download.
Result<Package> open_update(const Installation& copy, const UpdatePackage& waiting,
                            const PackageManifest& installed) {
    const auto file = copy.packages() / waiting.file_name;
    QV_TRY(platform::verify_package_file(waiting, file));
    QV_TRY(const auto archive, load_archive(file));
    QV_TRY(auto package, read_archive(archive));
    const PackageManifest& offered = package.manifest;
    if (!equals_ignoring_ascii_case(offered.id, installed.id))
        return fail("it is another package: " + offered.id);
    if (offered.channel != installed.channel) return fail("it is of another channel: " + offered.channel);
    if (offered.version != waiting.version) return fail("it holds another version: " + offered.version);
    QV_TRY(const auto from, SemanticVersion::parse(installed.version));
    QV_TRY(const auto to, SemanticVersion::parse(offered.version));
    if (to <= from) return fail("it is not newer than " + installed.version);
    return package;
}

Result<> switch_to_update(const Installation& copy, const UpdatePackage& waiting) {
    QV_TRY(const auto installed, copy.manifest());
    if (installed.version == waiting.version) return {};  // by a helper that did not get to finish
    QV_TRY(const auto package, open_update(copy, waiting, installed));
    QV_TRY(stage(copy, package));
    run_hook(copy, installed, "before-update");
    fs::path next = copy.staging();
    if (!move_viewers_files(copy)) {
        // The former version gets the name that the next one leaves, and nobody deletes it there.
        next = new_kept_folder(copy);
        QV_TRY(platform::rename_path(copy.staging(), next));
    }
    auto exchanged = platform::exchange_paths(next, copy.current());
    if (!exchanged) clear_away(next);
    return with_context(std::move(exchanged), "the new version cannot take the place of the old one");
}

void discard_downloads(const Installation& copy) {
    clear_away(copy.staging());
    clear_away(copy.packages());
    clear_away(copy.waiting_note());
    clear_away(copy.refusal_note());
}

// Every step may be repeated.
Result<> finish_update(const Installation& copy, const UpdatePackage& waiting) {
    // The old version goes only when no power cut can bring back its name.
    QV_TRY(platform::flush_folder(copy.root()));
    clear_away(copy.staging());
    QV_TRY(const auto manifest, copy.manifest());
    QV_TRY(with_context(take_helper_from(copy.current(), copy), "the new helper"));
    run_hook(copy, manifest, "after-update");
    // Moved already, or else the next update comes as a full package.
    static_cast<void>(platform::rename_path(copy.packages() / waiting.file_name, copy.installed_package()));
    discard_downloads(copy);
    return {};
}

// The helper's lock goes last: without it the rest would seem to be the viewer's (check_folder_is_free), and
// bar the next installation.
Result<> remove_state(const Installation& copy) {
    for (const auto& entry : platform::readable_entries(copy.state())) {
        if (entry.path != copy.helper_lock()) QV_TRY(remove_if_there(entry.path));
    }
    return remove_if_there(copy.state());
}

// Installing over a folder of the viewer's own would delete what bears one of our names. The helper's lock is
// the first file that an installation makes.
Result<> check_folder_is_free(const Installation& copy) {
    if (platform::is_file(copy.helper_lock())) return {};
    static_cast<void>(platform::remove_empty_folder(copy.state()));  // what stays is in the way below
    for (const auto& path : {copy.current(), copy.portable_marker(), copy.helper(), copy.state()}) {
        if (platform::path_exists(path, platform::Links::keep))
            return fail(path_text(path) + " is in the way", ErrorKind::already_exists);
    }
    return {};
}

// What has to be there before the program, since the installation may end in between: the helper, without
// which the program would not know its copy and its data folder; and the list of the program's files, which
// the next installation would take for the viewer's.
Result<> prepare_place(const Installation& copy, ByteView package_file) {
    auto prepared = take_helper_from(copy.staging(), copy);
    if (prepared) prepared = platform::replace_file(copy.installed_package(), package_file);
    if (!prepared) clear_away(copy.staging());
    return prepared;
}

// Somebody watches an installation and can repeat it, so two steps will do where one is impossible.
Result<> put_staging_in_place(const Installation& copy) {
    if (platform::exchange_paths(copy.staging(), copy.current())) return {};
    QV_TRY(remove_if_there(copy.current()));
    return platform::rename_path(copy.staging(), copy.current());
}

}  // namespace

Result<FileLock> lock_out_other_helpers(const Installation& copy) {
    auto lock = FileLock::try_exclusive(copy.helper_lock());
    if (!lock && lock.error().kind() == ErrorKind::busy)
        return fail("another helper is at work on this copy", ErrorKind::busy);
    return lock;
}

Result<> install(const Installation& copy, ByteView package_file, CopyKind kind) {
    QV_TRY(const auto archive, with_context(decompress(package_file), "the package is damaged"));
    QV_TRY(const auto package, read_archive(archive));
    QV_TRY(check_folder_is_free(copy));
    if (kind == CopyKind::portable && platform::path_exists(copy.current()) && !copy.is_portable())
        return fail("the copy there would lose its settings if it became portable: choose another folder");
    QV_TRY(with_context(platform::create_folders(copy.state()), path_text(copy.root())));
    QV_TRY(const auto helper_lock, lock_out_other_helpers(copy));
    QV_TRY(const auto running_lock, lock_out_windows(copy));
    QV_TRY(stage(copy, package));
    QV_TRY(remove_if_there(copy.waiting_note()));
    if (kind == CopyKind::portable) QV_TRY(platform::replace_file(copy.portable_marker(), ""));
    QV_TRY(keep_viewers_files(copy));
    QV_TRY(prepare_place(copy, package_file));
    QV_TRY(put_staging_in_place(copy));
    discard_downloads(copy);
    QV_TRY(platform::replace_file(copy.first_run_marker(), ""));
    run_hook(copy, package.manifest, "after-install");
    return {};
}

Result<> uninstall(const Installation& copy) {
    QV_TRY(const auto helper_lock, lock_out_other_helpers(copy));
    QV_TRY(const auto running_lock, lock_out_windows(copy));
    // Without a manifest, an earlier try has got past the hook.
    if (const auto manifest = copy.manifest()) run_hook(copy, *manifest, "before-uninstall");
    QV_TRY(keep_viewers_files(copy));
    for (const auto& path : {copy.current(), copy.portable_marker(), copy.helper()})
        QV_TRY(remove_if_there(path));
    QV_TRY(remove_state(copy));
    static_cast<void>(platform::remove_empty_folder(copy.root()));  // stays for a portable copy's data
    return {};
}

Result<> apply_waiting_update(const Installation& copy, const FileLock& /*helper_lock*/) {
    QV_TRY(const auto running_lock, lock_out_windows(copy));
    const auto waiting = with_context(copy.waiting_update(), "no update is waiting");
    auto switched = waiting ? switch_to_update(copy, *waiting) : fail(waiting.error());
    if (!switched) {
        if (switched.error().kind() != ErrorKind::no_space) discard_downloads(copy);
        if (switched.error().kind() == ErrorKind::unsupported) {
            // Without the note it is only downloaded once more.
            static_cast<void>(copy.set_refusal({waiting->version, switched.error().message()}));
        }
        return switched;
    }
    if (const auto finished = finish_update(copy, *waiting); !finished) {
        platform::log_warn(log_target, "the next start finishes the update: {}", finished.error().message());
    }
    platform::log_info(log_target, "version {} is installed", waiting->version);
    return {};
}

}  // namespace qv::installer
