// A plugin for mpv. Like most, it is not linked to libmpv, but expects its functions in the program.
#include <mpv/client.h>

extern "C" int mpv_open_cplugin(mpv_handle* mpv) {
    mpv_set_property_string(mpv, "sub-delay", "2");
    while (mpv_wait_event(mpv, -1)->event_id != MPV_EVENT_SHUTDOWN) {
    }
    return 0;
}
