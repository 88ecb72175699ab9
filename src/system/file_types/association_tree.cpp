#include "src/system/file_types/association_tree.h"

#include <fmt/core.h>

#include "base/text.h"
#include "platform/files.h"

namespace qv::system {

namespace {

using platform::Registry;
using platform::Root;

constexpr std::string_view capabilities_key = R"(Software\Quorvane2\Capabilities)";
constexpr std::string_view file_associations_key = R"(Software\Quorvane2\Capabilities\FileAssociations)";
constexpr std::string_view url_associations_key = R"(Software\Quorvane2\Capabilities\URLAssociations)";
constexpr std::string_view applications_key = R"(Software\RegisteredApplications)";
constexpr std::string_view markers_key = R"(Software\Quorvane2\Associations)";
constexpr std::string_view prog_id_prefix = "Quorvane2.";
constexpr std::string_view magnet_prog_id = "Quorvane2.Magnet";
constexpr std::string_view default_value;  // the name of a key's own value

std::string class_key(std::string_view name) { return fmt::format(R"(Software\Classes\{})", name); }
std::string command_key(std::string_view prog_id) { return class_key(prog_id) + R"(\shell\open\command)"; }
std::string open_command(const std::string& program) { return fmt::format(R"("{}" "%1")", program); }

// The names under which one extension is kept.
struct Extension {
    explicit Extension(const std::string& text)
        : dotted("." + text),
          prog_id(std::string(prog_id_prefix) + ascii_lower(text)),
          key(class_key(dotted)),
          open_with_key(key + R"(\OpenWithProgids)"),
          backup_name(prog_id + "_backup") {}

    std::string dotted;
    std::string prog_id;
    std::string key;
    std::string open_with_key;
    std::string backup_name;
};

bool is_own_prog_id(std::string_view text) {
    return text.size() > prog_id_prefix.size() && starts_with_ignoring_ascii_case(text, prog_id_prefix);
}

std::string text_of(const Registry& tree, std::string_view key, std::string_view name = default_value) {
    return tree.value(Root::user, key, name).value_or("");
}

bool points_here(const Registry& tree, std::string_view prog_id, const std::string& program) {
    return equals_ignoring_ascii_case(text_of(tree, command_key(prog_id)), open_command(program));
}

// One that has lost its command is nobody else's.
bool magnet_handler_points_here(const Registry& tree, const std::string& program) {
    if (!tree.has_key(Root::user, class_key(magnet_prog_id))) return false;
    return !tree.value(Root::user, command_key(magnet_prog_id), default_value) ||
           points_here(tree, magnet_prog_id, program);
}

bool viewer_has_chosen(const Registry& tree, const Extension& extension) {
    return tree.has_key(
        Root::user,
        fmt::format(R"(Software\Microsoft\Windows\CurrentVersion\Explorer\FileExts\{}\UserChoice)",
                    extension.dotted));
}

void write_prog_id(Registry& tree, std::string_view prog_id, std::string_view type_name,
                   const std::string& program) {
    const std::string key = class_key(prog_id);
    tree.set_value(key, default_value, type_name);
    tree.set_value(key + R"(\DefaultIcon)", default_value, program + ",0");
    tree.set_value(key + R"(\shell)", default_value, "open");
    tree.set_value(key + R"(\shell\open)", default_value, fmt::format("Open with {}", application_name));
    tree.set_value(command_key(prog_id), default_value, open_command(program));
}

void take_default(Registry& tree, const Extension& extension) {
    const std::string former = text_of(tree, extension.key);
    if (viewer_has_chosen(tree, extension) || equals_ignoring_ascii_case(former, extension.prog_id)) return;
    if (!tree.value(Root::user, extension.key, extension.backup_name)) {
        tree.set_value(extension.key, extension.backup_name, is_own_prog_id(former) ? "" : former);
    }
    tree.set_value(extension.key, default_value, extension.prog_id);
}

void restore_default(Registry& tree, const Extension& extension) {
    if (equals_ignoring_ascii_case(text_of(tree, extension.key), extension.prog_id)) {
        const std::string backup = text_of(tree, extension.key, extension.backup_name);
        if (backup.empty() || is_own_prog_id(backup)) {
            tree.remove_value(extension.key, default_value);
        } else {
            tree.set_value(extension.key, default_value, backup);
        }
    }
    tree.remove_value(extension.key, extension.backup_name);
}

// Returns false, and removes nothing, when the ProgId is another copy's.
bool remove_extension(Registry& tree, const Extension& extension, const std::string& program) {
    const std::string key = class_key(extension.prog_id);
    if (!points_here(tree, extension.prog_id, program) && tree.has_key(Root::user, key)) return false;
    restore_default(tree, extension);
    tree.remove_value(extension.open_with_key, extension.prog_id);
    tree.remove_key(key);
    return true;
}

}  // namespace

void write_associations(Registry& tree, std::span<const Group> groups, const std::string& program) {
    tree.set_value(capabilities_key, "ApplicationName", application_name);
    tree.set_value(capabilities_key, "ApplicationDescription", application_name);
    for (const Group& group : groups) {
        for (const std::string& text : group.extensions) {
            const Extension extension(text);
            write_prog_id(tree, extension.prog_id, ascii_upper(text) + " " + lower_case(group.description),
                          program);
            tree.set_value(extension.open_with_key, extension.prog_id, "");
            tree.set_value(file_associations_key, extension.dotted, extension.prog_id);
            if (group.takes_default()) take_default(tree, extension);
        }
    }
    write_prog_id(tree, magnet_prog_id, "Magnet link", program);
    tree.set_value(url_associations_key, "magnet", magnet_prog_id);
    tree.set_value(applications_key, application_name, capabilities_key);

    for (const std::string& copy : tree.value_names(Root::user, markers_key)) {
        if (!platform::path_exists(copy)) tree.remove_value(markers_key, copy);
    }
    tree.set_value(markers_key, program, registration_scheme);
}

AssociationState association_state(const Registry& tree, std::span<const Group> groups,
                                   const std::string& program) {
    std::size_t extensions = 0;
    std::size_t matching = 0;
    for (const Group& group : groups) {
        for (const std::string& text : group.extensions) {
            ++extensions;
            if (points_here(tree, Extension(text).prog_id, program)) ++matching;
        }
    }
    if (matching == 0) {
        return magnet_handler_points_here(tree, program) ? AssociationState::some : AssociationState::none;
    }
    const bool complete = matching == extensions &&
                          text_of(tree, markers_key, program) == registration_scheme &&
                          text_of(tree, url_associations_key, "magnet") == magnet_prog_id &&
                          text_of(tree, applications_key, application_name) == capabilities_key &&
                          points_here(tree, magnet_prog_id, program);
    return complete ? AssociationState::all : AssociationState::some;
}

void remove_associations(Registry& tree, std::span<const Group> groups, const std::string& program) {
    tree.remove_value(markers_key, program);
    bool all_were_ours = true;
    for (const Group& group : groups) {
        for (const std::string& text : group.extensions) {
            if (!remove_extension(tree, Extension(text), program)) all_were_ours = false;
        }
    }
    if (magnet_handler_points_here(tree, program)) tree.remove_key(class_key(magnet_prog_id));
    if (all_were_ours && !tree.has_key(Root::user, class_key(magnet_prog_id))) {
        tree.remove_key(capabilities_key);
        tree.remove_value(applications_key, application_name);
    }
}

}  // namespace qv::system
