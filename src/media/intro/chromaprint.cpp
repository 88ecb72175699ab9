#include "src/media/intro/chromaprint.h"

#include <chromaprint.h>

#include <type_traits>
#include <utility>

#include "platform/library.h"
#include "src/media/intro/fingerprint.h"

namespace qv::media {
namespace {

struct LibChromaprint {
    decltype(&::chromaprint_new) create;
    decltype(&::chromaprint_free) destroy;
    decltype(&::chromaprint_start) start;
    decltype(&::chromaprint_feed) feed;
    decltype(&::chromaprint_finish) finish;
    decltype(&::chromaprint_get_raw_fingerprint) get_items;
    decltype(&::chromaprint_dealloc) free_items;
};

Result<LibChromaprint> load_chromaprint() {
    QV_TRY(auto library, platform::Library::load("libchromaprint.so.1"));
    LibChromaprint lib{};
    QV_TRY(library.bind(lib.create, "chromaprint_new"));
    QV_TRY(library.bind(lib.destroy, "chromaprint_free"));
    QV_TRY(library.bind(lib.start, "chromaprint_start"));
    QV_TRY(library.bind(lib.feed, "chromaprint_feed"));
    QV_TRY(library.bind(lib.finish, "chromaprint_finish"));
    QV_TRY(library.bind(lib.get_items, "chromaprint_get_raw_fingerprint"));
    QV_TRY(library.bind(lib.free_items, "chromaprint_dealloc"));
    return lib;
}

const Result<LibChromaprint>& lib() {
    static const auto& loaded = *new auto(load_chromaprint());
    return loaded;
}

Result<> check(int succeeded) {
    if (succeeded == 0) return fail("fingerprint: Chromaprint refused the sound");
    return {};
}

}  // namespace

void Fingerprinter::Free::operator()(ChromaprintContext* context) const { lib()->destroy(context); }

Result<Fingerprinter> Fingerprinter::start() {
    if (!lib()) return fail(lib().error().with_context("fingerprint"));
    Fingerprinter fingerprinter;
    fingerprinter.context_.reset(lib()->create(CHROMAPRINT_ALGORITHM_TEST2));
    QV_TRY(check(lib()->start(fingerprinter.context_.get(), fingerprint_sample_rate, /*num_channels=*/1)));
    return fingerprinter;
}

Result<> Fingerprinter::feed(std::span<const std::int16_t> samples) {
    return check(lib()->feed(context_.get(), samples.data(), static_cast<int>(samples.size())));
}

Result<std::vector<std::uint32_t>> Fingerprinter::finish() {
    std::uint32_t* items = nullptr;
    int count = 0;
    QV_TRY(check(lib()->finish(context_.get())));
    QV_TRY(check(lib()->get_items(context_.get(), &items, &count)));
    std::vector<std::uint32_t> copy(items, items + count);
    lib()->free_items(items);
    return copy;
}

}  // namespace qv::media
