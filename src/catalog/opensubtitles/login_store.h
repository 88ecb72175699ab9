// Where a sign-in lasts from one run to the next: the secrets "session" and "password" of the service
// "opensubtitles". Every call blocks, for as long as the viewer takes to unlock the keyring.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "src/catalog/opensubtitles/subtitle_api.h"
#include "src/home/secrets.h"

namespace qv::catalog {

struct StoredLogin {
    SubtitleSession session;
    std::optional<std::string> password;
};

struct LoginStore {
    // Nothing when there is none.
    Result<std::optional<StoredLogin>> load() const;
    // Replaces the earlier one. A failure leaves no half of either, as far as the store allows.
    Result<> save(const StoredLogin& login) const;
    Result<> erase() const;

    // Tests replace these.
    std::function<decltype(home::read_stored_secret)> read_secret = home::read_stored_secret;
    std::function<decltype(home::write_stored_secret)> write_secret = home::write_stored_secret;
    std::function<decltype(home::delete_stored_secret)> delete_secret = home::delete_stored_secret;
};

}  // namespace qv::catalog
