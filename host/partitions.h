// The cookies of plugins: each has a partition of its own, named by its id. The interface has none.
//
// Lasting cookies lie in "partitions/<id>.json" in the data folder, readable by the owner alone; session
// cookies stay in memory. A partition holds 200 cookies; the oldest make way.
//
// Making this costs nothing. Any thread may use it; every call but `generation` blocks on the disk. An id
// that could not be a plugin's has an empty partition that keeps nothing.
#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "base/result.h"
#include "base/url.h"
#include "host/cookie.h"

namespace qv::host {

class Partitions {
public:
    explicit Partitions(const std::filesystem::path& data_folder) : folder_(data_folder / "partitions") {}

    // All that have not expired: longer paths first, then older cookies.
    Result<std::vector<Cookie>> all_cookies(const std::string& id);
    // Those of them that a request to the address carries.
    Result<std::vector<Cookie>> cookies_for(const std::string& id, const Url& url);

    // To be read before a request is judged and sent, and handed to `keep` with its response.
    std::uint64_t generation() const { return generation_; }

    // Takes a response's Set-Cookie headers, unless the partition was cleared since `began`.
    Result<> keep(const std::string& id, const Url& url, const std::vector<std::string>& set_cookie,
                  std::uint64_t began);

    // Succeeds when nothing is there.
    Result<> clear(const std::string& id);

    // The ids that have anything, sorted.
    Result<std::vector<std::string>> list();

private:
    std::filesystem::path file_of(const std::string& id) const { return folder_ / (id + ".json"); }
    Result<std::vector<Cookie>> read_lasting(const std::string& id) const;
    Result<> write_lasting(const std::string& id, const std::vector<Cookie>& cookies) const;
    std::vector<Cookie> joined_with_session(const std::string& id, std::vector<Cookie> lasting) const;

    const std::filesystem::path folder_;
    std::atomic<std::uint64_t> generation_ = 0;

    std::mutex mutex_;  // makes callers take turns at the files, and guards what follows
    std::map<std::string, std::vector<Cookie>> session_;
    std::map<std::string, std::uint64_t> cleared_;  // the generation that the last clearing began
};

}  // namespace qv::host
