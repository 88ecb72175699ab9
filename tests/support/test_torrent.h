// Torrents that are built in memory, with content that is the same in every run.
//
//     const TestTorrent torrent({.name = "show", .files = {{"a.mkv", 100'000}, {"extras/b.srt", 300}}});
//     torrent.write_files(seeder_folder / "show");
//     add(torrent.torrent_bytes);
//     EXPECT_EQ(read(1), torrent.file_content(1));
#pragma once

#include <cstdint>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>
#include <ranges>
#include <string>
#include <vector>

#include "engine/bencode/writer.h"
#include "engine/torrent/formats/magnet.h"
#include "engine/torrent/formats/metainfo.h"

namespace qv::test {

struct TestTorrentFile {
    std::string path;  // components joined by "/"
    std::uint64_t length = 0;
    bool padding = false;
};

struct TestTorrentSpec {
    std::string name = "content.bin";
    std::uint64_t length = 100'000;  // of the only file, unless there are `files`
    std::vector<TestTorrentFile> files;
    std::uint32_t piece_length = 32768;
    std::vector<std::string> trackers;
    bool is_private = false;
    std::uint64_t seed = 1;  // another seed, other content
    std::string content;     // of all files end to end, in place of random bytes
};

class TestTorrent {
public:
    explicit TestTorrent(const TestTorrentSpec& spec = TestTorrentSpec())
        : content(make_content(spec)),
          torrent_bytes(engine::encode_metainfo(make_info(spec, content), spec.trackers)),
          metainfo(engine::parse_metainfo(torrent_bytes).value()),
          info(metainfo.info) {}

    Bytes file_content(std::size_t index) const {
        const ByteView bytes = file_view(info->files.at(index));
        return {bytes.begin(), bytes.end()};
    }
    ByteView block(const engine::ChunkInfo& chunk) const {
        return ByteView(content).subspan(info->lengths.chunk_offset(chunk), chunk.size);
    }
    std::string magnet_link() const { return "magnet:?xt=urn:btih:" + info->info_hash.hex(); }
    std::string magnet_link_with_trackers() const {
        return engine::Magnet{.info_hash = info->info_hash, .trackers = metainfo.trackers}.text();
    }

    // Writes each file but padding to folder / relative_path.
    void write_files(const std::filesystem::path& folder) const {
        for (const engine::TorrentFile& file : info->files) {
            if (file.attributes.padding) continue;
            const auto path = folder / file.relative_path;
            std::filesystem::create_directories(path.parent_path());
            std::ofstream(path, std::ios::binary) << file_view(file).text();
        }
    }

    Bytes content;        // all files, end to end
    Bytes torrent_bytes;  // the .torrent file
    engine::Metainfo metainfo;
    std::shared_ptr<const engine::InfoDictionary> info;

private:
    ByteView file_view(const engine::TorrentFile& file) const {
        return ByteView(content).subspan(file.offset, file.length);
    }

    static Bytes make_content(const TestTorrentSpec& spec) {
        if (!spec.content.empty()) return {spec.content.begin(), spec.content.end()};
        std::mt19937_64 random(spec.seed);
        Bytes bytes;
        const auto append = [&](std::uint64_t length, bool zeros) {
            std::size_t at = bytes.size();
            bytes.resize(at + length);
            for (; !zeros && at < bytes.size(); at += sizeof(std::uint64_t)) {
                const std::uint64_t word = random();
                std::memcpy(&bytes[at], &word, std::min(sizeof word, bytes.size() - at));
            }
        };
        if (spec.files.empty()) append(spec.length, false);
        for (const TestTorrentFile& file : spec.files) append(file.length, file.padding);
        return bytes;
    }

    static Bytes make_info(const TestTorrentSpec& spec, ByteView bytes) {
        std::string hashes;
        for (std::size_t at = 0; at < bytes.size(); at += spec.piece_length) {
            const Sha1Sum hash =
                sha1(bytes.subspan(at, std::min<std::size_t>(spec.piece_length, bytes.size() - at)));
            hashes += ByteView(hash).text();
        }
        bencode::DictionaryWriter dictionary;
        dictionary.set("name", spec.name).set("piece length", spec.piece_length).set("pieces", hashes);
        if (spec.is_private) dictionary.set("private", 1);
        if (spec.files.empty()) return dictionary.set("length", spec.length).encode();

        bencode::ListWriter files;
        for (const TestTorrentFile& file : spec.files) {
            bencode::ListWriter path;
            for (const auto part : std::views::split(file.path, '/'))
                path.add(std::string(part.begin(), part.end()));
            bencode::DictionaryWriter entry;
            entry.set("length", file.length).set("path", path);
            if (file.padding) entry.set("attr", "p");
            files.add(entry);
        }
        return dictionary.set("files", files).encode();
    }
};

}  // namespace qv::test
