// The cookies of plugins: each installation of one has a partition of its own. The interface has none.
//
// Lasting cookies lie in "partitions/<id>_<installation>.json" in the data folder, readable by the owner
// alone; session cookies stay in memory. A partition holds 200 cookies; the oldest make way.
//
// Several players may share the folder, and one may remove a plugin and install it again while another still
// runs it. So no installation ever meets the cookies of an earlier one.
//
// Making this costs nothing. Any thread may use it; every call blocks on the disk. An id that could not be a
// plugin's has an empty partition that keeps nothing.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "base/result.h"
#include "base/url.h"
#include "host/cookie.h"

namespace qv::host {

struct CookieOwner {
    std::string id;
    std::uint64_t installation = 0;  // a number that no other installation of the id has
};

class Partitions {
public:
    explicit Partitions(const std::filesystem::path& data_folder) : folder_(data_folder / "partitions") {}

    // All that have not expired: longer paths first, then older cookies.
    Result<std::vector<Cookie>> all_cookies(const CookieOwner& owner);
    // Those of them that a request to the address carries.
    Result<std::vector<Cookie>> cookies_for(const CookieOwner& owner, const Url& url);

    // Takes a response's Set-Cookie headers if the plugin is still there. That is asked while no player
    // clears anything, and must not ask for a partition itself.
    Result<> keep(const CookieOwner& owner, const Url& url, const std::vector<std::string>& set_cookie,
                  const std::function<bool()>& is_installed);

    // Those of all installations. Succeeds when nothing is there.
    Result<> clear(const std::string& id);

    // The ids that have anything, sorted.
    Result<std::vector<std::string>> list();

private:
    std::filesystem::path file_of(const std::string& partition) const {
        return folder_ / (partition + ".json");
    }
    Result<std::vector<Cookie>> read_lasting(const CookieOwner& owner) const;
    Result<> write_lasting(const CookieOwner& owner, const std::vector<Cookie>& cookies) const;
    std::vector<Cookie> joined_with_session(const CookieOwner& owner, std::vector<Cookie> lasting) const;
    Result<std::vector<std::string>> stored_partitions() const;

    const std::filesystem::path folder_;

    std::mutex mutex_;  // makes callers take turns at the files, and guards what follows
    std::map<std::string, std::vector<Cookie>> session_;  // by the partition's name
};

}  // namespace qv::host
