#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>

#include "src/media/color/hdr_conversion.h"
#include "src/media/color/jpeg.h"
#include "src/media/color/pq_words.h"
#include "tests/support/results.h"

namespace qv::media {
namespace {

using testing::Each;

RgbImage flat(ImageSize size, std::array<std::uint8_t, 3> color) {
    RgbImage image(size);
    for (std::size_t i = 0; i < image.pixels.size(); ++i) image.pixels[i] = color[i % 3];
    return image;
}

TEST(RgbImages, FitIntoTheirBox) {
    constexpr ImageSize thumb{320, ImageSize::unlimited};
    EXPECT_EQ(fit_into(1920, 1080, thumb), (ImageSize{320, 180}));
    EXPECT_EQ(fit_into(100, 50, thumb), (ImageSize{100, 50}));
    EXPECT_EQ(fit_into(0, 0, thumb), (ImageSize{2, 2}));
    EXPECT_EQ(fit_into(1920, 800, {960, 540}), (ImageSize{960, 400}));
    EXPECT_EQ(fit_into(1080, 1920, {960, 540}), (ImageSize{304, 540}));
    EXPECT_EQ(fit_into(801, 451, {960, ImageSize::unlimited}), (ImageSize{800, 450}));
}

TEST(RgbImages, FineStripesShrinkToGreyWithoutAliasing) {
    RgbImage stripes({90, 9});
    for (std::size_t i = 0; i < stripes.pixels.size(); ++i) stripes.pixels[i] = i / 3 % 2 == 0 ? 200 : 0;
    EXPECT_TRUE(picture_has_detail(stripes));
    for (const ResizeFilter filter : {ResizeFilter::triangle, ResizeFilter::catmull_rom}) {
        const RgbImage small = resize(stripes, {10, 2}, filter);
        for (const int value : small.pixels) EXPECT_NEAR(value, 100, 4);
        EXPECT_FALSE(picture_has_detail(small));
    }
}

TEST(Jpeg, KeepsFullChromaAndSurvivesDamage) {
    RgbImage lines = flat({256, 256}, {255, 0, 0});
    for (std::size_t i = 0; i < lines.pixels.size(); i += 6) std::swap(lines.pixels[i], lines.pixels[i + 2]);
    Bytes jpeg = encode_rgb_jpeg(lines, 100).value();
    const RgbImage decoded = decode_jpeg(jpeg).value();
    for (std::size_t i = 0; i < lines.pixels.size(); ++i) ASSERT_NEAR(decoded.pixels[i], lines.pixels[i], 8);

    EXPECT_FALSE(decode_jpeg(""));
    EXPECT_THAT(test::failure_of(pack_pq_cell_words("no picture", {}, {})),
                testing::StartsWith("the PQ cell: "));
    const auto frame_header = std::ranges::search(jpeg, Bytes{0xff, 0xc0}).begin();
    frame_header[5] = frame_header[7] = 0xf0;  // the high bytes of height and width
    EXPECT_EQ(decode_jpeg(jpeg).error().kind(), ErrorKind::too_large);
}

TEST(HdrConversion, GreysLandWhereTheCurvesSay) {
    struct Case {
        TransferKind transfer;
        double signal;
        int sdr, pq;
    };
    // 203 cd/m² is 0.5807 in PQ, 1000 is 0.7518, 60 is 0.4576.
    for (const Case& grey : {Case{TransferKind::pq, 0, 0, 0},
                             {TransferKind::pq, 0.5807, 193, 148},
                             {TransferKind::hlg, 1, 255, 192},
                             {TransferKind::dolby_vision, 0.4576, 193, 148}}) {
        const bool limited = grey.transfer != TransferKind::dolby_vision;
        const auto luma =
            static_cast<std::uint16_t>(65535 * (limited ? (16 + 219 * grey.signal) / 255 : grey.signal));
        const std::uint16_t neutral = 32768;
        const HdrFrame frame{{1, 1}, {&luma, &neutral, &neutral}, 1, grey.transfer};
        for (const int value : tone_map_to_sdr(frame).pixels) EXPECT_NEAR(value, grey.sdr, 1) << grey.signal;
        for (const int value : to_pq_image(frame).pixels) EXPECT_NEAR(value, grey.pq, 1) << grey.signal;
    }
}

TEST(HdrConversion, AChannelBeyondThePqCurveSpoilsNoOther) {
    const std::uint16_t max = 65535;
    const RgbImage image = tone_map_to_sdr({{1, 1}, {&max, &max, &max}, 1, TransferKind::pq});
    EXPECT_EQ(image.pixels[0], 255);
}

TEST(PqWords, CutTheRectangleAndWidenTheChannels) {
    const Bytes jpeg = encode_rgb_jpeg(flat({320, 10}, {254, 0, 0}), 100).value();
    const auto pack = [&](UnitRect part, ChannelOrder order = {}) {
        return pack_pq_cell_words(jpeg, part, order).value();
    };
    EXPECT_THAT(pack({}).words, Each(0xc00003fbU));
    EXPECT_THAT(pack({}, ChannelOrder::blue_first).words, Each(0xffb00000U));
    EXPECT_EQ(pack({0, 0, 0, 0.5}).size, (ImageSize{320, 10}));
    EXPECT_EQ(pack({0.99, NAN, 1, 0.5}).size, (ImageSize{3, 5}));
    EXPECT_EQ(pack({7, -1, 1e-9, 9}).size, (ImageSize{1, 10}));
}

}  // namespace
}  // namespace qv::media
