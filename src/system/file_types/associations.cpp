#include "src/system/file_types/associations.h"

#include "platform/file_types.h"

namespace qv::system {

namespace {

namespace fs = std::filesystem;

constexpr const char* desktop_id = "app.quorvane2";

platform::OfferedProgram offer_of(const fs::path& program, const FileTypeList& list) {
    platform::OfferedProgram offer{.id = desktop_id,
                                   .name = std::string(application_name),
                                   .program = program,
                                   .opens = {"magnet:"},
                                   .new_types = list.new_types};
    for (const Group& group : list.groups) {
        for (const std::string& extension : group.extensions) {
            offer.opens.push_back(extension);
            if (group.takes_default()) offer.opens_first.push_back(extension);
        }
    }
    return offer;
}

}  // namespace

Result<> register_file_associations(const fs::path& program) {
    const FileTypeList& list = builtin_file_types();
    QV_TRY(auto edit, platform::RegistryEdit::begin());
    QV_TRY(platform::offer_program(offer_of(program, list)));
    write_associations(edit.tree, list.groups, program.native());
    return edit.save();
}

AssociationState read_association_state(const fs::path& program) {
    const auto tree = platform::Registry::read();
    const AssociationState in_tree =
        tree ? association_state(*tree, builtin_file_types().groups, program.native())
             : AssociationState::none;
    const AssociationState on_desktop =
        platform::is_offered(desktop_id, program) ? AssociationState::all : AssociationState::none;
    return in_tree == on_desktop ? in_tree : AssociationState::some;
}

// Whichever of the two fails, the other is removed.
Result<> unregister_file_associations(const fs::path& program) {
    auto edit = platform::RegistryEdit::begin();
    Result<> withdrawn;
    if (platform::is_offered(desktop_id, program)) withdrawn = platform::withdraw_program(desktop_id);
    if (!edit) return fail(edit.error());
    remove_associations(edit->tree, builtin_file_types().groups, program.native());
    QV_TRY(edit->save());
    return withdrawn;
}

}  // namespace qv::system
