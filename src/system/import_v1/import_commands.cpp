#include "src/system/import_v1/import_commands.h"

#include <memory>
#include <mutex>
#include <utility>

#include "base/text.h"
#include "src/home/folders.h"
#include "src/system/import_v1/previous_files.h"
#include "src/system/import_v1/previous_version.h"
#include "src/system/import_v1/staging.h"

namespace qv::system {
namespace {

struct ImportState {
    std::mutex one_import_at_a_time;  // two would lose each other's changes to mpv.conf
};

Json previous_version_summary(const PreviousVersion& copy) {
    return JsonObject{{"id", copy.id},
                      {"kind", copy.kind},
                      {"folder", path_text(copy.folder)},
                      {"running", leveldb_in_use(copy.storage_dirs)}};
}

Result<> check_not_running(const PreviousVersion& copy) {
    if (leveldb_in_use(copy.storage_dirs)) return fail("running", ErrorKind::busy);
    return {};
}

Json import_find_body() {
    JsonArray summaries;
    for (const PreviousVersion& copy : find_previous_version())
        summaries.push_back(previous_version_summary(copy));
    return summaries;
}

Json import_at_body(const std::string& folder) {
    if (home::guest_dir_env_is_set()) return {};
    const auto copy = portable_previous_version(folder);
    return copy ? previous_version_summary(*copy) : Json();
}

Result<Json> import_read_body(const std::string& id) {
    QV_TRY(const PreviousVersion copy, resolve_previous_version(id));
    QV_TRY(check_not_running(copy));
    const auto entries = read_previous_web_storage(home::resolve_data_dir(), copy);
    QV_TRY(check_not_running(copy));  // it may have started while its files were copied
    if (!entries) return fail(entries.error());
    return JsonObject{{"entries", to_json(*entries)}, {"files", to_json(preview_previous_files(copy))}};
}

Result<ImportOutcome> import_files_body(ImportState& state, const std::string& id, ImportChoice choice) {
    QV_TRY(const PreviousVersion copy, resolve_previous_version(id));
    QV_TRY(check_not_running(copy));
    const std::scoped_lock turn(state.one_import_at_a_time);
    return import_previous_files(copy, choice);
}

}  // namespace

void add_import_commands(commands::Commands& commands) {
    const auto state = std::make_shared<ImportState>();
    commands.implement("importv1", "importFind", import_find_body);
    commands.implement("importv1", "importAt", import_at_body);
    commands.implement("importv1", "importRead", import_read_body);
    commands.implement("importv1", "importFiles",
                       [state](const std::string& id, bool fonts, bool options, bool api_key) {
                           return import_files_body(*state, id, {fonts, options, api_key});
                       });
}

}  // namespace qv::system
