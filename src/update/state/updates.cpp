#include "src/update/state/updates.h"

#include <fmt/core.h>

#include <algorithm>
#include <cstdint>
#include <exception>
#include <thread>

#include "base/numbers.h"
#include "base/url.h"
#include "platform/environment.h"
#include "platform/threads.h"
#include "src/home/switches.h"
#include "src/update/feed/delta_chain.h"
#include "src/update/feed/feed_location.h"
#include "src/update/state/signed_feed_source.h"

namespace qv::update {

namespace {

using platform::AfterUpdate;

constexpr std::uint64_t max_delay_seconds = 1'000'000'000;  // the clock can count that far

bool applying_is_switched_off() { return home::switch_is_off("QVUI_UPDATE_APPLY"); }

std::string describe(const std::optional<platform::Update>& update) {
    if (!update) return "nothing newer";
    return fmt::format(
        "update {} ({} bytes), base {}, deltas {}", update->target.version, update->target.size,
        update->base ? fmt::format("Some(\"{}\")", update->base->version) : "None", update->deltas.size());
}

}  // namespace

std::optional<std::string> Updates::feed_location() const {
    return update_feed_url(settings_.services, settings_.installed_layout_present());
}

Result<std::unique_ptr<platform::Updater>> Updates::open_update_manager() {
    const auto location = feed_location();
    if (!location) return fail("no feed");
    if (!is_web_location(*location)) return platform::Updater::open(*location, settings_.installation());
    QV_TRY(auto keys, trusted_update_keys(settings_.services));
    SignedFeedSource::Settings source{.location = *location,
                                      .keys = std::move(keys),
                                      .hint = update_host_hint_.get(),
                                      .retry_pause = settings_.retry_pause};
    return platform::Updater::open(
        std::make_unique<SignedFeedSource>(settings_.services, state_, std::move(source)),
        settings_.installation());
}

void Updates::run_step(std::string_view name, const std::function<Result<>()>& step) {
    try {
        const auto done = step();
        if (done) return;
        settings_.log(fmt::format("{} failed: {}", name, done.error().message()));
        state_.set_failed(done.error().message());
    } catch (const std::exception& exception) {
        state_.set_failed(fmt::format("the {} stopped unexpectedly", name));
        settings_.log(fmt::format("{} panicked: {}", name, exception.what()));
    }
}

// --- Checking -------------------------------------------------------------------------------------

UpdateSnapshot Updates::check_for_update() {
    const auto location = feed_location();
    if (!location || home::guest_update_block_reason() || !state_.begin_check()) return snapshot();
    run_step("check", [&]() -> Result<> {
        QV_TRY(auto found, find_update(*location));
        settings_.log("check: " + describe(found));
        state_.finish_check(std::move(found));
        return {};
    });
    return snapshot();
}

Result<std::optional<platform::Update>> Updates::find_update(const std::string& location) {
    update_host_hint_.set(is_builtin_update_feed(settings_.services, location)
                              ? ask_source_hint(settings_.services, settings_.log)
                              : std::nullopt);
    QV_TRY(const auto updater, open_update_manager());
    const std::string installed = updater->installed_version();
    settings_.log(fmt::format("check {}: current {}", without_login(location), installed));
    state_.set_portable(updater->is_portable());

    QV_TRY(auto update, updater->check());
    if (!update || update->deltas.empty()) return update;
    if (const auto feed = updater->packages(); feed && deltas_lead_to_target(*update, installed, *feed))
        return update;
    settings_.log(fmt::format("check: {} deltas do not lead from {}; the full package instead",
                              update->deltas.size(), installed));
    return without_deltas(*update);
}

// --- Downloading ----------------------------------------------------------------------------------

void Updates::start_download() {
    auto update = state_.start_download();
    if (!update) return;
    const auto started = platform::start_detached_thread(
        "qv-update", [self = shared_from_this(), update = *std::move(update)] {
            self->download_available_update(update);
        });
    if (!started) state_.set_failed("no thread for the download: " + started.error().message());
}

void Updates::download_available_update(const platform::Update& update) {
    run_step("download", [&]() -> Result<> {
        const auto start = std::chrono::steady_clock::now();
        QV_TRY(const auto updater, open_update_manager());
        QV_TRY(updater->download(update, [this](int percent) { state_.report_percent(percent); }));
        const auto took = std::chrono::steady_clock::now() - start;
        settings_.log(fmt::format("download of {} done in {} ms", update.target.version,
                                  took / std::chrono::milliseconds(1)));
        state_.finish_download();
        return {};
    });
}

// --- Applying -------------------------------------------------------------------------------------

// Nothing follows the phase ready, so the two reads belong together.
std::optional<platform::UpdatePackage> Updates::ready_package() const {
    return snapshot().phase == UpdatePhase::ready ? state_.target() : std::nullopt;
}

Result<> Updates::hand_to_updater(const platform::UpdatePackage& package, AfterUpdate after) {
    QV_TRY(const auto updater, open_update_manager());
    QV_TRY(updater->apply(package, after));
    handed_to_updater_ = true;
    return {};
}

Result<> Updates::apply_update_now() {
    if (auto reason = home::guest_update_block_reason()) return fail(*std::move(reason));
    const auto package = ready_package();
    if (!package) return fail("nothing downloaded to apply");
    QV_TRY(hand_to_updater(*package, AfterUpdate::start_again));
    settings_.log(fmt::format("updater started for {} (silent, restart)", package->version));
    return {};
}

bool Updates::apply_update_for_restart() {
    return !applying_is_switched_off() && apply_update_now().has_value();
}

void Updates::post_close_for_update() const {
    settings_.log("closing the window for the update");
    settings_.close_window();
}

void Updates::apply_update_at_quit() {
    const auto package = ready_package();
    if (!package || handed_to_updater_) return;
    if (applying_is_switched_off()) {
        settings_.log(fmt::format("update {} not applied at quit (QVUI_UPDATE_APPLY=0)", package->version));
    } else if (const auto handed = hand_to_updater(*package, AfterUpdate::stay_closed)) {
        settings_.log(fmt::format("updater started for {} at quit (silent, no restart)", package->version));
    } else {
        settings_.log("apply at quit failed: " + handed.error().message());
    }
}

// --- Without anybody asking -----------------------------------------------------------------------

void Updates::start_delayed_update() {
    const auto seconds =
        parse_number<std::uint64_t>(platform::environment_text("QVUI_UPDATE_DELAY").value_or(""));
    if (!seconds || home::guest_update_block_reason()) return;
    const std::chrono::seconds delay(std::min(*seconds, max_delay_seconds));
    const auto started =
        platform::start_detached_thread("qv-update-delay", [self = shared_from_this(), delay] {
            std::this_thread::sleep_for(delay);
            self->update_unattended();
        });
    if (!started) settings_.log("update not looked for: " + started.error().message());
}

void Updates::update_unattended() {
    if (follows_failed_update_) return settings_.log("update not looked for: the last one has just failed");
    if (check_for_update().phase != UpdatePhase::available) return;
    if (const auto update = state_.start_download()) download_available_update(*update);
    if (!ready_package()) return;
    if (applying_is_switched_off()) {
        settings_.log("apply skipped (QVUI_UPDATE_APPLY=0)");
    } else if (const auto applied = apply_update_now()) {
        post_close_for_update();
    } else {
        settings_.log("apply failed: " + applied.error().message());
    }
}

}  // namespace qv::update
