// What a catalogue search with 20 results adds to its request: the same answer from a server on loopback is
// fetched bare, and searched for up to the finished JSON value, in turns.
//
//     build/release/catalog_benchmark
#include <fmt/core.h>

#include <algorithm>

#include "bench/measure.h"
#include "net/http_server.h"
#include "src/catalog/movie_db/browsing.h"

namespace {

using namespace qv;

constexpr int rounds = 500;
constexpr int side_by_side = 100;

std::string twenty_results() {
    JsonArray rows;
    for (int id = 1; id <= 20; ++id) {
        rows.emplace_back(JsonObject{{"id", id},
                                     {"media_type", "movie"},
                                     {"title", "A film of some name"},
                                     {"original_title", "Фильм с каким-то названием"},
                                     {"overview", std::string(500, 'o')},
                                     {"poster_path", "/qJ2tW6WMUDux911r6m7haRef0WH.jpg"},
                                     {"genre_ids", JsonArray{18, 28, 80}},
                                     {"release_date", "2019-05-01"},
                                     {"vote_average", 7.4}});
    }
    return write_json(JsonObject{{"results", std::move(rows)}});
}

net::Task<> fetch_bare(net::HttpClient client, Url url) {
    auto response = co_await client.send(net::HttpRequest(std::move(url)));
    const auto body = co_await response.value().body.read_all();
    if (!body) std::abort();
}

net::Task<> search(const catalog::MovieDb* movie_db, std::string proxy) {
    const auto items = co_await catalog::catalog_search(movie_db, std::move(proxy), "film", "en");
    if (to_json(items.value()).array().size() != 20) std::abort();
}

double median(std::vector<double> times) {
    std::ranges::sort(times);
    return times[times.size() / 2];
}

}  // namespace

int main() {
    const net::HttpServer server(net::TcpListener::bind(Endpoint{IpAddress::loopback_v4()}).value(),
                                 [body = twenty_results()](auto) -> net::Task<Result<net::HttpAnswer>> {
                                     co_return net::HttpAnswer{.body = body};
                                 });
    const std::string proxy = "http://" + server.local().text();
    const home::Services services;
    const catalog::MovieDb movie_db(services,
                                    catalog::ServiceClient(catalog::catalog_client_settings(services)));
    const auto client = net::HttpClient::create({}).value();

    std::vector<double> bare, searched;
    for (int round = 0; round < rounds; ++round) {
        bare.push_back(bench::wall_ms(
            [&] { net::block_on(fetch_bare(client, Url::parse(proxy + "/3/search/multi").value())); }));
        searched.push_back(bench::wall_ms([&] { net::block_on(search(&movie_db, proxy)); }));
    }
    fmt::print("medians of {}: the request {:.2f} ms, the search {:.2f} ms, added {:.2f} ms\n", rounds,
               median(bare), median(searched), median(searched) - median(bare));

    const double all = bench::wall_ms([&] {
        std::vector<net::JoinHandle<void>> running;
        running.reserve(side_by_side);
        for (int i = 0; i < side_by_side; ++i) running.push_back(net::spawn(search(&movie_db, proxy)));
        for (const auto& each : running) net::block_on(each.ended());
    });
    fmt::print("{} searches side by side: {:.1f} ms\n", side_by_side, all);
}
