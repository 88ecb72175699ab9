// The viewer's secrets, such as the password of a subtitle service: kept by the desktop's secret service and
// nowhere else.
//
// A secret belongs to a service ("opensubtitles", "plugin.ID") and has a key there ("session"). Copies of the
// player that work in a data folder of their own have secrets of their own. A window that was opened by
// another player has none.
//
// Every call may take as long as the viewer needs to unlock the keyring; see platform/credentials.h.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"

namespace qv::home {

// The name under which a service's secrets are kept: "app.quorvane2.opensubtitles".
std::string stored_secret_target(std::string_view service);

// Nothing when there is none.
Result<std::optional<std::string>> read_stored_secret(std::string_view service, std::string_view key);
Result<> write_stored_secret(std::string_view service, std::string_view key, const std::string& secret);
// One that does not exist counts as deleted.
Result<> delete_stored_secret(std::string_view service, std::string_view key);
// The same in whichever window, for a secret of something that all windows share and one has removed.
Result<> delete_shared_secret(std::string_view service, std::string_view key);

}  // namespace qv::home
