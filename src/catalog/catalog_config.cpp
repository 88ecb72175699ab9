#include "src/catalog/catalog_config.h"

#include "base/text.h"

namespace qv::catalog {

net::Task<Result<CatalogConfig>> fetch_catalog_config(ServiceClient client, std::string address) {
    constexpr std::chrono::seconds timeout(5);
    if (!trim(address).starts_with("https://")) co_return fail("not an https address");
    QV_CO_TRY(Url url, Url::parse(trim(address)));
    QV_CO_TRY(auto response, co_await client.get(std::move(url), timeout));
    if (!is_success(response.status)) co_return fail_status(response.status);
    QV_CO_TRY(Json document, co_await read_json_body(std::move(response)));
    co_return from_json<CatalogConfig>(std::move(document));
}

}  // namespace qv::catalog
