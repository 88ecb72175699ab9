#include "src/windows/render/layer_swap_chains.h"

#include <gtest/gtest.h>

namespace qv::windows {
namespace {

using platform::Size;

TEST(LayerSwapChains, HaveNoMorePixelsThanTheFilmWhereTheWindowScales) {
    const struct {
        OutputRoute route;
        Size film;
        Size swap_chain;
    } cases[] = {
        {OutputRoute::video, {1280, 720}, {1280, 720}},
        {OutputRoute::video, {3840, 2160}, {1920, 1080}},
        {OutputRoute::split, {640, 480}, {853, 480}},  // a narrow film keeps the place's shape
        {OutputRoute::video, {}, {1920, 1080}},
        {OutputRoute::element, {1280, 720}, {1920, 1080}},
        {OutputRoute::ux_layer, {1280, 720}, {1920, 1080}},
    };
    for (const auto& [route, film, swap_chain] : cases) {
        EXPECT_EQ(swap_chain_size(route, {1920, 1080}, film), swap_chain)
            << film.width << " " << route_name(route);
    }
}

}  // namespace
}  // namespace qv::windows
