// One core of libmpv: a player without a window of its own.
//
//     QV_TRY(auto mpv, Mpv::create(lib));
//     QV_TRY(mpv->set("vo", "libmpv"));                 // options, then the start
//     QV_TRY(mpv->start());
//     double position = mpv->number("time-pos");
//
// Any thread may use it. Calls wait for mpv's own thread, some milliseconds at most as long as that is not
// stuck; the render thread must never be the one that waits here.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/result.h"
#include "platform/locked.h"
#include "src/windows/mpv/lib_mpv.h"

namespace qv::windows {

class Mpv {
public:
    static Result<std::unique_ptr<Mpv>> create(std::shared_ptr<const LibMpv> lib);
    // Ends playback and the core. No other thread may use it any more, and its render context must be gone.
    ~Mpv();
    Mpv(const Mpv&) = delete;
    Mpv& operator=(const Mpv&) = delete;

    // A further handle on this core with an event queue of its own, which receives only `events` and the
    // shutdown. It must be destroyed before the core, which it leaves running.
    Result<std::unique_ptr<Mpv>> create_client(const char* name,
                                               std::initializer_list<mpv_event_id> events) const;

    const LibMpv& lib() const { return *lib_; }
    mpv_handle* handle() const { return handle_; }

    // Options that matter only before this must be set by then.
    Result<> start();

    // Sets an option that the player needs for itself, before or after the start; for what the viewer sets,
    // see src/windows/playback/properties.h. Names may differ between versions of mpv: the one that this
    // libmpv understands is used, and an option that it does not have counts as set, with one line in the log
    // for each core.
    Result<> set(const std::string& option, const std::string& value);

    // Sets a property to a text that the viewer or the interface chose, and returns mpv's own answer. Neither
    // text contains a NUL.
    int set_property(const std::string& name, const std::string& value) const;

    // Runs one of mpv's input commands, given word by word, and returns mpv's own answer.
    int command(std::vector<const char*> words) const;
    // The same without waiting for it. The answer comes as an event under `ignored_answer`; the thread
    // "mpv-events" logs a failure.
    void command_later(std::vector<const char*> words) const;
    static constexpr std::uint64_t ignored_answer = ~std::uint64_t{0};

    // What a property is now; `otherwise` when it cannot be had. One that this libmpv does not have is asked
    // for once, with a line in the log.
    std::int64_t integer(const char* property, std::int64_t otherwise = 0) const;
    double number(const char* property, double otherwise = 0) const;
    bool flag(const char* property, bool otherwise = false) const;
    std::optional<std::string> text(const char* property) const;
    // As mpv has it. Paths need not be UTF-8.
    std::optional<std::string> raw_text(const char* property) const;
    // A path with mpv's own abbreviations, such as "~~/", written out.
    std::optional<std::string> expand_path(const std::string& path) const;

private:
    using Destroy = void (*)(mpv_handle*);
    Mpv(std::shared_ptr<const LibMpv> lib, mpv_handle* handle, Destroy destroy)
        : lib_(std::move(lib)), handle_(handle), destroy_(destroy) {}

    bool read(const char* property, mpv_format format, void* value) const;
    bool is_missing(const std::string& what) const;
    void note_missing(const std::string& what) const;

    const std::shared_ptr<const LibMpv> lib_;
    mpv_handle* const handle_;
    const Destroy destroy_;
    // What this libmpv does not have: "option NAME" and "property NAME".
    mutable platform::Locked<std::set<std::string>> missing_;
};

// Fails with "TEXT contains a NUL" for a text that C functions would cut short.
Result<> refuse_nul(const std::string& text);

}  // namespace qv::windows
