#include "tests/catalog/catalog_fixture.h"

#include "src/catalog/commands/catalog_commands.h"
#include "src/catalog/commands/catalog_modules.h"
#include "src/media/private_media.h"
#include "src/update/commands/announcement_commands.h"
#include "src/update/commands/feedback_commands.h"
#include "tests/support/interface.h"

namespace qv::test {

namespace {

constexpr std::string_view prelude = R"(
    const waiting = new Map();
    let lastId = 0;
    globalThis.repeatedAnswers = 0;
    for (const name of ["catalog", "subtitles", "ytdlp"]) {
        native(name).on("done", ({ id, ok, value, error }) => {
            if (!waiting.has(id)) return ++repeatedAnswers;
            waiting.get(id)(ok ? value : "error: " + error);
            waiting.delete(id);
        });
    }
    globalThis.ask = (command, ...values) => new Promise((done) => {
        waiting.set(++lastId, done);
        const name = command.startsWith("subs") ? "subtitles" : command.startsWith("ytdlp") ? "ytdlp" : "catalog";
        native(name)[command](lastId, ...values);
    });
)";

catalog::LoginStore store_in(CatalogFixture& fixture) {
    const auto change = [&fixture](auto work) -> Result<> {
        if (fixture.keyring_refuses) return fail("no keyring", ErrorKind::unsupported);
        fixture.keyring.with(work);
        return {};
    };
    return {.read_secret = [&fixture](auto, std::string_view key) -> Result<std::optional<std::string>> {
                fixture.on_keyring_read();
                if (fixture.keyring_is_locked) return fail("locked");
                const auto secrets = fixture.keyring.get();
                const auto found = secrets.find(std::string(key));
                return found == secrets.end() ? std::nullopt : std::optional(found->second);
            },
            .write_secret =
                [change, &fixture](auto, std::string_view key, const std::string& secret) {
                    fixture.on_keyring_write();
                    return change([&](auto& secrets) { secrets[std::string(key)] = secret; });
                },
            .delete_secret =
                [change](auto, std::string_view key) {
                    return change([&](auto& secrets) { secrets.erase(std::string(key)); });
                }};
}

}  // namespace

CatalogFixture::CatalogFixture() {
    services.check_certificate = secure.certificate_rule();
    services.is_public = [](const IpAddress& address) { return address.is_loopback(); };
}

CatalogFixture::~CatalogFixture() {
    if (interface_) {
        EXPECT_EQ(interface_->run("return repeatedAnswers"), "0");
    }
    media::set_private_media({});
}

std::string CatalogFixture::run(const std::string& script) {
    if (!interface_) {
        commands::Commands commands;
        const catalog::CatalogFolders folders{folder / "data", folder / "cache", folder / "data"};
        add_catalog_commands(
            commands,
            std::make_shared<catalog::CatalogModules>(
                services, folders, std::make_shared<media::MediaServices>(folders.cache), store_in(*this)));
        add_announcement_commands(commands, update::Announcements(services, folders.data));
        add_feedback_commands(commands, update::Feedback(services));
        interface_ = std::make_unique<TestInterface>(std::move(commands).modules().value());
        interface_->run(
            fmt::format("{} Object.assign(globalThis, {{ web: '{}', secure: '{}', here: '{}' }});", prelude,
                        web.url(), secure.url(), folder.path().native()));
    }
    return interface_->run(script);
}

std::string CatalogFixture::ask(const std::string& command, const std::string& arguments) {
    return run(fmt::format("return ask('{}', {});", command, arguments));
}

void CatalogFixture::restart() { interface_.reset(); }

void CatalogFixture::write(const std::string& path, const std::string& text) const {
    platform::create_folders((folder / path).parent_path()).value();
    platform::replace_file(folder / path, text, {.access = platform::Access::program, .durable = false})
        .value();
}

std::string CatalogFixture::text_of(const std::string& path) const {
    return platform::read_file(folder / path).value_or("(none)");
}

}  // namespace qv::test
