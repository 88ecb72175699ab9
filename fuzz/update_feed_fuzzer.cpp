// The input is an answer of an update server: as a feed, a signature, a hint and a Content-Range. Nothing
// passes for signed, and whatever sizes and versions a feed lists, its percentages rise and stay below 100.
#include "fuzz/fuzz_target.h"
#include "src/update/download/download_plan.h"
#include "src/update/download/file_download.h"
#include "src/update/feed/delta_chain.h"
#include "src/update/feed/signed_feed.h"
#include "src/update/feed/source_hint.h"

namespace qv::fuzz {

void run(std::string_view input) {
    static const auto keys =
        parse_ed25519_key_lines("d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a").value();
    QV_ASSERT(!update::verify_release_feed(input, input, {keys, "stable", ""}));
    QV_ASSERT(!update::parse_source_hint(input) || !update::content_range_start(input));

    const auto feed = platform::verify_release_entries(input, "");
    if (!feed || feed->empty()) return;
    platform::Update found{.target = feed->back(), .base = feed->front()};
    for (const platform::UpdatePackage& entry : *feed) {
        if (entry.is_delta()) found.deltas.push_back(entry);
    }
    if (update::deltas_lead_to_target(found, found.base->version, *feed)) {
        found.deltas.push_back(found.target);
        QV_ASSERT(!update::deltas_lead_to_target(found, found.base->version, *feed));
    }

    update::DownloadPlan plan(found);
    int before = 0;
    for (const platform::UpdatePackage& entry : *feed) {
        plan.begin_file(entry);
        const int percent = plan.advance_percent(entry.size / 2);
        QV_ASSERT(before <= percent && percent < 100);
        before = percent;
        plan.finish_file(entry.file_name);
    }
}

}  // namespace qv::fuzz
