#include "src/windows/mpv/mpv_values.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <utility>

#include "src/windows/playback/events.h"

namespace qv::windows {
namespace {

TEST(MpvValues, BecomeTheTextThatMpvTakes) {
    const std::pair<Json, const char*> cases[] = {
        {true, "yes"},
        {5, "5"},
        {1.5, "1.5"},
        {2.0, "2.0"},
        {"a b", "a b"},
        {"", ""},
        {JsonArray{1, 2}, "[1,2]"},
        {JsonObject{{"a", false}}, R"({"a":false})"},
    };
    for (const auto& [value, text] : cases) EXPECT_EQ(mpv_value_text(value), text);
    for (const Json& nothing : {Json(), Json(std::nan("")), Json(INFINITY)})
        EXPECT_EQ(mpv_value_text(nothing), std::nullopt);
}

TEST(MpvValues, BecomeJson) {
    const char* text = "caf\xE9";
    const char* none = nullptr;
    const int flag = 2;
    const std::int64_t integer = -5;
    const double number = 0.1;
    const double endless = INFINITY;
    const std::pair<Json, Json> cases[] = {
        {mpv_value_to_json(MPV_FORMAT_STRING, &text), "caf\uFFFD"},
        {mpv_value_to_json(MPV_FORMAT_STRING, &none), nullptr},
        {mpv_value_to_json(MPV_FORMAT_FLAG, &flag), true},
        {mpv_value_to_json(MPV_FORMAT_INT64, &integer), -5},
        {mpv_value_to_json(MPV_FORMAT_DOUBLE, &number), 0.1},
        {mpv_value_to_json(MPV_FORMAT_DOUBLE, &endless), nullptr},
        {mpv_value_to_json(MPV_FORMAT_DOUBLE, nullptr), nullptr},
        {mpv_value_to_json(MPV_FORMAT_OSD_STRING, &text), nullptr},
    };
    for (const auto& [value, wanted] : cases) EXPECT_EQ(write_json(value), write_json(wanted));
}

// Else the interface could not open them again, or ask for their previews.
TEST(MpvValues, NameFilesWhoseNamesAreNotUtf8ByTheirAddresses) {
    const std::pair<const char*, const char*> cases[] = {
        {"/films/caf\u00E9.mkv", "/films/caf\u00E9.mkv"},
        {"/films/caf\xE9.mkv", "file:///films/caf%E9.mkv"},
        {"[group] caf\xE9", "[group] caf\uFFFD"},
        {"[{\"filename\":\"/caf\xE9 \\\"1\\\"\",\"id\":1},{\"filename\":\"/\u00E9\",\"title\":\"\xE9\"}]",
         "[{\"filename\":\"file:///caf%E9%20%221%22\",\"id\":1},{\"filename\":\"/"
         "\u00E9\",\"title\":\"\uFFFD\"}]"},
    };
    for (const auto& [text, wanted] : cases) EXPECT_EQ(text_for_interface(text), wanted);
}

TEST(MpvValues, KnowWhatChangesThePicture) {
    for (const char* name :
         {"hue", "scale", "scale-param1", "tone-mapping", "tone-mapping-param", "hdr-film", "icc-profile",
          "deband", "dscale", "hwdec-codecs", "vd-lavc-o", "sigmoid-slope"}) {
        EXPECT_TRUE(is_render_affecting_property(name)) << name;
    }
    for (const char* name : {"", "hwdec", "hues", "hdr-compute-peak", "hdr-reference-white",
                             "vd-lavc-threads", "volume", "sigmoid", "Hue"}) {
        EXPECT_FALSE(is_render_affecting_property(name)) << name;
    }
}

// Interfaces rely on the order of the keys.
TEST(Events, CarryWhatTheInterfaceNeeds) {
    mpv_event_end_file end{
        .reason = static_cast<mpv_end_file_reason>(1), .error = -13, .playlist_entry_id = 7};
    const char* words[] = {"go", "\xFF"};
    mpv_event_client_message message{.num_args = 2, .args = const_cast<const char**>(words)};
    mpv_event_client_message silence{};
    double position = 1.5;
    mpv_event_property property{.name = "time-pos", .format = MPV_FORMAT_DOUBLE, .data = &position};
    mpv_event_property gone{.name = "time-pos", .format = MPV_FORMAT_NONE};
    mpv_event_hook hook{.name = "on_load", .id = 9};
    const std::pair<mpv_event, const char*> cases[] = {
        {{MPV_EVENT_END_FILE, 0, 0, &end},
         R"({"event":"end-file","reason":"unknown","error":-13,"playlist_entry_id":7,)"
         R"("playlist_insert_id":0,"playlist_insert_num_entries":0})"},
        {{MPV_EVENT_COMMAND_REPLY, -4, 3, nullptr}, R"({"event":"command-reply","error":-4,"id":3})"},
        {{MPV_EVENT_CLIENT_MESSAGE, 0, 0, &message}, R"({"event":"client-message","args":["go","�"]})"},
        {{MPV_EVENT_CLIENT_MESSAGE, 0, 0, &silence}, R"({"event":"client-message","args":[]})"},
        {{MPV_EVENT_PROPERTY_CHANGE, 0, 2, &property},
         R"({"event":"property-change","name":"time-pos","data":1.5,"id":2})"},
        {{MPV_EVENT_PROPERTY_CHANGE, 0, 2, &gone},
         R"({"event":"property-change","name":"time-pos","data":null,"id":2})"},
        {{MPV_EVENT_HOOK, 0, 0, &hook}, R"({"event":"hook","hook_id":9})"},
        {{MPV_EVENT_START_FILE, 0, 0, nullptr}, R"({"event":"start-file"})"},
        {{MPV_EVENT_SHUTDOWN, 0, 0, nullptr}, R"({"event":"shutdown"})"},
    };
    for (const auto& [event, text] : cases) {
        const auto payload = event_payload(event);
        EXPECT_EQ(payload ? write_json(*payload) : "none", text);
    }
    EXPECT_FALSE(event_payload({MPV_EVENT_LOG_MESSAGE, 0, 0, nullptr}));
    EXPECT_FALSE(event_payload({static_cast<mpv_event_id>(26), 0, 0, nullptr}));
}

}  // namespace
}  // namespace qv::windows
