#include "base/error.h"

#include <cerrno>
#include <optional>
#include <system_error>

#include <fmt/format.h>

namespace qv {

struct Error::Data {
    std::string text;
    ErrorKind kind = ErrorKind::other;
    int system_code = 0;
    std::optional<Error> cause;
};

namespace {

ErrorKind kind_of_system_code(int code) {
    switch (code) {
        case ENOENT:
        case ENXIO:
        case ESRCH: return ErrorKind::not_found;
        case EEXIST: return ErrorKind::already_exists;
        case EACCES:
        case EPERM:
        case EROFS: return ErrorKind::access_denied;
        case EAGAIN:
        case EBUSY:
        case EADDRINUSE:
        case ETXTBSY: return ErrorKind::busy;
        case ECANCELED: return ErrorKind::cancelled;
        case ETIMEDOUT: return ErrorKind::timed_out;
        case EPIPE:
        case ECONNRESET:
        case ECONNABORTED:
        case ENOTCONN: return ErrorKind::closed;
        case EINVAL:
        case ENAMETOOLONG: return ErrorKind::invalid_input;
        case ENOSPC:
        case EDQUOT: return ErrorKind::no_space;
        case EFBIG: return ErrorKind::too_large;
        case ENOSYS:
        case EOPNOTSUPP: return ErrorKind::unsupported;
        default: return ErrorKind::other;
    }
}

}  // namespace

Error::Error(std::string text, ErrorKind kind)
    : data_(std::make_shared<const Data>(Data{std::move(text), kind, 0, std::nullopt})) {}

Error Error::from_system(int code) {
    Error error{{}};
    error.data_ = std::make_shared<const Data>(
        Data{fmt::format("{} (os error {})", std::generic_category().message(code), code),
             kind_of_system_code(code), code, std::nullopt});
    return error;
}

Error Error::with_context(std::string text) const {
    Error outer{{}};
    outer.data_ = std::make_shared<const Data>(Data{std::move(text), kind(), system_code(), *this});
    return outer;
}

std::string Error::message() const {
    std::string whole = data_->text;
    for (const Error* inner = cause(); inner; inner = inner->cause()) {
        whole += ": ";
        whole += inner->text();
    }
    return whole;
}

const std::string& Error::text() const { return data_->text; }

const Error* Error::cause() const { return data_->cause ? &*data_->cause : nullptr; }

const Error& Error::root() const {
    const Error* root = this;
    while (root->cause()) root = root->cause();
    return *root;
}

ErrorKind Error::kind() const { return data_->kind; }

int Error::system_code() const { return data_->system_code; }

}  // namespace qv
