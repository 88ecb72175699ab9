#include "src/windows/preview/preview_opening.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <string>
#include <string_view>

#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"

namespace qv::windows {
namespace {

std::shared_ptr<const LibMpv> real_lib() { return load_libmpv(libmpv_path()).value(); }

std::atomic<int> decoder_reads = 0;

// The first read of `hwdec-current` finds a hardware decoder: any text but "no" counts as one.
int get_property_with_a_decoder_once(mpv_handle* core, const char* name, mpv_format format, void* value) {
    const bool pretend = name == std::string_view("hwdec-current") && decoder_reads++ == 0;
    return real_lib()->mpv_get_property(core, pretend ? "video-format" : name, format, value);
}

bool restarts(const Mpv& core) {
    return test::eventually(
        [&] { return core.lib().mpv_wait_event(core.handle(), 0)->event_id == MPV_EVENT_PLAYBACK_RESTART; });
}

TEST(PreviewOpening, PlaybackGetsItsHardwareDecoderBack) {
    const test::TemporaryFolder folder;
    const std::string film = folder / "film.mkv";
    test::make_film(film, "1");
    const std::string hwdec = "vaapi-copy";
    const auto losing = std::make_shared<LibMpv>(*real_lib());
    losing->mpv_get_property = get_property_with_a_decoder_once;
    decoder_reads = 0;
    const auto playback = Mpv::create(losing).value();
    for (const auto& [name, value] :
         MpvOptions{{"vo", "null"}, {"aid", "no"}, {"pause", "yes"}, {"hwdec", hwdec}})
        ASSERT_OK(playback->set(name, value));
    ASSERT_OK(playback->start());
    const char* command[] = {"loadfile", film.c_str(), nullptr};
    ASSERT_EQ(losing->mpv_command(playback->handle(), command), 0);
    ASSERT_TRUE(restarts(*playback));

    const auto closer = std::make_shared<CoreCloser>(std::make_shared<PreviewLayer>());
    {
        const CoreCloser::Slot slot = closer->reserve();
        const auto opened = open_preview_with_hwdec(
            *playback, *closer,
            {.lib = real_lib(), .source = film, .options = {.hwdec = hwdec}, .playback_hwdec = hwdec});
        ASSERT_OK(opened.core);
        EXPECT_TRUE(opened.playback_lost_decoder);
        EXPECT_EQ((*opened.core)->mpv().text("hwdec"), "no");
    }
    EXPECT_TRUE(restarts(*playback));  // as it does with each new decoder
    EXPECT_EQ(playback->text("hwdec"), hwdec);
    EXPECT_TRUE(closer->wait_until_at_most(0, std::chrono::seconds(30)));
}

}  // namespace
}  // namespace qv::windows
