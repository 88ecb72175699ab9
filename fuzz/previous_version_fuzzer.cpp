// What the previous version left behind, read as its mpv.conf and as entries of its web storage (a line for
// the key, a line for the value): kept options read back the same, and settings are text. Read as a
// database's log, its intact part is intact by itself.
#include <algorithm>
#include <string>

#include "base/text.h"
#include "base/text_parsing.h"
#include "fuzz/fuzz_target.h"
#include "src/home/mpv_conf.h"
#include "src/system/import_v1/leveldb_log.h"
#include "src/system/import_v1/previous_mpv_conf.h"
#include "src/system/import_v1/web_storage.h"

namespace {

void check_mpv_conf(const std::string& text) {
    const auto options = qv::system::filter_previous_mpv_conf(text, {});
    std::string written;
    std::vector<std::string> names;
    for (const auto& [name, value] : options) {
        written += name + "=" + value + "\n";
        names.push_back(name);
        QV_ASSERT(value.starts_with(qv::home::without_trailing_comment(value)));
    }
    QV_ASSERT(qv::system::filter_previous_mpv_conf(written, {}) == options);
    QV_ASSERT(qv::system::filter_previous_mpv_conf(text, names).empty());
}

void check_web_storage(std::string_view rest) {
    qv::system::WebStorageParser parser;
    while (!rest.empty()) {
        const std::string_view key = qv::take_until(rest, '\n');
        parser.add(key, qv::take_until(rest, '\n'));
    }
    for (const auto& [name, value] : std::move(parser).finish()) {
        QV_ASSERT(name.starts_with("quorvane.") && qv::is_valid_utf8(name) && qv::is_valid_utf8(value));
    }
}

}  // namespace

void qv::fuzz::run(std::string_view input) {
    check_mpv_conf(lossy_utf8(input));
    check_web_storage(input);
    if (const auto size = system::intact_log_size(input))
        QV_ASSERT(system::intact_log_size(input.substr(0, *size)) == size);
}
