// A cache folder with its services, and a folder for films.
#pragma once

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "src/media/services/media_services.h"
#include "tests/support/film.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"

namespace qv::media {

class MediaFixture : public testing::Test {
protected:
    ~MediaFixture() override { set_private_media({}); }

    // Renders one of ffmpeg's filter graphs. Returns the path.
    std::string render(const std::string& name, const std::string& graph,
                       std::vector<std::string> arguments = {}) const {
        arguments.insert(arguments.begin(), {"-f", "lavfi", "-i", graph});
        arguments.push_back(folder / name);
        std::filesystem::create_directories((folder / name).parent_path());
        test::run_ffmpeg(std::move(arguments));
        return folder / name;
    }

    // Four seconds of a test card, with a keyframe every second.
    std::string film(const std::string& name = "film.mkv", const std::string& size = "64x48") const {
        return render(name, "testsrc2=r=10:d=4:s=" + size,
                      {"-c:v", "mpeg4", "-g", "10", "-sc_threshold", "1000000000"});
    }

    std::string write(const std::string& name, ByteView content) const {
        std::filesystem::create_directories((folder / name).parent_path());
        std::ofstream(folder / name, std::ios::binary) << content.text();
        return folder / name;
    }

    std::vector<std::string> cached(CacheKind kind) const {
        std::vector<std::string> names;
        for (const auto& entry : platform::readable_entries(media.store.folder(kind))) {
            names.push_back(entry.name());
        }
        return names;
    }

    const test::TemporaryFolder folder;
    MediaServices media{folder / "cache"};
};

}  // namespace qv::media
