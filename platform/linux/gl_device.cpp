#include "platform/linux/gl_device.h"

#include <fmt/core.h>

#include <algorithm>
#include <array>
#include <utility>

namespace qv::platform {

Result<std::unique_ptr<GraphicsDevice>> GraphicsDevice::create() { return gl::GlDevice::create(); }

namespace gl {

namespace {

struct Layout {
    GLint stored;
    GLenum order;
    GLenum type;
};

Layout layout_of(PixelFormat format) {
    switch (format) {
        case PixelFormat::bgra8: return {GL_RGBA8, GL_BGRA, GL_UNSIGNED_BYTE};
        case PixelFormat::rgba8: return {GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE};
        case PixelFormat::rgb10a2: return {GL_RGB10_A2, GL_RGBA, GL_UNSIGNED_INT_2_10_10_10_REV};
        case PixelFormat::rgba16f: return {GL_RGBA16F, GL_RGBA, GL_HALF_FLOAT};
    }
    std::unreachable();
}

constexpr std::string_view vertex_shader = R"(#version 330
void main() {  // one triangle that covers the target
    gl_Position = vec4(vec2((gl_VertexID * 2) & 2, gl_VertexID & 2) * 2.0 - 1.0, 0.0, 1.0);
}
)";

GLuint number(const Texture& texture) { return dynamic_cast<const GlTexture&>(texture).number(); }

}  // namespace

Sync::Sync(std::shared_ptr<Group> group)
    : group_(std::move(group)), sync_(eglCreateSync(group_->display(), EGL_SYNC_FENCE, nullptr)) {
    if (sync_ == EGL_NO_SYNC) {
        group_->functions().Finish();
    } else {
        group_->functions().Flush();
    }
}

Sync::~Sync() {
    if (sync_ != EGL_NO_SYNC && !group_->lost()) eglDestroySync(group_->display(), sync_);
}

void Sync::wait_on_card() const {
    if (sync_ != EGL_NO_SYNC && !group_->lost()) eglWaitSync(group_->display(), sync_, 0);
}

Result<std::unique_ptr<GlDevice>> GlDevice::create() {
    QV_TRY(auto group, Group::get());
    QV_TRY(const EGLContext context, group->create_context());
    return std::unique_ptr<GlDevice>(new GlDevice(std::move(group), context));
}

GlDevice::~GlDevice() {
    // Mesa keeps framebuffers, and with them their textures, for as long as the group has a context.
    if (const auto here = use()) {
        for (const Lasting& entry : lasting_) functions().DeleteFramebuffers(1, &entry.framebuffer);
        functions().DeleteFramebuffers(1, &read_from_);
        functions().DeleteFramebuffers(1, &draw_into_);
    }
    if (!group_->lost()) eglDestroyContext(group_->display(), context_);
}

Result<GraphicsDevice::Use> GlDevice::use() {
    if (group_->lost()) return fail("the graphics card was reset", ErrorKind::closed);
    in_use_.lock();
    eglBindAPI(EGL_OPENGL_API);
    if (eglMakeCurrent(group_->display(), surface_, surface_, context_) == EGL_FALSE) {
        in_use_.unlock();
        return fail(egl_error("using the graphics device"));
    }
    if (vertices_ == 0) {
        functions().GenVertexArrays(1, &vertices_);
        functions().GenFramebuffers(1, &read_from_);
        functions().GenFramebuffers(1, &draw_into_);
    }
    delete_discarded();
    return Use(this);
}

void GlDevice::delete_discarded() const {
    const auto discarded = group_->take_discarded();
    if (!discarded.empty())
        functions().DeleteTextures(static_cast<GLsizei>(discarded.size()), discarded.data());
}

void GlDevice::end_use() {
    eglMakeCurrent(group_->display(), EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    in_use_.unlock();
}

Result<> GlDevice::set_surface(EGLSurface surface) {
    if (surface == surface_) return {};
    if (eglMakeCurrent(group_->display(), surface, surface, context_) == EGL_FALSE)
        return fail(egl_error("drawing into the window"));
    surface_ = surface;
    // A context that began without a window draws nowhere until it is told to.
    if (surface != EGL_NO_SURFACE) functions().DrawBuffer(GL_BACK);
    return {};
}

Result<> GlDevice::check() const {
    if (!group_->lost() && functions().GetGraphicsResetStatus &&
        functions().GetGraphicsResetStatus() != GL_NO_ERROR)
        group_->lose();
    if (group_->lost()) return fail("the graphics card was reset", ErrorKind::closed);
    return {};
}

Result<std::shared_ptr<Texture>> GlDevice::create_texture(Size size, PixelFormat format) {
    QV_TRY(check());
    if (size.empty()) return fail("a texture needs a size", ErrorKind::invalid_input);
    const Functions& gl = functions();
    delete_discarded();
    const Layout layout = layout_of(format);
    GLuint number = 0;
    gl.GenTextures(1, &number);
    while (gl.GetError() != GL_NO_ERROR) {
    }
    gl.BindTexture(GL_TEXTURE_2D, number);
    gl.TexImage2D(GL_TEXTURE_2D, 0, layout.stored, size.width, size.height, 0, layout.order, layout.type,
                  nullptr);
    const GLenum error = gl.GetError();
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    gl.BindTexture(GL_TEXTURE_2D, 0);
    auto texture = std::make_shared<GlTexture>(group_, number, size, format);
    if (error != GL_NO_ERROR)
        return fail(fmt::format("the graphics card refuses a texture of {}x{} (error {:#x})", size.width,
                                size.height, error),
                    error == GL_OUT_OF_MEMORY ? ErrorKind::no_space : ErrorKind::other);
    return texture;
}

Result<> GlDevice::upload(Texture& texture, std::span<const std::byte> pixels, std::size_t stride,
                          std::optional<Rect> area) {
    QV_TRY(check());
    const Rect to = area.value_or(Rect{0, 0, texture.size().width, texture.size().height});
    const std::size_t pixel = bytes_per_pixel(texture.format());
    const auto row = static_cast<std::size_t>(std::max(to.width, 0)) * pixel;
    if (to.empty() || to.x < 0 || to.y < 0 || to.right() > texture.size().width ||
        to.bottom() > texture.size().height || stride % pixel != 0 || stride < row ||
        pixels.size() < stride * static_cast<std::size_t>(to.height - 1) + row)
        return fail("the pixels do not fit the texture", ErrorKind::invalid_input);
    const Functions& gl = functions();
    const Layout layout = layout_of(texture.format());
    gl.BindTexture(GL_TEXTURE_2D, number(texture));
    gl.PixelStorei(GL_UNPACK_ROW_LENGTH, static_cast<GLint>(stride / pixel));
    gl.TexSubImage2D(GL_TEXTURE_2D, 0, to.x, to.y, to.width, to.height, layout.order, layout.type,
                     pixels.data());
    gl.PixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    gl.BindTexture(GL_TEXTURE_2D, 0);
    return {};
}

void GlDevice::bind(GLenum target, const Texture& texture) {
    const Functions& gl = functions();
    gl.BindFramebuffer(target, target == GL_READ_FRAMEBUFFER ? read_from_ : draw_into_);
    gl.FramebufferTexture2D(target, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, number(texture), 0);
}

void GlDevice::unbind() {
    const Functions& gl = functions();
    for (const auto& [target, framebuffer] :
         {std::pair(GL_READ_FRAMEBUFFER, read_from_), std::pair(GL_DRAW_FRAMEBUFFER, draw_into_)}) {
        gl.BindFramebuffer(target, framebuffer);
        gl.FramebufferTexture2D(target, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, 0, 0);
    }
    gl.BindFramebuffer(GL_FRAMEBUFFER, 0);
}

unsigned GlDevice::framebuffer(const Texture& texture) {
    const Functions& gl = functions();
    std::erase_if(lasting_, [&](const Lasting& entry) {
        if (!entry.texture.expired()) return false;
        gl.DeleteFramebuffers(1, &entry.framebuffer);
        return true;
    });
    const auto wanted = dynamic_cast<const GlTexture&>(texture).shared_from_this();
    for (const Lasting& entry : lasting_)
        if (entry.texture.lock() == wanted) return entry.framebuffer;
    GLuint framebuffer = 0;
    gl.GenFramebuffers(1, &framebuffer);
    gl.BindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    gl.FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, wanted->number(), 0);
    gl.BindFramebuffer(GL_FRAMEBUFFER, 0);
    lasting_.push_back({wanted, framebuffer});
    return framebuffer;
}

namespace {

Result<> check_region(Size from, Rect area, Size to, Point at) {
    if (area.empty() || area.x < 0 || area.y < 0 || area.right() > from.width ||
        area.bottom() > from.height || at.x < 0 || at.y < 0 || at.x + area.width > to.width ||
        at.y + area.height > to.height)
        return fail("the region does not fit the textures", ErrorKind::invalid_input);
    return {};
}

}  // namespace

Result<> GlDevice::copy(const Canvas& from, Rect area, Texture& to, Point at) {
    QV_TRY(check());
    QV_TRY(check_region(from.size, area, to.size(), at));
    const auto row = [&](int y) { return from.upside_down ? from.size.height - y : y; };
    const Functions& gl = functions();
    gl.BindFramebuffer(GL_READ_FRAMEBUFFER, from.framebuffer);
    if (from.framebuffer == 0) gl.ReadBuffer(GL_BACK);
    bind(GL_DRAW_FRAMEBUFFER, to);
    gl.BlitFramebuffer(area.x, row(area.y), area.right(), row(area.bottom()), at.x, at.y, at.x + area.width,
                       at.y + area.height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    unbind();
    return {};
}

Result<> GlDevice::copy(const Texture& from, Rect area, Texture& to, Point at) {
    QV_TRY(check());
    QV_TRY(check_region(from.size(), area, to.size(), at));
    const Functions& gl = functions();
    bind(GL_READ_FRAMEBUFFER, from);
    bind(GL_DRAW_FRAMEBUFFER, to);
    gl.BlitFramebuffer(area.x, area.y, area.right(), area.bottom(), at.x, at.y, at.x + area.width,
                       at.y + area.height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    unbind();
    return {};
}

Result<> GlDevice::clear(Texture& texture, Colour colour) {
    QV_TRY(check());
    const Functions& gl = functions();
    bind(GL_DRAW_FRAMEBUFFER, texture);
    gl.ClearColor(colour.red, colour.green, colour.blue, colour.alpha);
    gl.Clear(GL_COLOR_BUFFER_BIT);
    gl.ClearColor(0, 0, 0, 0);
    unbind();
    return {};
}

Result<Picture> GlDevice::read(const Texture& texture, PixelFormat format) {
    const Size size = texture.size();
    Picture picture{size, format, {}};
    picture.pixels.resize(static_cast<std::size_t>(size.width) * static_cast<std::size_t>(size.height) *
                          bytes_per_pixel(format));
    QV_TRY(read_into(texture, format, picture.pixels.data()));
    return picture;
}

Result<> GlDevice::read_into(const Texture& texture, PixelFormat format, std::byte* pixels) {
    const Functions& gl = functions();
    const Layout layout = layout_of(format);
    bind(GL_READ_FRAMEBUFFER, texture);
    gl.ReadPixels(0, 0, texture.size().width, texture.size().height, layout.order, layout.type, pixels);
    unbind();
    return check();
}

Result<std::shared_ptr<Shader>> GlDevice::compile(std::string_view fragment) {
    QV_TRY(check());
    const Functions& gl = functions();
    const GLuint program = gl.CreateProgram();
    std::array<char, 2048> words{};
    const bool versioned = fragment.starts_with("#version");
    const std::pair<GLenum, std::string> parts[] = {
        {GL_VERTEX_SHADER, std::string(vertex_shader)},
        {GL_FRAGMENT_SHADER, (versioned ? "" : "#version 330\n") + std::string(fragment)}};
    for (const auto& [kind, text] : parts) {
        const GLuint shader = gl.CreateShader(kind);
        const char* source = text.c_str();
        gl.ShaderSource(shader, 1, &source, nullptr);
        gl.CompileShader(shader);
        GLint done = GL_FALSE;
        gl.GetShaderiv(shader, GL_COMPILE_STATUS, &done);
        if (done == GL_FALSE) gl.GetShaderInfoLog(shader, words.size(), nullptr, words.data());
        gl.AttachShader(program, shader);
        gl.DeleteShader(shader);  // the program keeps it
        if (done == GL_FALSE) {
            gl.DeleteProgram(program);
            return fail(fmt::format("the shader does not compile: {}", words.data()),
                        ErrorKind::invalid_input);
        }
    }
    gl.LinkProgram(program);
    GLint done = GL_FALSE;
    gl.GetProgramiv(program, GL_LINK_STATUS, &done);
    if (done == GL_FALSE) {
        gl.GetProgramInfoLog(program, words.size(), nullptr, words.data());
        gl.DeleteProgram(program);
        return fail(fmt::format("the shader does not link: {}", words.data()), ErrorKind::invalid_input);
    }
    return std::make_shared<GlShader>(program);
}

void GlDevice::prepare(const GlShader& shader, const std::vector<const Texture*>& inputs,
                       const Uniforms& uniforms) {
    const Functions& gl = functions();
    gl.UseProgram(shader.program());
    gl.BindVertexArray(vertices_);
    for (std::size_t i = 0; i < inputs.size(); ++i) {
        gl.ActiveTexture(GL_TEXTURE0 + static_cast<GLenum>(i));
        gl.BindTexture(GL_TEXTURE_2D, number(*inputs[i]));
        gl.Uniform1i(gl.GetUniformLocation(shader.program(), fmt::format("input{}", i).c_str()),
                     static_cast<GLint>(i));
    }
    for (const auto& [name, values] : uniforms) {
        const GLint at = gl.GetUniformLocation(shader.program(), name.c_str());
        switch (values.size()) {
            case 1: gl.Uniform1fv(at, 1, values.data()); break;
            case 2: gl.Uniform2fv(at, 1, values.data()); break;
            case 3: gl.Uniform3fv(at, 1, values.data()); break;
            default: gl.Uniform4fv(at, static_cast<GLsizei>(values.size() / 4), values.data()); break;
        }
    }
}

void GlDevice::clean_up(std::size_t inputs) {
    const Functions& gl = functions();
    for (std::size_t i = inputs; i-- > 0;) {
        gl.ActiveTexture(GL_TEXTURE0 + static_cast<GLenum>(i));
        gl.BindTexture(GL_TEXTURE_2D, 0);
    }
    gl.BindVertexArray(0);
    gl.UseProgram(0);
    gl.BindFramebuffer(GL_FRAMEBUFFER, 0);
}

Result<> GlDevice::draw(const Shader& shader, Texture& target, const std::vector<const Texture*>& inputs,
                        const Uniforms& uniforms) {
    QV_TRY(check());
    const Functions& gl = functions();
    bind(GL_DRAW_FRAMEBUFFER, target);
    gl.Viewport(0, 0, target.size().width, target.size().height);
    prepare(dynamic_cast<const GlShader&>(shader), inputs, uniforms);
    gl.DrawArrays(GL_TRIANGLES, 0, 3);
    clean_up(inputs.size());
    unbind();
    return {};
}

void GlDevice::flush() { functions().Flush(); }
void* GlDevice::function(const char* name) const { return reinterpret_cast<void*>(eglGetProcAddress(name)); }

}  // namespace gl
}  // namespace qv::platform
