#include "src/windows/layer/picture_fit.h"

#include <algorithm>

#include "base/numbers.h"

namespace qv::windows {

using platform::Size;

std::optional<PictureFit> picture_fit_scale(double unit, Size picture, Size place) {
    const double fitted_height = std::min(picture.width * unit, double{1} * picture.height);
    if (place.empty() || !(fitted_height > 0)) return std::nullopt;
    const double fit = std::min<double>(place.height, unit * place.width) / fitted_height;
    return PictureFit{fit, std::max({fit, double{1} * place.width / picture.width,
                                     double{1} * place.height / picture.height})};
}

bool picture_covers_box(double unit, Size picture, Size place) {
    const auto scale = picture_fit_scale(unit, picture, place);
    return scale && picture.width * scale->fit >= place.width - 0.5 &&
           picture.height * scale->fit >= place.height - 0.5;
}

platform::Rect fit_picture_rect(double unit, Size picture, Size place) {
    const Size box{std::max(place.width, 1), std::max(place.height, 1)};
    const auto scale = picture_fit_scale(unit, picture, box);
    if (!scale) return {0, 0, picture.width, picture.height};
    const int width = clamp_number(round_to_integer<int>(box.width / scale->cover), 1, picture.width);
    const int height = clamp_number(round_to_integer<int>(box.height / scale->cover), 1, picture.height);
    return {(picture.width - width) / 2, (picture.height - height) / 2, width, height};
}

}  // namespace qv::windows
