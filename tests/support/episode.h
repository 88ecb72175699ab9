// The sound of an episode, made up: random chords, into which a tune that several episodes share can be laid.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <numbers>
#include <random>
#include <string>
#include <vector>

#include "tests/support/film.h"

namespace qv::test {

class Episode {
public:
    // Equal seeds make equal music.
    Episode(unsigned seed, double seconds) : samples_(index(seconds)) { play(seed, 0, seconds); }

    Episode& play(unsigned seed, double start, double seconds) {
        std::array<int, 256> wave{};
        for (std::size_t i = 0; i < wave.size(); ++i)
            wave[i] = static_cast<int>(5000 * std::sin(static_cast<double>(i) * std::numbers::pi / 128));
        std::mt19937 random(seed);
        std::array<std::uint32_t, 3> steps{};
        for (std::uint32_t i = 0, chord_end = 0; i < index(seconds); ++i) {
            if (i == chord_end) {
                chord_end += static_cast<std::uint32_t>(rate / 5 + random() % (rate / 2));
                for (auto& step : steps)
                    step = static_cast<std::uint32_t>(
                        220 * std::exp2(32 + static_cast<double>(random() % 36) / 12) / rate);
            }
            int sum = 0;
            for (const std::uint32_t step : steps) sum += wave[step * i >> 24];
            samples_[index(start) + i] = static_cast<std::int16_t>(sum);
        }
        return *this;
    }

    Episode& add_noise(unsigned amplitude) {
        std::minstd_rand random(amplitude);
        for (auto& sample : samples_)
            sample = static_cast<std::int16_t>(sample + static_cast<int>(random() % (2 * amplitude)) -
                                               static_cast<int>(amplitude));
        return *this;
    }

    // `arguments` are ffmpeg's, between the input and the output. Returns the path.
    std::string write(const std::filesystem::path& file, std::vector<std::string> arguments = {}) const {
        const std::string raw = file.native() + ".raw";
        std::ofstream(raw, std::ios::binary)
            .write(reinterpret_cast<const char*>(samples_.data()), std::ssize(samples_) * 2);
        arguments.insert(arguments.begin(), {"-f", "s16le", "-ar", std::to_string(rate), "-i", raw});
        arguments.push_back(file);
        run_ffmpeg(std::move(arguments));
        std::filesystem::remove(raw);
        return file;
    }

private:
    static constexpr unsigned rate = 8000;
    static std::size_t index(double seconds) { return static_cast<std::size_t>(seconds * rate); }

    std::vector<std::int16_t> samples_;
};

}  // namespace qv::test
