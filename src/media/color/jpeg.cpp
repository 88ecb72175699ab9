#include "src/media/color/jpeg.h"

#include <array>
#include <csetjmp>
#include <cstdio>

// After <cstdio>, which it needs and does not include.
#include <jpeglib.h>

namespace qv::media {
namespace {

constexpr std::size_t max_pixels = std::size_t{64} << 20;

// libjpeg reports a failure by a call that must not return. This turns it into a Result.
class ErrorTrap : public jpeg_error_mgr {
public:
    ErrorTrap() : jpeg_error_mgr() {
        jpeg_std_error(this);
        output_message = [](j_common_ptr) {};
        error_exit = [](j_common_ptr codec) {
            auto& trap = static_cast<ErrorTrap&>(*codec->err);
            trap.format_message(codec, trap.message_.data());
            std::longjmp(trap.return_point_, 1);  // NOLINT(cert-err52-cpp): the library's only way out
        };
    }

    // `calls` may be left by a jump, so it must hold nothing that has a destructor.
    template <class Calls>
    Result<> run(const Calls& calls) {
        if (setjmp(return_point_) != 0) {  // NOLINT(cert-err52-cpp)
            return fail(message_.data(), ErrorKind::invalid_input);
        }
        calls();
        return {};
    }

private:
    std::jmp_buf return_point_{};
    std::array<char, JMSG_LENGTH_MAX> message_{};
};

// Collects the encoder's output in a buffer that doubles whenever it is full.
struct GrowingOutput : jpeg_destination_mgr {
    static constexpr std::size_t first_size = 16384;

    GrowingOutput() : jpeg_destination_mgr(), bytes(first_size) {
        next_output_byte = bytes.data();
        free_in_buffer = bytes.size();
        init_destination = term_destination = [](j_compress_ptr) {};
        empty_output_buffer = [](j_compress_ptr codec) -> boolean {
            auto& output = static_cast<GrowingOutput&>(*codec->dest);
            const std::size_t written = output.bytes.size();
            output.bytes.resize(2 * written);
            output.next_output_byte = output.bytes.data() + written;
            output.free_in_buffer = written;
            return TRUE;
        };
    }

    Bytes written() const { return {bytes.data(), bytes.data() + (bytes.size() - free_in_buffer)}; }

    Bytes bytes;
};

class Decoder {
public:
    Decoder() { codec_.err = &trap_; }
    ~Decoder() { jpeg_destroy_decompress(&codec_); }
    Decoder(const Decoder&) = delete;
    Decoder& operator=(const Decoder&) = delete;

    Result<ImageSize> read_header(ByteView jpeg) {
        QV_TRY(trap_.run([&] {
            jpeg_create_decompress(&codec_);
            jpeg_mem_src(&codec_, jpeg.data(), jpeg.size());
            jpeg_read_header(&codec_, TRUE);
        }));
        return ImageSize{codec_.image_width, codec_.image_height};
    }

    Result<> read_pixels(RgbImage& image) {
        return trap_.run([&] {
            codec_.out_color_space = JCS_RGB;
            jpeg_start_decompress(&codec_);
            while (codec_.output_scanline < codec_.output_height) {
                JSAMPROW row = &image.pixels[codec_.output_scanline * image.stride()];
                jpeg_read_scanlines(&codec_, &row, 1);
            }
        });
    }

private:
    ErrorTrap trap_;
    jpeg_decompress_struct codec_{};
};

}  // namespace

Result<Bytes> encode_rgb_jpeg(const RgbImage& image, int quality) {
    ErrorTrap trap;
    GrowingOutput output;
    jpeg_compress_struct codec{};
    codec.err = &trap;
    const auto encoded = trap.run([&] {
        jpeg_create_compress(&codec);
        codec.dest = &output;
        codec.image_width = image.size.width;
        codec.image_height = image.size.height;
        codec.input_components = RgbImage::channels;
        codec.in_color_space = JCS_RGB;
        jpeg_set_defaults(&codec);
        jpeg_set_quality(&codec, quality, /*force_baseline=*/TRUE);
        codec.comp_info[0].h_samp_factor = codec.comp_info[0].v_samp_factor = 1;  // 4:4:4
        jpeg_start_compress(&codec, TRUE);
        while (codec.next_scanline < codec.image_height) {
            // The encoder only reads the row.
            auto* row = const_cast<JSAMPROW>(&image.pixels[codec.next_scanline * image.stride()]);
            jpeg_write_scanlines(&codec, &row, 1);
        }
        jpeg_finish_compress(&codec);
    });
    jpeg_destroy_compress(&codec);
    QV_TRY(with_context(encoded, "jpeg"));
    return output.written();
}

Result<ImageSize> jpeg_size(ByteView jpeg) { return Decoder().read_header(jpeg); }

Result<RgbImage> decode_jpeg(ByteView jpeg) {
    Decoder decoder;
    QV_TRY(const ImageSize size, decoder.read_header(jpeg));
    if (size.area() > max_pixels) return fail("the picture is too large", ErrorKind::too_large);
    RgbImage image(size);
    QV_TRY(decoder.read_pixels(image));
    return image;
}

}  // namespace qv::media
