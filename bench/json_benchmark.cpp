// How fast JSON text becomes values, values become text and text becomes records, on made-up torrent
// lists and catalogue pages. Beside it RapidJSON, when the package rapidjson-dev is installed.
//
//     build/release/json_benchmark [MEGABYTES]
#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <random>

#include <fmt/format.h>

#include "base/json_record.h"

#if __has_include(<rapidjson/document.h>)
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wpedantic"
#include <rapidjson/document.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>
#pragma GCC diagnostic pop
#define QV_RAPIDJSON 1
#endif

namespace {

struct File {
    std::string path;
    std::uint64_t size = 0;
    bool wanted = false;

    static constexpr qv::JsonField json[] = {
        qv::json_field<&File::path>("path"),
        qv::json_field<&File::size>("size"),
        qv::json_field<&File::wanted>("wanted"),
    };
};

struct Torrent {
    std::string hash;
    std::string name;
    std::uint64_t down = 0;
    double progress = 0;
    std::int32_t peers = 0;
    std::optional<std::string> error;
    std::vector<File> files;

    static constexpr qv::JsonField json[] = {
        qv::json_field<&Torrent::hash>("infoHash"),   qv::json_field<&Torrent::name>("name"),
        qv::json_field<&Torrent::down>("downloaded"), qv::json_field<&Torrent::progress>("progress"),
        qv::json_field<&Torrent::peers>("peers"),     qv::json_field<&Torrent::error>("error"),
        qv::json_field<&Torrent::files>("files"),
    };
};

struct Film {
    std::int64_t id = 0;
    std::string title;
    std::string overview;
    std::string poster;
    std::string released;
    double rating = 0;
    std::vector<std::int32_t> genres;
    bool adult = false;

    static constexpr qv::JsonField json[] = {
        qv::json_field<&Film::id>("id"),
        qv::json_field<&Film::title>("title"),
        qv::json_field<&Film::overview>("overview"),
        qv::json_field<&Film::poster>("poster_path"),
        qv::json_field<&Film::released>("release_date"),
        qv::json_field<&Film::rating>("vote_average"),
        qv::json_field<&Film::genres>("genre_ids"),
        qv::json_field<&Film::adult>("adult"),
    };
};

struct Page {
    std::vector<Torrent> torrents;
    std::vector<Film> films;

    static constexpr qv::JsonField json[] = {
        qv::json_field<&Page::torrents>("torrents"),
        qv::json_field<&Page::films>("films"),
    };
};

class Maker {
public:
    std::vector<Page> pages(std::size_t megabytes) {
        std::vector<Page> made;
        for (std::size_t size = 0; size < megabytes * 1'000'000;
             size += qv::write_json(qv::to_json(made.back())).size()) {
            Page& page = made.emplace_back();
            for (int count = 0; count < 50; ++count) page.torrents.push_back(torrent());
            for (int count = 0; count < 100; ++count) page.films.push_back(film());
        }
        return made;
    }

private:
    std::size_t up_to(std::size_t most) { return random_() % (most + 1); }

    // Mostly plain words, now and then an accent, a quotation mark or a line end.
    std::string words(std::size_t count) {
        static constexpr std::string_view known[] = {
            "the",    "Last",  "river",     "of",     "a",         "Winter",   "remembers",
            "nobody", "house", "that",      "under",  "Captain",   "returned", "and",
            "dans",   "forêt", "\"Quiet\"", "straße", "morning\n", "without"};
        std::string text;
        for (std::size_t index = 0; index < count; ++index) {
            if (index > 0) text += ' ';
            text += known[up_to(up_to(15) == 0 ? 19 : 13)];
        }
        return text;
    }

    Torrent torrent() {
        Torrent made;
        for (int digit = 0; digit < 40; ++digit) made.hash += "0123456789abcdef"[up_to(15)];
        made.name = words(5) + " 1080p WEB x264";
        made.down = random_() >> 30;
        made.progress = static_cast<double>(up_to(1'000'000)) / 1'000'000;
        made.peers = static_cast<std::int32_t>(up_to(200));
        if (up_to(20) == 0) made.error = "tracker: timed out";
        for (std::size_t count = 0; count <= up_to(12); ++count) {
            made.files.push_back({words(3) + "/" + words(4) + ".mkv", random_() >> 32, up_to(1) == 0});
        }
        return made;
    }

    Film film() {
        Film made;
        made.id = static_cast<std::int64_t>(up_to(1'000'000));
        made.title = words(3);
        made.overview = words(10 + up_to(60));
        made.poster = fmt::format("/{}.jpg", random_());
        made.released = fmt::format("{}-{:02}-{:02}", 1930 + up_to(95), 1 + up_to(11), 1 + up_to(27));
        made.rating = static_cast<double>(up_to(100)) / 10;
        for (std::size_t count = 0; count < up_to(5); ++count) {
            made.genres.push_back(static_cast<std::int32_t>(up_to(10800)));
        }
        return made;
    }

    std::mt19937_64 random_{7};
};

// The best of five rounds, in processor time: anything slower measures the machine's other work.
template <class Work>
void measure(std::string_view name, std::size_t bytes, Work work) {
    double best = 1e9;
    for (int round = 0; round < 5; ++round) {
        const std::clock_t start = std::clock();
        work();
        best = std::min(best, static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC);
    }
    fmt::print("{:<34} {:6.0f} MB/s\n", name, static_cast<double>(bytes) / 1e6 / best);
}

void check(bool good) {
    if (!good) {
        fmt::print(stderr, "a result is wrong\n");
        std::exit(1);
    }
}

}  // namespace

int main(int count, char** arguments) {
    const std::size_t megabytes = count > 1 ? std::strtoul(arguments[1], nullptr, 10) : 100;
    const std::string text = qv::write_json(qv::to_json(Maker().pages(megabytes)));
    fmt::print("{:.0f} MB of torrents and films\n", static_cast<double>(text.size()) / 1e6);

    measure("text to values", text.size(), [&] { check(qv::parse_json(text).has_value()); });
    {
        const qv::Json value = *qv::parse_json(text);
        measure("values to text", text.size(), [&] { check(qv::write_json(value).size() == text.size()); });
        measure("values to records", text.size(),
                [&] { check(qv::from_json<std::vector<Page>>(value).has_value()); });
    }
    measure("text to records", text.size(),
            [&] { check(qv::read_json<std::vector<Page>>(text).has_value()); });

#ifdef QV_RAPIDJSON
    constexpr unsigned exact = rapidjson::kParseFullPrecisionFlag | rapidjson::kParseValidateEncodingFlag;
    measure("text to values, RapidJSON", text.size(), [&] {
        rapidjson::Document document;
        document.Parse<exact>(text.data(), text.size());
        check(!document.HasParseError());
    });
    rapidjson::Document document;
    document.Parse<exact>(text.data(), text.size());
    measure("values to text, RapidJSON", text.size(), [&] {
        rapidjson::StringBuffer buffer;
        rapidjson::Writer<rapidjson::StringBuffer> writer(buffer);
        check(document.Accept(writer));
    });
#endif
}
