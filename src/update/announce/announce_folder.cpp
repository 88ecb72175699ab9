#include "src/update/announce/announce_folder.h"

#include "base/text.h"
#include "platform/files.h"
#include "platform/random.h"
#include "src/update/announce/announce_log.h"
#include "src/update/announce/signed_feed.h"

namespace qv::update {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view feed_name = "feed.json";
constexpr std::string_view signature_name = "feed.json.sig";
constexpr std::string_view state_name = "state.json";
constexpr std::string_view lock_name = "lock";
constexpr std::uint64_t max_state_size = 1 << 20;
constexpr double draw_range = 100;

AnnounceState read_announce_state(const fs::path& folder) {
    const auto text = platform::read_file(folder / state_name, max_state_size);
    return text ? read_json<AnnounceState>(*text).value_or(AnnounceState()) : AnnounceState();
}

}  // namespace

std::optional<AnnounceFolder> AnnounceFolder::lock(fs::path path) {
    if (!platform::create_folders(path)) return std::nullopt;
    auto lock = platform::FileLock::exclusive(path / lock_name);
    if (!lock) {
        log_announce(fmt::format("the state lock could not be taken ({}); nothing is read or kept",
                                 lock.error().message()));
        return std::nullopt;
    }
    platform::remove_unfinished_files(path);
    return AnnounceFolder(std::move(path), *std::move(lock));
}

AnnounceFolder::AnnounceFolder(fs::path path, platform::FileLock lock)
    : path_(std::move(path)), lock_(std::move(lock)), state_(read_announce_state(path_)) {}

std::uint64_t AnnounceFolder::accepted_serial(const std::string& address) const {
    const auto found = state_.serials.find(address);
    return found == state_.serials.end() ? 0 : found->second;
}

std::optional<SignedFeedFiles> AnnounceFolder::read_cached_feed(const std::string& address) const {
    if (state_.cached_from != address) return std::nullopt;
    auto feed = platform::read_file(path_ / feed_name, max_announce_feed_size);
    auto signature = platform::read_file(path_ / signature_name, max_announce_signature_size);
    if (!feed || !signature || !is_valid_utf8(*signature)) return std::nullopt;
    return SignedFeedFiles{*std::move(feed), *std::move(signature)};
}

Result<> AnnounceFolder::store_feed(const std::string& address, std::uint64_t serial,
                                    const SignedFeedFiles& files) {
    state_.serials[address] = serial;
    state_.cached_from.reset();
    QV_TRY(write_state());
    // Not durable: they are verified whenever they are read, and can be fetched again.
    if (platform::replace_file(path_ / feed_name, files.feed, {.durable = false}) &&
        platform::replace_file(path_ / signature_name, trim(files.signature), {.durable = false})) {
        state_.cached_from = address;
        write_state_or_log();
    }
    return {};
}

void AnnounceFolder::remove_cached_feed() {
    for (const std::string_view name : {feed_name, signature_name}) {
        static_cast<void>(platform::remove_file(path_ / name));  // never read without "cached_from"
    }
    state_.cached_from.reset();
    write_state_or_log();
}

double AnnounceFolder::announce_draw() {
    if (state_.draw && *state_.draw >= 0 && *state_.draw < draw_range) return *state_.draw;
    const double draw = platform::random_fraction() * draw_range;
    state_.draw = draw;
    write_state_or_log();
    return draw;
}

Result<> AnnounceFolder::write_state() const {
    return platform::replace_file(path_ / state_name, write_json(to_json(state_)));
}

void AnnounceFolder::write_state_or_log() const {
    if (const auto written = write_state(); !written) {
        log_announce(fmt::format("the state could not be written ({})", written.error().message()));
    }
}

}  // namespace qv::update
