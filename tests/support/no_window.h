// Stands for the interface's window where a test shows nothing.
#pragma once

#include <stdexcept>

#include "host/window.h"

namespace qv::test {

class NoWindow : public host::Window {
public:
    platform::Window& window() override { throw std::logic_error("there is no window"); }
    platform::WindowSystem& system() override { throw std::logic_error("there is no window"); }
    platform::Composition* composition() override { return nullptr; }
    host::PictureSurface* picture_surface() override { return nullptr; }
    std::optional<host::Place> place_of(std::string_view) const override { return std::nullopt; }
    void provide_layer(std::string, LayerProvider) override {}
    void fill_client_area(const std::string&) override {}
    void set_filter(std::shared_ptr<host::WindowFilter>) override {}
    std::shared_ptr<void> explain_wait(std::string) override { return nullptr; }
};

}  // namespace qv::test
