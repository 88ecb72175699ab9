#include "src/windows/playback/film_places.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <future>
#include <memory>
#include <string>

#include "platform/files.h"
#include "src/windows/mpv/mpv.h"
#include "src/windows/playback/place_files.h"
#include "src/windows/playback/place_folder.h"
#include "src/windows/playback/places_disk.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"

namespace qv::windows {
namespace {

TEST(FilmPlaces, GetTheirTimeThoughTheirDiskAnswersOnlyWhenMpvHasGone) {
    const test::TemporaryFolder folder;
    const auto mpv = Mpv::create(load_libmpv(libmpv_path()).value()).value();
    ASSERT_OK(mpv->set("watch-later-directory", folder.path().native()));
    ASSERT_OK(mpv->start());
    const auto place_folder = std::make_shared<PlaceFolder>();
    place_folder->note_choice(*mpv, "film.mkv");
    const std::string film = folder.path() / "film.mkv";
    const auto places = FilmPlaces::open(place_folder, {film}, PlaceNames::with_folders, PlaceOwner::viewer);
    places->begin_loading(false, false);
    places->note_open();
    const auto place = folder.path() / place_file_names(film, PlaceNames::with_folders).front();
    ASSERT_OK(platform::create_file(place, "volume=50\n"));  // as mpv does when it has forgotten the time

    std::promise<void> answer;
    ask_places_disk_in_turn([answered = answer.get_future().share()] { answered.wait(); }, {});
    places->close(42);
    places->close();
    answer.set_value();
    finish_places_work(std::chrono::seconds(10));
    EXPECT_THAT(platform::read_file(place).value(), testing::HasSubstr("start=42"));
}

}  // namespace
}  // namespace qv::windows
