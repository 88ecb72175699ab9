// Covers: the movie database's titles, pictures and details for the viewer's own files and torrents.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/json_record.h"
#include "src/catalog/covers/cover_gate.h"
#include "src/catalog/covers/nfo.h"
#include "src/catalog/movie_db/catalog_item.h"
#include "src/catalog/movie_db/movie_db.h"

namespace qv::catalog {

// In both, `source` is the film that the cover is for. Only the gate reads it; it is never sent.
struct CoverSearch {
    std::string proxy;
    std::string source;
    std::string kind;
    std::string query;
    std::string locale;

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&CoverSearch::proxy>("proxy"),   json_field<&CoverSearch::source>("source"),
        json_field<&CoverSearch::kind>("kind"),     json_field<&CoverSearch::query>("query"),
        json_field<&CoverSearch::locale>("locale"),
    };
};

struct CoverDetailsArgs {
    std::string proxy;
    std::string source;
    std::string kind;
    double id = 0;
    std::optional<double> season;  // of a series, to list its episodes
    std::string locale;

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {
        json_field<&CoverDetailsArgs::proxy>("proxy"),   json_field<&CoverDetailsArgs::source>("source"),
        json_field<&CoverDetailsArgs::kind>("kind"),     json_field<&CoverDetailsArgs::id>("id"),
        json_field<&CoverDetailsArgs::season>("season"), json_field<&CoverDetailsArgs::locale>("locale"),
    };
};

// Any thread; outlives its tasks.
class Covers {
public:
    Covers(const home::Services& services, MovieDb movie_db, std::filesystem::path torrents_folder);

    void allow(bool on) { gate_->allow(on); }

    // At most eight. Fails as the gate does, then with "bad_kind", then as MovieDb::get does.
    net::Task<Result<std::vector<CatalogItem>>> cover_search(CoverSearch search) const;

    // The item's members, then "runtime", "episode_runtime", "season" and "episodes". Fails with "bad id …",
    // then as cover_search does, or with "no_item".
    net::Task<Result<Json>> cover_details(CoverDetailsArgs args) const;

    // Nothing, too, when the gate refuses the video or its disk does not answer.
    net::Task<std::optional<NfoMatch>> cover_nfo(std::string video) const;

private:
    net::Task<Result<>> pass_gate(std::string source) const;

    MovieDb movie_db_;
    std::string movie_db_domain_;
    std::shared_ptr<CoverGate> gate_;  // shared with jobs on the blocking pool
};

}  // namespace qv::catalog
