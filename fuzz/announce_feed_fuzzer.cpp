// The input is an announcement feed. Without a key it never verifies; what is selected from it stands in it,
// and is selected again from its own text.
#include <algorithm>

#include "fuzz/fuzz_target.h"
#include "src/update/announce/feed_media.h"
#include "src/update/announce/selection.h"

namespace qv::fuzz {

void run(std::string_view input) {
    QV_ASSERT(!update::verify_signed_feed(input, input, {}));
    const auto feed = update::read_announce_feed(input);
    if (!feed) return;

    const Url base = Url::parse("https://maker.test/announce/feed.json").value();
    const Url picture = base.join("a.png").value();
    const bool listed = update::media_listed_in_feed(feed->root, base, picture, "ab");
    QV_ASSERT(!listed || write_json(feed->root).contains("\"ab\""));

    const update::AudienceContext context{"2.0.0-beta.2",
                                          std::chrono::sys_days(std::chrono::year(2025) / 3 / 1), 50};
    for (const Json& entry : update::parse_announcement_entries(*feed, base.text(), context).entries) {
        QV_ASSERT(std::ranges::find(feed->entries(), entry) != feed->entries().end());
        QV_ASSERT(update::announcement_item_matches(parse_json(write_json(entry)).value(), context));
    }
}

}  // namespace qv::fuzz
