#include "src/media/decode/scaler.h"

namespace qv::media {
namespace {

int coefficient_set(AVColorSpace space) {
    switch (space) {
        case AVCOL_SPC_FCC: return SWS_CS_FCC;
        case AVCOL_SPC_BT470BG:
        case AVCOL_SPC_SMPTE170M: return SWS_CS_ITU601;
        case AVCOL_SPC_SMPTE240M: return SWS_CS_SMPTE240M;
        case AVCOL_SPC_BT2020_NCL:
        case AVCOL_SPC_BT2020_CL: return SWS_CS_BT2020;
        default: return SWS_CS_ITU709;
    }
}

}  // namespace

Result<Scaler> Scaler::make(const AVFrame& example, ImageSize size, AVPixelFormat format, int algorithm) {
    constexpr int row_alignment = 32;
    Scaler scaler;
    scaler.input_width_ = example.width;
    scaler.input_height_ = example.height;
    scaler.input_format_ = example.format;
    scaler.output_size_ = size;
    scaler.output_ = make_frame();
    AVFrame& output = *scaler.output_;
    output.width = static_cast<int>(size.width);
    output.height = static_cast<int>(size.height);
    output.format = format;
    scaler.context_.reset(
        libav().sws_getContext(example.width, example.height, static_cast<AVPixelFormat>(example.format),
                               output.width, output.height, format, algorithm, nullptr, nullptr, nullptr));
    if (!scaler.context_) QV_TRY(check_av(AVERROR_INVALIDDATA, "scaler"));
    QV_TRY(check_av(libav().av_frame_get_buffer(&output, row_alignment), "scaler"));
    return scaler;
}

bool Scaler::accepts(const AVFrame& frame) const {
    return frame.width == input_width_ && frame.height == input_height_ && frame.format == input_format_;
}

void Scaler::use_colors_of(const AVFrame& frame) {
    constexpr int unchanged = 1 << 16;  // 1.0 in 16.16 fixed point
    const int full_range = frame.color_range == AVCOL_RANGE_JPEG ? 1 : 0;
    libav().sws_setColorspaceDetails(context_.get(),
                                     libav().sws_getCoefficients(coefficient_set(frame.colorspace)),
                                     full_range, libav().sws_getCoefficients(SWS_CS_ITU709), /*dstRange=*/1,
                                     /*brightness=*/0, unchanged, unchanged);
}

Result<const AVFrame*> Scaler::scale(const AVFrame& frame) {
    if (!accepts(frame)) QV_TRY(check_av(AVERROR_INPUT_CHANGED, "scale"));
    QV_TRY(check_av(libav().sws_scale(context_.get(), frame.data, frame.linesize, 0, frame.height,
                                      output_->data, output_->linesize),
                    "scale"));
    return output_.get();
}

}  // namespace qv::media
