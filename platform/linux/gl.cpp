#include "platform/linux/gl.h"

#include <fcntl.h>
#include <fmt/core.h>

#include <bit>
#include <cerrno>
#include <cstdlib>
#include <string_view>
#include <system_error>
#include <utility>

#include "base/text_parsing.h"

namespace qv::platform::gl {

namespace {

bool offers(const char* extensions, std::string_view wanted) {
    std::string_view rest = extensions ? extensions : "";
    while (!rest.empty()) {
        if (take_until(rest, ' ') == wanted) return true;
    }
    return false;
}

template <class Function>
void load(Function& function, const char* name) {
    function = reinterpret_cast<Function>(eglGetProcAddress(name));
}

}  // namespace

Error egl_error(std::string step) {
    const EGLint code = eglGetError();
    return Error(fmt::format("{} failed (EGL error {:#x})", step, code),
                 code == EGL_CONTEXT_LOST ? ErrorKind::closed : ErrorKind::other);
}

Result<std::shared_ptr<Group>> Group::get() {
    static auto& mutex = *new std::mutex;
    static auto& group = *new std::shared_ptr<Group>;
    std::lock_guard lock(mutex);
    if (group && !group->lost()) return group;
    // The driver keeps one connection for the display; only ending it allows a new one. What threads
    // still use of the old one lives until they let go.
    if (group) eglTerminate(group->display());
    group.reset();
    QV_TRY(group, open());
    return group;
}

Result<std::shared_ptr<Group>> Group::open() {
    const std::shared_ptr<Group> group(new Group);

    // With a display the driver may draw into its windows; without one it still draws into textures.
    const char* const abilities = eglQueryString(EGL_NO_DISPLAY, EGL_EXTENSIONS);
    const char* const name = std::getenv("DISPLAY");
    EGLDisplay display = EGL_NO_DISPLAY;
    if (name != nullptr && *name != '\0' && offers(abilities, "EGL_EXT_platform_x11"))
        display = eglGetPlatformDisplay(EGL_PLATFORM_X11_EXT, EGL_DEFAULT_DISPLAY, nullptr);
    if (display == EGL_NO_DISPLAY || eglInitialize(display, nullptr, nullptr) == EGL_FALSE) {
        if (!offers(abilities, "EGL_MESA_platform_surfaceless"))
            return fail("there is no driver for drawing", ErrorKind::unsupported);
        display = eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
        if (display == EGL_NO_DISPLAY || eglInitialize(display, nullptr, nullptr) == EGL_FALSE)
            return fail(egl_error("opening the graphics driver"));
    }
    group->display_ = display;
    const char* const extensions = eglQueryString(display, EGL_EXTENSIONS);
    for (const char* needed : {"EGL_KHR_surfaceless_context", "EGL_KHR_no_config_context"})
        if (!offers(extensions, needed))
            return fail(fmt::format("the graphics driver lacks {}", needed), ErrorKind::unsupported);

    QV_TRY(group->root_, group->create_context());
#define QV_GL_LOAD(name, type) load(group->functions_.name, "gl" #name);
    QV_GL_FUNCTIONS(QV_GL_LOAD)
#undef QV_GL_LOAD
    load(group->functions_.GetGraphicsResetStatus, "glGetGraphicsResetStatus");

    if (eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, group->root_) == EGL_FALSE)
        return fail(egl_error("using the graphics driver"));
    const auto text = [&](GLenum which) {
        const auto* known = reinterpret_cast<const char*>(group->functions_.GetString(which));
        return std::string(known ? known : "unknown");
    };
    group->name_ = text(GL_RENDERER);
    group->driver_ = text(GL_VERSION);
    group->software_ = group->name_.starts_with("llvmpipe") || group->name_.starts_with("softpipe");
    eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    return group;
}

// By EGL_EXT_device_query and EGL_EXT_device_drm_render_node.
Result<Descriptor> Group::open_render_node() const {
    PFNEGLQUERYDISPLAYATTRIBEXTPROC query_display = nullptr;
    PFNEGLQUERYDEVICESTRINGEXTPROC query_device = nullptr;
    load(query_display, "eglQueryDisplayAttribEXT");
    load(query_device, "eglQueryDeviceStringEXT");
    EGLAttrib attribute = 0;
    if (!query_display || !query_device || query_display(display_, EGL_DEVICE_EXT, &attribute) == EGL_FALSE)
        return fail("the driver names no device", ErrorKind::unsupported);
    const char* const path =
        query_device(std::bit_cast<EGLDeviceEXT>(attribute), EGL_DRM_RENDER_NODE_FILE_EXT);
    if (path == nullptr) return fail(name_ + " has no render node", ErrorKind::unsupported);
    Descriptor node(::open(path, O_RDWR | O_CLOEXEC));
    if (!node) return fail(fmt::format("{}: {}", path, std::generic_category().message(errno)));
    return node;
}

Result<EGLContext> Group::create_context() const {
    eglBindAPI(EGL_OPENGL_API);  // counts for the calling thread
    // A robust context (EGL 1.5), which reports a reset of the card; not every driver makes one.
    for (const EGLint reset : {EGL_LOSE_CONTEXT_ON_RESET, EGL_NO_RESET_NOTIFICATION}) {
        const EGLint wishes[] = {EGL_CONTEXT_MAJOR_VERSION,
                                 3,
                                 EGL_CONTEXT_MINOR_VERSION,
                                 3,
                                 EGL_CONTEXT_OPENGL_PROFILE_MASK,
                                 EGL_CONTEXT_OPENGL_CORE_PROFILE_BIT,
                                 EGL_CONTEXT_OPENGL_RESET_NOTIFICATION_STRATEGY,
                                 reset,
                                 EGL_NONE};
        const EGLContext context = eglCreateContext(display_, EGL_NO_CONFIG_KHR, root_, wishes);
        if (context != EGL_NO_CONTEXT) return context;
    }
    return fail(egl_error("making an OpenGL 3.3 context"));
}

EGLConfig Group::window_config(EGLint visual) const {
    const EGLint wishes[] = {EGL_SURFACE_TYPE, EGL_WINDOW_BIT, EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT, EGL_NONE};
    EGLint count = 0;
    if (eglChooseConfig(display_, wishes, nullptr, 0, &count) == EGL_FALSE) return nullptr;
    std::vector<EGLConfig> configs(static_cast<std::size_t>(count));
    eglChooseConfig(display_, wishes, configs.data(), count, &count);
    for (EGLConfig config : configs) {
        EGLint depth = 0;
        EGLint samples = 0;
        EGLint its_visual = 0;
        eglGetConfigAttrib(display_, config, EGL_NATIVE_VISUAL_ID, &its_visual);
        eglGetConfigAttrib(display_, config, EGL_DEPTH_SIZE, &depth);
        eglGetConfigAttrib(display_, config, EGL_SAMPLES, &samples);
        if (its_visual == visual && depth == 0 && samples == 0) return config;
    }
    return nullptr;
}

void Group::discard(GLuint texture) {
    std::lock_guard lock(discarded_mutex_);
    discarded_.push_back(texture);
}

std::vector<GLuint> Group::take_discarded() {
    std::lock_guard lock(discarded_mutex_);
    return std::exchange(discarded_, {});
}

}  // namespace qv::platform::gl
