// Secrets, kept by the desktop's secret service (freedesktop.org Secret Service API) for this user: encrypted
// on the disk, and open to the user's own programs alone while the user is logged in.
//
// There is no other store. Without a secret service nothing is kept, and every function fails with
// ErrorKind::unsupported; with one that does not answer within 5 s, with ErrorKind::timed_out.
//
// Every call blocks its thread, and while the keyring is locked for as long as the user takes to unlock it.
// Who declines gets ErrorKind::access_denied. Call from threads that may wait, never from the window's or the
// script's. Any thread will do.
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

namespace qv::platform {

// `target` names one secret among all of this program's: "app.quorvane2.opensubtitles/session".

// ErrorKind::not_found when there is none of that name.
Result<std::string> read_credential(const std::string& target);

// Replaces an earlier one. The secret is text in UTF-8 without NUL.
Result<> write_credential(const std::string& target, const std::string& secret);

// ErrorKind::not_found when there was none.
Result<> delete_credential(const std::string& target);

// For work that must not ask the user. False when there is no keyring, or it does not answer.
bool is_keyring_locked();

}  // namespace qv::platform
