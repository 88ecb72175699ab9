// What went wrong, as a value.
//
// An Error is one short lower-case sentence without a final period ("not connected"), a kind that
// callers may test, and the causes below it. Whoever hands an error up may put a context in front:
//
//     read_file(path)                            -> "No such file or directory (os error 2)"
//     .with_context("storage")                   -> "storage: No such file or directory (os error 2)"
//
// The kind survives every context: a caller asks `error.kind() == ErrorKind::not_found` and need not
// know how many layers wrapped it. Copies are cheap: they share their texts.
#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace qv {

enum class ErrorKind {
    other,           // nothing a caller could act on
    not_found,       // the named thing does not exist
    already_exists,  // it exists and was asked not to
    access_denied,   // the system or the user does not allow it
    busy,            // somebody else holds it; trying again later may help
    cancelled,       // whoever asked for it gave it up
    timed_out,       // a deadline passed first
    closed,          // the other end is gone
    unexpected_end,  // the data stopped in the middle
    invalid_input,   // the data or the argument makes no sense
    no_space,        // the disk is full
    too_large,       // over a limit set here
    unsupported,     // this system or this build cannot do it
};

class Error {
public:
    explicit Error(std::string text, ErrorKind kind = ErrorKind::other);

    // The system's own words for an errno value, such as "Permission denied (os error 13)", with the
    // kind that fits.
    static Error from_system(int code);

    // Wraps this error: `text` becomes the outer sentence, this error its cause. Kind and system code
    // stay readable from outside.
    Error with_context(std::string text) const;

    // The whole story, outermost first, joined by ": ". This is what a person reads.
    std::string message() const;

    // Only the outermost sentence.
    const std::string& text() const;

    // The next error inside, or nullptr at the innermost one.
    const Error* cause() const;

    // The innermost one: what went wrong, without the file and the steps that stand around it.
    const Error& root() const;

    // The kind given with the innermost error that has one other than `other`.
    ErrorKind kind() const;

    // The errno value somewhere in the chain, or 0.
    int system_code() const;

private:
    struct Data;
    std::shared_ptr<const Data> data_;
};

}  // namespace qv
