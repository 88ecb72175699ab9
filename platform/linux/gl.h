// OpenGL's functions, loaded by hand, and the group of contexts that share their textures. For platform/linux
// only; the only file that includes the headers of OpenGL and EGL.
#pragma once

#define EGL_NO_X11  // EGL's headers would bring in Xlib's, which name things Bool, None and Status
#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <GL/glcorearb.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/result.h"
#include "platform/descriptor.h"

#define QV_GL_FUNCTIONS(X)                        \
    X(ActiveTexture, ACTIVETEXTURE)               \
    X(AttachShader, ATTACHSHADER)                 \
    X(BindFramebuffer, BINDFRAMEBUFFER)           \
    X(BindTexture, BINDTEXTURE)                   \
    X(BindVertexArray, BINDVERTEXARRAY)           \
    X(BlendFuncSeparate, BLENDFUNCSEPARATE)       \
    X(BlitFramebuffer, BLITFRAMEBUFFER)           \
    X(Clear, CLEAR)                               \
    X(ClearColor, CLEARCOLOR)                     \
    X(CompileShader, COMPILESHADER)               \
    X(CreateProgram, CREATEPROGRAM)               \
    X(CreateShader, CREATESHADER)                 \
    X(DeleteFramebuffers, DELETEFRAMEBUFFERS)     \
    X(DeleteProgram, DELETEPROGRAM)               \
    X(DeleteShader, DELETESHADER)                 \
    X(DeleteTextures, DELETETEXTURES)             \
    X(Disable, DISABLE)                           \
    X(DrawArrays, DRAWARRAYS)                     \
    X(DrawBuffer, DRAWBUFFER)                     \
    X(ReadBuffer, READBUFFER)                     \
    X(Enable, ENABLE)                             \
    X(Finish, FINISH)                             \
    X(Flush, FLUSH)                               \
    X(FramebufferTexture2D, FRAMEBUFFERTEXTURE2D) \
    X(GenFramebuffers, GENFRAMEBUFFERS)           \
    X(GenTextures, GENTEXTURES)                   \
    X(GenVertexArrays, GENVERTEXARRAYS)           \
    X(GetError, GETERROR)                         \
    X(GetProgramInfoLog, GETPROGRAMINFOLOG)       \
    X(GetProgramiv, GETPROGRAMIV)                 \
    X(GetShaderInfoLog, GETSHADERINFOLOG)         \
    X(GetShaderiv, GETSHADERIV)                   \
    X(GetString, GETSTRING)                       \
    X(GetUniformLocation, GETUNIFORMLOCATION)     \
    X(LinkProgram, LINKPROGRAM)                   \
    X(PixelStorei, PIXELSTOREI)                   \
    X(ReadPixels, READPIXELS)                     \
    X(Scissor, SCISSOR)                           \
    X(ShaderSource, SHADERSOURCE)                 \
    X(TexImage2D, TEXIMAGE2D)                     \
    X(TexParameteri, TEXPARAMETERI)               \
    X(TexSubImage2D, TEXSUBIMAGE2D)               \
    X(Uniform1fv, UNIFORM1FV)                     \
    X(Uniform1i, UNIFORM1I)                       \
    X(Uniform2fv, UNIFORM2FV)                     \
    X(Uniform3fv, UNIFORM3FV)                     \
    X(Uniform4fv, UNIFORM4FV)                     \
    X(UseProgram, USEPROGRAM)                     \
    X(Viewport, VIEWPORT)

namespace qv::platform::gl {

struct Functions {
#define QV_GL_MEMBER(name, type) PFNGL##type##PROC name = nullptr;
    QV_GL_FUNCTIONS(QV_GL_MEMBER)
#undef QV_GL_MEMBER
    PFNGLGETGRAPHICSRESETSTATUSPROC GetGraphicsResetStatus =
        nullptr;  // null where the driver cannot report resets
};

// The display connection, and one context that no thread uses: all others share their textures with it.
class Group {
public:
    // The process's group. Opens it at the first call, and a new one after the old was lost.
    static Result<std::shared_ptr<Group>> get();
    Group(const Group&) = delete;
    Group& operator=(const Group&) = delete;

    EGLDisplay display() const { return display_; }
    const Functions& functions() const { return functions_; }
    const std::string& name() const { return name_; }
    const std::string& driver() const { return driver_; }
    bool software() const { return software_; }
    Result<Descriptor> open_render_node() const;
    // A context that shares with all others, not bound to any thread.
    Result<EGLContext> create_context() const;
    // Whether windows can be drawn into, and with which configuration.
    EGLConfig window_config(EGLint visual) const;

    bool lost() const { return lost_.load(std::memory_order_relaxed); }
    // From now on every device of the group fails, and `get` opens a new group.
    void lose() { lost_.store(true, std::memory_order_relaxed); }

    // Textures that nobody holds any more wait here for a thread that has a context.
    void discard(GLuint texture);
    std::vector<GLuint> take_discarded();

private:
    Group() = default;
    static Result<std::shared_ptr<Group>> open();

    EGLDisplay display_ = EGL_NO_DISPLAY;
    EGLContext root_ = EGL_NO_CONTEXT;
    Functions functions_;
    std::string name_;
    std::string driver_;
    bool software_ = false;
    std::atomic<bool> lost_{false};
    std::mutex discarded_mutex_;
    std::vector<GLuint> discarded_;
};

// What EGL says about its last failure on this thread.
Error egl_error(std::string step);

}  // namespace qv::platform::gl
