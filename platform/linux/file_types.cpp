#include "platform/file_types.h"

#include <gio/gdesktopappinfo.h>

#include <fmt/core.h>

#include "platform/files.h"
#include "platform/linux/gio.h"
#include "platform/paths.h"

namespace qv::platform {

namespace {

std::filesystem::path entry_of(const std::string& id) {
    return std::filesystem::path(::g_get_user_data_dir()) / "applications" / (id + ".desktop");
}

// The desktop's name for what has this extension, or for links of this kind; "" when it knows none.
std::string type_of(const std::string& opened) {
    if (opened.ends_with(':')) return "x-scheme-handler/" + opened.substr(0, opened.size() - 1);
    const Gio<char> type(::g_content_type_guess(("film." + opened).c_str(), nullptr, 0, nullptr));
    return ::g_content_type_is_unknown(type.get()) != 0 ? "" : type.get();
}

// One line of an entry. Its own escapes come on top of those of the words of a command.
std::string escaped(std::string_view text) {
    std::string result;
    for (const char c : text) {
        if (c == '\\') result += '\\';
        result += c == '\n' ? ' ' : c;
    }
    return result;
}

std::string command_of(const std::filesystem::path& program) {
    std::string word = "\"";
    for (const char c : program.native()) {
        if (std::string_view("\"`$\\").find(c) != std::string_view::npos) word += '\\';
        if (c == '%') word += '%';
        word += c;
    }
    return escaped(word += "\" %U");
}

Result<> done(int succeeded, GError* problem) {
    if (succeeded == 0) return fail(error_from(problem));
    return {};
}

}  // namespace

Result<> offer_program(const OfferedProgram& offered) {
    if (!is_plain_name(offered.id)) return fail("not a plain name", ErrorKind::invalid_input);
    if (offered.program.native().find('\n') != std::string::npos) {
        return fail("the desktop cannot start a program with such a name", ErrorKind::unsupported);
    }
    const auto entry = entry_of(offered.id);
    QV_TRY(create_folders(entry.parent_path()));
    std::string types;
    for (const std::string& opened : offered.opens) {
        if (const std::string type = type_of(opened); !type.empty()) types += type + ";";
    }
    QV_TRY(
        replace_file(entry, fmt::format("[Desktop Entry]\nType=Application\nName={}\nExec={}\nMimeType={}\n",
                                        escaped(offered.name), command_of(offered.program), types)));

    const Gio<GDesktopAppInfo> desktop(::g_desktop_app_info_new_from_filename(entry.c_str()));
    if (!desktop) return fail("the desktop does not take the program");
    GAppInfo* const program = G_APP_INFO(desktop.get());
    GError* problem = nullptr;
    for (const std::string& opened : offered.opens) {
        const std::string type = type_of(opened);
        if (type.empty()) continue;
        QV_TRY(done(::g_app_info_add_supports_type(program, type.c_str(), &problem), problem));
    }
    for (const std::string& opened : offered.opens_first) {
        const std::string type = type_of(opened);
        if (type.empty()) continue;
        QV_TRY(done(::g_app_info_set_as_default_for_type(program, type.c_str(), &problem), problem));
    }
    return {};
}

// The desktop's lists go on naming the program and pass over it, because it has no entry.
Result<> withdraw_program(const std::string& id) {
    if (!is_plain_name(id)) return fail("not a plain name", ErrorKind::invalid_input);
    auto removed = remove_file(entry_of(id));
    if (!removed && removed.error().kind() == ErrorKind::not_found) return {};
    return removed;
}

}  // namespace qv::platform
