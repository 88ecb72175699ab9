#include "src/system/file_types/file_type_list.h"

#include "platform/log.h"

namespace qv::system {

namespace {

struct TypeDeclaration {
    std::string description;
    std::vector<std::string> extensions;
    std::vector<std::string> mime_types;

    static constexpr JsonField json[] = {
        json_field<&TypeDeclaration::description>("description"),
        json_field<&TypeDeclaration::extensions>("extensions"),
        json_field<&TypeDeclaration::mime_types>("mimeTypes"),
    };
};

struct Document {
    std::vector<Group> groups;
    std::vector<TypeDeclaration> imported;
    std::vector<TypeDeclaration> exported;

    static constexpr JsonField json[] = {
        json_field<&Document::groups>("groups"),
        json_field<&Document::imported>("imported", json_may_miss),
        json_field<&Document::exported>("exported", json_may_miss),
    };
};

void add_new_types(FileTypeList& list, const std::vector<TypeDeclaration>& declarations) {
    for (const TypeDeclaration& type : declarations) {
        if (type.mime_types.empty()) continue;
        for (const std::string& extension : type.extensions) {
            list.new_types.push_back({extension, type.mime_types.front(), type.description});
        }
    }
}

FileTypeList read_builtin_list() {
    auto list = parse_file_types_json(file_types_json());
    if (list) return *std::move(list);
    platform::log_line("[file types] file-types.json: {}", list.error().message());
    return {};
}

}  // namespace

Result<FileTypeList> parse_file_types_json(std::string_view text) {
    QV_TRY(Document document, read_json<Document>(text));
    FileTypeList list{.groups = std::move(document.groups)};
    add_new_types(list, document.imported);
    add_new_types(list, document.exported);
    return list;
}

const FileTypeList& builtin_file_types() {
    static const auto& list = *new FileTypeList(read_builtin_list());
    return list;
}

}  // namespace qv::system
