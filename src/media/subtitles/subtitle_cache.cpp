#include "src/media/subtitles/subtitle_cache.h"

#include <algorithm>

#include "base/json_record.h"
#include "platform/files.h"
#include "platform/open_file.h"
#include "src/media/cache/link_marks.h"
#include "src/media/free_name.h"
#include "src/media/media_source.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;

constexpr std::uint64_t max_folder_bytes = std::uint64_t{64} << 20;
constexpr std::uint64_t max_record_bytes = 1 << 20;
constexpr const char* record_extension = ".sources";

bool is_record(const fs::path& file) { return file.extension() == record_extension; }

fs::path record_of(const fs::path& subtitle) { return fs::path(subtitle) += record_extension; }

// A subtitle that made way, or that the viewer has deleted, leaves its record.
void remove_records_without_subtitle(const fs::path& folder) {
    remove_cache_files(folder, [](const fs::path& file) {
        return is_record(file) && !platform::path_exists(fs::path(file).replace_extension());
    });
}

std::vector<std::string> recorded_names(std::vector<std::string> sources) {
    for (std::string& source : sources) source = without_trackers(without_secrets(source));
    return sources;
}

// Earlier versions kept links with their passwords. Written in place, a record keeps its labels, and others
// can read it at any time.
void renew_record(const fs::path& record) {
    const std::string text = platform::read_file(record, max_record_bytes).value_or("");
    const auto sources = read_json<std::vector<std::string>>(text);
    if (!sources) return;
    std::string renewed = write_json(to_json(recorded_names(*sources)));
    renewed.resize(std::max(renewed.size(), text.size()), ' ');
    if (renewed == text) return;
    const auto file = platform::File::open(record, platform::OpenFor::writing);
    if (file) static_cast<void>(file->write_at(0, renewed));  // the next run tries again
}

// A crash in between leaves a subtitle whose film nobody can tell, which goes with the next that is
// forgotten.
Result<fs::path> write_with_record(const fs::path& folder, std::string_view stem,
                                   const std::vector<std::string>& sources, ByteView content) {
    remove_records_without_subtitle(folder);
    QV_TRY(fs::path subtitle, save_under_free_name(folder, stem, "srt", content));
    const auto recorded = platform::create_file(
        record_of(subtitle), write_json(to_json(recorded_names(sources))), platform::Access::owner_only);
    if (!recorded) {
        remove_cache_file(subtitle);
        return fail(recorded.error());
    }
    return subtitle;
}

}  // namespace

Result<fs::path> SubtitleCache::save(std::string_view stem, const std::vector<std::string>& sources,
                                     ByteView content, const CacheJob& job) {
    QV_TRY(const fs::path folder, make_folder());
    const CacheWrite write{.job = job, .sources = {sources.begin(), sources.end()}};
    Result<fs::path> saved = fail("private");
    store_.unless_refused(write, [&] {
        renew_records();
        saved = write_with_record(folder, stem, sources, content);
        return saved.has_value();
    });
    if (!saved) return saved;
    for (const fs::path& file : {*saved, record_of(*saved)}) label_with_film(file, job.film);
    enforce_cache_folder_limit(*saved, max_folder_bytes);
    return saved;
}

Result<> SubtitleCache::check_room() {
    QV_TRY(const fs::path folder, make_folder());
    return try_saving(folder, "trial", "srt", usual_subtitle_size);
}

Result<fs::path> SubtitleCache::make_folder() {
    auto folder = store_.make_folder(CacheKind::subtitles);
    if (!folder) return fail("no cache directory");
    return *std::move(folder);
}

void SubtitleCache::renew_records() {
    std::call_once(renewed_, [this] {
        for (const platform::FolderEntry& entry :
             platform::readable_entries(store_.folder(CacheKind::subtitles)))
            if (is_record(entry.path)) renew_record(entry.path);
    });
}

void SubtitleCache::remove_where(const CacheStore::Lock& /*lock*/, const SourceFilter& filter) {
    renew_records();
    remove_cache_files(store_.folder(CacheKind::subtitles), [&](const fs::path& file) {
        const fs::path record = is_record(file) ? file : record_of(file);
        const auto sources =
            read_json<std::vector<std::string>>(platform::read_file(record, max_record_bytes).value_or(""));
        return !sources || sources->empty() || std::ranges::any_of(*sources, filter);
    });
}

}  // namespace qv::media
