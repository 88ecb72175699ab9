// The pages of interface/reference/ against the tables.
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>
#include <string>
#include <vector>

#include "src/commands/registry/tables.h"

namespace qv::commands {
namespace {

using testing::IsEmpty;
using Names = std::multiset<std::string>;

const std::filesystem::path reference_folder = QV_SOURCE_FOLDER "/interface/reference";

// The first `cells` cells of every row of a page's tables whose head begins with `head`.
Names rows_under(const std::filesystem::path& page, std::string_view head, int cells) {
    Names rows;
    std::ifstream file(page);
    bool in_table = false;
    for (std::string line; std::getline(file, line);) {
        if (line.starts_with(head) || !line.starts_with('|')) {
            in_table = line.starts_with(head);
        } else if (in_table && !line.starts_with("|-")) {
            std::size_t end = 0;
            for (int cell = 0; cell < cells; ++cell) end = line.find(" |", end + 1);
            rows.insert(line.substr(0, end));
        }
    }
    return rows;
}

std::string_view answer_text(Answer answer) {
    switch (answer) {
        case Answer::at_once: return "at once";
        case Answer::by_promise: return "promise";
        case Answer::by_event: return "done";
    }
    return "";
}

std::string row_of(const CommandEntry& command) {
    std::string parameters;
    for (const char letter : command.parameters) parameters += letter == ' ' ? ", " : std::string(1, letter);
    return fmt::format("| `{}({})` | {}", command.name, parameters, answer_text(command.answer));
}

std::vector<std::string> without(const Names& names, const Names& others) {
    std::vector<std::string> rest;
    std::ranges::set_difference(names, others, std::back_inserter(rest));
    return rest;
}

void expect_same(const Names& in_tables, const Names& in_reference) {
    EXPECT_THAT(without(in_tables, in_reference), IsEmpty()) << "are missing from the reference";
    EXPECT_THAT(without(in_reference, in_tables), IsEmpty()) << "are in no table, or described twice";
}

TEST(Reference, HasAPageForEachModule) {
    Names modules;
    for (const ModuleEntry& module : module_tables()) modules.insert(fmt::format("{}.md", module.name));
    Names pages;
    for (const auto& page : std::filesystem::directory_iterator(reference_folder))
        pages.insert(page.path().filename());
    expect_same(modules, pages);
}

TEST(Reference, DescribesEachCommandAndEventOnceAsTheTablesHaveIt) {
    for (const ModuleEntry& module : module_tables()) {
        const std::filesystem::path page = reference_folder / fmt::format("{}.md", module.name);
        SCOPED_TRACE(page.native());

        Names commands;
        for (const CommandEntry& command : module.commands) commands.insert(row_of(command));
        expect_same(commands, rows_under(page, "| Command |", 2));

        Names events;
        for (const std::string_view event : module.events) events.insert(fmt::format("| `{}`", event));
        expect_same(events, rows_under(page, "| Event |", 1));
    }
}

}  // namespace
}  // namespace qv::commands
