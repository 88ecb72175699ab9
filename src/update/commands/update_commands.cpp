#include "src/update/commands/update_commands.h"

#include "base/json_record.h"
#include "base/text.h"
#include "src/home/folders.h"
#include "src/home/installed_version.h"
#include "src/update/state/updates.h"

namespace qv::update {

namespace {

Json state_answer(const UpdateSnapshot& snapshot) {
    JsonObject answer = snapshot.to_json();
    answer.append("blocked", to_json(home::guest_update_block_reason()));
    return answer;
}

Json installed_notes() {
    const auto package = home::installed_package();
    return JsonObject{{"version", package ? Json(package->version) : Json()},
                      {"notes", package && !trim(package->notes).empty() ? Json(package->notes) : Json()},
                      {"restarted", home::restarted_after_update()}};
}

}  // namespace

void add_update_commands(commands::Commands& commands, const std::shared_ptr<Updates>& updates) {
    commands.implement("mpv", "updateState", [updates] { return state_answer(updates->snapshot()); });
    commands.implement("mpv", "updateCheck", [updates] { return state_answer(updates->check_for_update()); });
    commands.implement("mpv", "updateDownload", [updates] {
        updates->start_download();
        return state_answer(updates->snapshot());
    });
    commands.implement("mpv", "updateApply", [updates]() -> Result<> {
        QV_TRY(updates->apply_update_now());
        updates->post_close_for_update();
        return {};
    });
    commands.implement("mpv", "updateInstalledNotes", installed_notes);
}

}  // namespace qv::update
