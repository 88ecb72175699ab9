#include "src/windows/rz/drives.h"

#include <fmt/format.h>

#include <algorithm>
#include <memory>
#include <mutex>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/environment.h"
#include "platform/log.h"
#include "platform/threads.h"
#include "src/windows/layer/window_trace.h"
#include "src/windows/morph/morph_path.h"
#include "src/windows/rz/drive_scripts.h"
#include "src/windows/rz/sizing_rules.h"

namespace qv::windows {

namespace {

using platform::now_ms;
using platform::Point;
using platform::Rect;

constexpr std::uint32_t jitter_seed = 0x2545F491;
constexpr double settle_ms = 250;  // for the desktop to carry out what it was asked
constexpr int probed_depth = 14;

Point shifted(Point point, Point by) { return {point.x + by.x, point.y + by.y}; }

// Piece `index` as a number of pixels.
int number_at(const std::vector<std::string_view>& pieces, std::size_t index, int otherwise) {
    return to_pixels(index < pieces.size() ? parse_number<int>(pieces[index]).value_or(otherwise) : otherwise,
                     1);
}

void start(std::string_view name, std::move_only_function<void()> drive) {
    if (const auto started = platform::start_detached_thread(name, std::move(drive)); !started)
        platform::log_line("[qvui] {} does not start: {}", name, started.error().message());
}

class Drives : public std::enable_shared_from_this<Drives> {
public:
    explicit Drives(SyntheticPointer& pointer) : pointer_(pointer) {}

    void run_rz_drive() {
        const std::unique_lock running(rz_drive_, std::try_to_lock);
        const auto settings = read_rz_drive();
        if (!running || !settings) return;
        const platform::WindowState start = pointer_.window_state();
        if (start.framed) return trace_.add("drive: a window with a frame has no sizing zones");
        std::uint32_t random = jitter_seed;
        for (const auto edge :
             split(settings->edge == "all" ? "l,r,t,b,tl,tr,bl,br" : std::string_view(settings->edge), ',')) {
            pointer_.window().window().set_client(start.client);
            sleep_ms(settle_ms);
            trace_.write("drive edge {} start {} steps {} ms {} d {},{} jitter {}", edge,
                         edges_of(start.frame), settings->steps, settings->ms, settings->dx, settings->dy,
                         settings->jitter);
            pull(*settings, edge_named(edge), random);
            sleep_ms(settle_ms);
        }
        trace_.write_out();
    }

    void run_nc_drive(std::string_view script) {
        for (const auto& [name, argument] : parse_nc_drive(script)) {
            if (name == "at") sleep_ms(1000 * parse_decimal(argument).value_or(3));
            if (name == "sleep")
                sleep_ms(static_cast<double>(parse_number<std::uint64_t>(argument).value_or(500)));
            if (name == "hit") probe_edges();
            if (name == "dbl") double_click(split(argument, ','));
            if (name == "pos") place(split(argument, ','));
            if (name == "rect") trace_rect();
            if (name == "grid") probe_grid(argument);
            if (name == "press") press(split(argument, ','));
            if (name == "drive") start("rz-drive", [self = shared_from_this()] { self->run_rz_drive(); });
            trace_.write_out();
        }
    }

private:
    platform::Size client_size() const { return pointer_.window_state().client.size(); }
    std::string frame_text() const { return edges_of(pointer_.window_state().frame); }
    std::string notes_after(double ms, std::string_view when_empty) const {
        sleep_ms(ms);
        const auto notes = pointer_.take_drive_notes();
        return notes.empty() ? std::string(when_empty) : fmt::format("{}", fmt::join(notes, ", "));
    }

    void pull(const RzDriveSettings& settings, platform::Edge edge, std::uint32_t& random) {
        const Point direction = direction_of(edge);
        const platform::Size size = client_size();
        const Point grip = pointer_.on_desktop(
            {(direction.x + 1) * (size.width - 1) / 2, (direction.y + 1) * (size.height - 1) / 2});
        const auto offsets = rz_drive_offsets(settings, edge, random);
        const auto interval = static_cast<double>(settings.ms);
        const double began = now_ms();
        Point point = grip;
        pointer_.set_button(grip, true);
        for (std::size_t index = 0; index < offsets.size(); ++index) {
            const auto due = std::min(to_integer<std::size_t>((now_ms() - began) / std::max(interval, 1.0)),
                                      offsets.size() - 1);
            if (settings.coalesce && due > index) trace_.write("skipped {}", due - std::exchange(index, due));
            point = shifted(grip, offsets[index]);
            trace_.write("cursor {},{}", point.x, point.y);
            pointer_.drag(point);
            sleep_ms(began + interval * static_cast<double>(index + 1) - now_ms());
        }
        pointer_.set_button(point, false);
    }

    void probe_edges() {
        for (const std::string_view edge : {"t", "b", "l", "r"}) {
            std::string codes;
            for (int inset = probed_depth; inset >= -probed_depth; --inset)
                codes += fmt::format(" {}:{}", inset,
                                     pointer_.hit_code(edge_press_point(client_size(), edge, inset)));
            trace_.write("nc hit {} (px inside the client edge:code){}", edge, codes);
        }
    }

