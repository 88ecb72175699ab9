// The graphics device behind platform/graphics.h, with what the compositor needs of it. For platform/linux
// only.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "platform/graphics.h"
#include "platform/linux/gl.h"

namespace qv::platform::gl {

// A point in the work of a context that others can wait for, on the card.
class Sync {
public:
    // With a context in use. Work asked for so far is on its way when this returns.
    explicit Sync(std::shared_ptr<Group> group);
    ~Sync();
    Sync(const Sync&) = delete;
    Sync& operator=(const Sync&) = delete;

    // Lets the context in use wait, not the thread.
    void wait_on_card() const;

private:
    std::shared_ptr<Group> group_;
    EGLSync sync_;  // none: the work was done at once
};

class GlTexture final : public Texture, public std::enable_shared_from_this<GlTexture> {
public:
    GlTexture(std::shared_ptr<Group> group, GLuint number, Size size, PixelFormat format)
        : group_(std::move(group)), number_(number), size_(size), format_(format) {}
    ~GlTexture() override { group_->discard(number_); }
    Size size() const override { return size_; }
    PixelFormat format() const override { return format_; }
    GLuint number() const { return number_; }

private:
    std::shared_ptr<Group> group_;
    GLuint number_;
    Size size_;
    PixelFormat format_;
};

// Lives on the card as long as the group does: there are few.
class GlShader final : public Shader {
public:
    explicit GlShader(GLuint program) : program_(program) {}
    GLuint program() const { return program_; }

private:
    GLuint program_;
};

class GlDevice final : public GraphicsDevice {
public:
    static Result<std::unique_ptr<GlDevice>> create();
    ~GlDevice() override;

    Result<Use> use() override;
    std::string name() const override { return group_->name(); }
    std::string driver() const override { return group_->driver(); }
    bool software() const override { return group_->software(); }
    Result<Descriptor> open_render_node() const override { return group_->open_render_node(); }
    Result<std::shared_ptr<Texture>> create_texture(Size size, PixelFormat format) override;
    Result<> upload(Texture& texture, std::span<const std::byte> pixels, std::size_t stride,
                    std::optional<Rect> area) override;
    Result<> copy(const Texture& from, Rect area, Texture& to, Point at) override;
    Result<> copy(const Canvas& from, Rect area, Texture& to, Point at) override;
    Result<> clear(Texture& texture, Colour colour) override;
    Result<Picture> read(const Texture& texture, PixelFormat format) override;
    Result<std::shared_ptr<Shader>> compile(std::string_view fragment) override;
    Result<> draw(const Shader& shader, Texture& target, const std::vector<const Texture*>& inputs,
                  const Uniforms& uniforms) override;
    void flush() override;
    unsigned framebuffer(const Texture& texture) override;
    void* function(const char* name) const override;

    const std::shared_ptr<Group>& group() const { return group_; }
    const Functions& functions() const { return group_->functions(); }
    // Fails once the card or its driver has failed.
    Result<> check() const;
    // Reads into memory of the caller's own.
    Result<> read_into(const Texture& texture, PixelFormat format, std::byte* pixels);
    // Draws into a window from now on, or into none. The device must be in use.
    Result<> set_surface(EGLSurface surface);
    // Sets the uniforms and textures of a shader and leaves it in use.
    void prepare(const GlShader& shader, const std::vector<const Texture*>& inputs, const Uniforms& uniforms);
    // Leaves everything as a library that draws with OpenGL expects it.
    void clean_up(std::size_t inputs);
    // Binds a texture for reading (GL_READ_FRAMEBUFFER) or drawing (GL_DRAW_FRAMEBUFFER) until `unbind`.
    void bind(GLenum target, const Texture& texture);
    // A texture that stays attached would not go when its last owner does.
    void unbind();

protected:
    void end_use() override;

private:
    GlDevice(std::shared_ptr<Group> group, EGLContext context)
        : group_(std::move(group)), context_(context) {}

    void delete_discarded() const;

    const std::shared_ptr<Group> group_;
    const EGLContext context_;
    EGLSurface surface_ = EGL_NO_SURFACE;
    std::mutex in_use_;
    GLuint vertices_ = 0;   // the empty vertex array that drawing needs
    GLuint read_from_ = 0;  // framebuffers for one operation at a time
    GLuint draw_into_ = 0;
    struct Lasting {
        std::weak_ptr<const GlTexture> texture;
        GLuint framebuffer;
    };
    std::vector<Lasting> lasting_;  // those that others draw into
};

}  // namespace qv::platform::gl
