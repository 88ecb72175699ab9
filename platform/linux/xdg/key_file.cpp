#include "platform/linux/xdg/key_file.h"

#include "base/text.h"
#include "platform/files.h"
#include "platform/linux/gio.h"

namespace qv::platform::xdg {

namespace {

constexpr std::uint64_t max_file_bytes = 4 << 20;

std::vector<std::string> take_texts(char** texts) {
    std::vector<std::string> result;
    for (char** text = texts; text && *text; ++text) {
        if (**text != '\0') result.emplace_back(*text);
    }
    ::g_strfreev(texts);
    return result;
}

}  // namespace

KeyFile::KeyFile() : file_(::g_key_file_new(), ::g_key_file_unref) {}

Result<KeyFile> KeyFile::read(const std::filesystem::path& path) {
    KeyFile result;
    auto content = read_file(path, max_file_bytes);
    if (!content && content.error().kind() == ErrorKind::not_found) return result;
    QV_TRY(const std::string text, with_context(std::move(content), path_text(path)));
    const auto flags = static_cast<GKeyFileFlags>(G_KEY_FILE_KEEP_COMMENTS | G_KEY_FILE_KEEP_TRANSLATIONS);
    GError* problem = nullptr;
    ::g_key_file_load_from_data(result.file_.get(), text.c_str(), text.size(), flags, &problem);
    if (problem) return fail(error_from(problem).with_context(path_text(path)));
    return result;
}

std::vector<std::string> KeyFile::keys(const char* group) const {
    return take_texts(::g_key_file_get_keys(file_.get(), group, nullptr, nullptr));
}

std::string KeyFile::text(const char* group, const std::string& key) const {
    const Gio<char> text(::g_key_file_get_string(file_.get(), group, key.c_str(), nullptr));
    return text ? text.get() : "";
}

std::vector<std::string> KeyFile::list(const char* group, const std::string& key) const {
    return take_texts(::g_key_file_get_string_list(file_.get(), group, key.c_str(), nullptr, nullptr));
}

void KeyFile::set_text(const char* group, const std::string& key, const std::string& text) {
    if (this->text(group, key) == text) return;
    changed_ = true;
    ::g_key_file_set_string(file_.get(), group, key.c_str(), text.c_str());
}

void KeyFile::set_list(const char* group, const std::string& key, const std::vector<std::string>& items) {
    if (list(group, key) == items) return;
    changed_ = true;
    if (items.empty()) {
        ::g_key_file_remove_key(file_.get(), group, key.c_str(), nullptr);
        return;
    }
    std::vector<const char*> texts;
    texts.reserve(items.size());
    for (const std::string& item : items) texts.push_back(item.c_str());
    ::g_key_file_set_string_list(file_.get(), group, key.c_str(), texts.data(), texts.size());
}

Result<> KeyFile::save(const std::filesystem::path& path) const {
    if (!changed_) return {};
    const Gio<char> content(::g_key_file_to_data(file_.get(), nullptr, nullptr));
    QV_TRY(with_context(create_folders(path.parent_path()), path_text(path)));
    return with_context(replace_file(canonical_path(path).value_or(path), std::string_view(content.get())),
                        path_text(path));
}

}  // namespace qv::platform::xdg
