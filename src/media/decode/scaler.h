// Scales and converts decoded frames of one size and pixel format with libswscale.
#pragma once

#include "base/result.h"
#include "src/media/color/rgb_image.h"
#include "src/media/decode/libav.h"

namespace qv::media {

class Scaler {
public:
    // For frames like `example`. `algorithm` is one of the SWS_ flags. Fails with "scaler: …".
    static Result<Scaler> make(const AVFrame& example, ImageSize size, AVPixelFormat format, int algorithm);

    bool accepts(const AVFrame& frame) const;
    ImageSize output_size() const { return output_size_; }

    // For RGB output: uses the matrix and range that the frame names, and BT.709 where it names none.
    void use_colors_of(const AVFrame& frame);

    // The result is valid until the next call. Fails with "scale: …".
    Result<const AVFrame*> scale(const AVFrame& frame);

private:
    Scaler() = default;

    int input_width_ = 0;
    int input_height_ = 0;
    int input_format_ = AV_PIX_FMT_NONE;
    ImageSize output_size_;
    AvPtr<SwsContext> context_;
    AvPtr<AVFrame> output_;
};

}  // namespace qv::media
