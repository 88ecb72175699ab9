#include "engine/dht/state_file.h"

#include "base/text.h"
#include "base/time_text.h"
#include "engine/dht/dht_log.h"
#include "net/runtime.h"
#include "platform/folders.h"
#include "platform/open_file.h"
#include "platform/program.h"

namespace qv::dht {

namespace {

namespace fs = std::filesystem;

// Full tables and a full peer store take less than one.
constexpr std::uint64_t max_file_size = std::uint64_t{16} << 20;

std::string in_quotes(const fs::path& path) { return qv::quoted(std::string_view(path.native())); }

std::nullopt_t ignore_damaged(const fs::path& file, const Error& damage) {
    platform::log_warn(log_target, "DHT: cannot deserialize routing table: {} filename={}", damage.message(),
                       in_quotes(file));
    return std::nullopt;
}

Result<> write_state_file(const fs::path& file, std::string_view text) {
    const fs::path temporary = file.parent_path() / fmt::format("dht.json.tmp.{}", platform::process_id());
    QV_TRY(const auto opened, with_context(platform::File::open(temporary, platform::OpenFor::emptying),
                                           "error opening " + in_quotes(temporary)));
    auto written = opened.write_at(0, text);
    if (written) written = opened.flush();
    QV_TRY(with_context(written, "error serializing DHT routing table to " + in_quotes(temporary)));
    platform::log_trace(log_target, "dumped DHT to {}", in_quotes(temporary));
    return with_context(platform::rename_path(temporary, file),
                        fmt::format("error renaming {} to {}", in_quotes(temporary), in_quotes(file)));
}

net::Task<Result<>> dump(std::shared_ptr<DhtNode> node, fs::path file) {
    auto writing = net::spawn_blocking([node, file, now = net::now()] {
        return write_state_file(file,
                                write_dht_json({node->settings().listen_address, node->snapshot()}, now));
    });
    QV_CO_TRY(auto written, co_await writing);
    co_return written;
}

}  // namespace

Result<fs::path> default_dht_state_path() {
    const auto folder = platform::local_folder();
    if (!folder) return fail("cannot determine project directory for com.tavex.dht", ErrorKind::not_found);
    return *folder / "tavex" / "dht" / "cache" / "dht.json";
}

Result<std::optional<StoredDht>> read_state_file(const fs::path& file, TimePoint now) {
    if (const fs::path folder = file.parent_path(); !folder.empty())
        QV_TRY(with_context(platform::create_folders(folder), "error creating dir " + in_quotes(folder)));

    const auto text = platform::read_file(file, max_file_size);
    if (!text && text.error().kind() == ErrorKind::not_found) return std::nullopt;
    if (!text && text.error().kind() == ErrorKind::too_large) return ignore_damaged(file, text.error());
    if (!text) return fail(text.error().with_context("error reading " + in_quotes(file)));

    auto stored = read_dht_json(*text, now);
    if (!stored) return ignore_damaged(file, stored.error());
    platform::log_info(log_target, "loaded DHT routing table from filename={}", in_quotes(file));
    return *std::move(stored);
}

net::Task<> dump_dht_state_task(std::shared_ptr<DhtNode> node, fs::path file, net::Clock::duration interval) {
    for (;;) {
        platform::log_trace(log_target, "sleeping for {}", duration_text(interval));
        co_await net::sleep_for(interval);
        const auto dumped = co_await dump(node, file);
        if (dumped) {
            platform::log_trace(log_target, "dumped DHT filename={}", in_quotes(file));
        } else {
            platform::log_error(log_target, "error dumping DHT: {} filename={}", dumped.error().message(),
                                in_quotes(file));
        }
    }
}

}  // namespace qv::dht