    void double_click(const std::vector<std::string_view>& pieces) {
        const int inset = pieces.size() == 2 ? number_at(pieces, 1, 2) : 2;
        const Point position = edge_press_point(client_size(), pieces[0], inset);
        const Point point = pointer_.on_desktop(position);
        trace_.write("nc dbl {} inset {} at {},{} hit {}", pieces[0], inset, point.x, point.y,
                     pointer_.hit_code(position));
        for (const bool pressed : {true, false, true}) pointer_.set_button(point, pressed);
        sleep_ms(80);
        pointer_.set_button(point, false);
    }

    void place(const std::vector<std::string_view>& pieces) {
        std::vector<int> numbers;
        for (const std::string_view piece : pieces)
            if (const auto number = parse_number<int>(piece)) numbers.push_back(to_pixels(*number, 1));
        if (numbers.size() != 4) return;
        pointer_.window().window().set_client(
            client_inside({numbers[0], numbers[1], numbers[2], numbers[3]}, pointer_.window_state()));
    }

    void trace_rect() {
        const platform::WindowState state = pointer_.window_state();
        const auto display = pointer_.window().system().displays().nearest(state.frame);
        trace_.write("nc rect {} size {} client {} zoomed {} arranged false held {} work {}",
                     edges_of(state.frame), text_of(state.frame.size()), text_of(state.client.size()),
                     state.maximised, state.aspect ? 1 : 0, edges_of(display ? display->work_area : Rect()));
    }

    static bool may_press(const GridPoint& point, int hit) {
        const std::string& label = point.label;
        const bool on_button = label.starts_with("top min ") || label.starts_with("top max ") ||
                               label.starts_with("top close ") ||
                               (label.starts_with("topright ") && hit == 1);
        return !on_button && hit != 0 && point.inset >= -3 && point.inset <= probed_depth;
    }

    std::string click(Point point) {
        pointer_.take_drive_notes();
        pointer_.set_button(point, true);
        sleep_ms(120);
        pointer_.set_button(point, false);
        return notes_after(110, "nothing");
    }

    void probe_grid(std::string_view groups) {
        const double scale = pointer_.window_state().scale;
        const auto points = grid_points(groups, client_size(), scale);
        trace_.write("nc grid client {} scale {:.2f} points {}", text_of(client_size()), scale,
                     points.size());
        const double gap = static_cast<double>(pointer_.window().system().double_click_time().count()) + 150;
        double next_press = 0;
        for (const GridPoint& point : points) {
            const int hit = pointer_.hit_code(point.position);
            pointer_.impose(point.position);
            pointer_.move(pointer_.on_desktop(point.position));
            sleep_ms(90);
            const std::string_view cursor = pointer_.cursor_name();
            std::string result = "not pressed";
            if (may_press(point, hit)) {
                sleep_ms(next_press - now_ms());
                next_press = now_ms() + gap;
                result = click(pointer_.on_desktop(point.position));
            }
            trace_.write("nc grid {} at {},{} hit {} cursor {} press {}", point.label, point.position.x,
                         point.position.y, hit_code_name(hit), cursor, result);
            trace_.write_out();
        }
        pointer_.impose(std::nullopt);
    }

    void press(const std::vector<std::string_view>& pieces) {
        const std::string_view edge = pieces[0];
        const int inset = number_at(pieces, 1, 3);
        const int distance = number_at(pieces, 2, 40);
        Point position = edge_press_point(client_size(), edge.substr(0, 1), inset);
        if (edge == "tl") position.x = 3;
        if (edge == "tr") position.x = 2 * (client_size().width / 2) - 4;
        const Point direction =
            is_one_of(edge, "t", "b", "l", "tl", "tr") ? direction_of(edge_named(edge)) : Point{1, 0};
        const Point drag{direction.x * distance, direction.y * distance};
        const Point start = pointer_.on_desktop(position);
        const std::string before = frame_text();
        const int hit = pointer_.hit_code(position);

        pointer_.take_drive_notes();
        pointer_.set_button(start, true);
        const std::string pressed = notes_after(350, "-");
        for (int third = 1; third <= 3; ++third) {
            pointer_.drag(shifted(start, {third * drag.x / 3, third * drag.y / 3}));
            sleep_ms(120);
        }
        const std::string dragged = notes_after(0, "-");
        const std::string after_drag = frame_text();
        pointer_.set_button(shifted(start, drag), false);
        const std::string released = notes_after(300, "-");
        const std::string later = notes_after(settle_ms, "-");
        trace_.write(
            "nc press {} inset {} drag {},{} hit {} | press: {} | drag: {} | release: {} | cancel: {} | rect "
            "{} -> {} -> {}",
            edge, inset, drag.x, drag.y, hit_code_name(hit), pressed, dragged, released, later, before,
            after_drag, frame_text());
    }

    SyntheticPointer& pointer_;
    Trace& trace_ = resize_trace();
    std::mutex rz_drive_;  // held while it plays: a second one is ignored
};

}  // namespace

void start_test_drives(SyntheticPointer& pointer) {
    const auto settings = read_rz_drive();
    const auto script = platform::environment_text("QVUI_NC_DRIVE");
    if (!settings && !script) return;
    const auto drives = std::make_shared<Drives>(pointer);
    if (settings) {
        start("rz-drive", [drives, delay = settings->at] {
            sleep_ms(1000 * delay);
            drives->run_rz_drive();
        });
    }
    if (script) start("nc-drive", [drives, script] { drives->run_nc_drive(*script); });
}

}  // namespace qv::windows
