#include "host/script_engine.h"

#include <JavaScriptCore/JavaScript.h>
#include <jsc/jsc.h>

#include <algorithm>
#include <cmath>
#include <exception>
#include <map>
#include <mutex>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "base/text.h"
#include "host/prelude.h"
#include "platform/files.h"
#include "platform/heap.h"

// The engine exports this and its headers leave it out. Without it nothing is lost but the reports on
// rejected promises that nobody handles.
extern "C" __attribute__((weak)) void JSGlobalContextSetUnhandledRejectionCallback(JSGlobalContextRef,
                                                                                   JSObjectRef, JSValueRef*);
// Likewise. JSGarbageCollect is only a hint, and frees nothing in a thread without the engine's own loop.
extern "C" __attribute__((weak)) void JSSynchronousGarbageCollectForDebugging(JSContextRef);
// Likewise: how long the thread that returns free memory to the system sleeps before it ends.
extern "C" __attribute__((weak)) double pas_scavenger_deep_sleep_timeout_in_milliseconds;

namespace qv::host {
namespace {

class ScriptText {
public:
    explicit ScriptText(const std::string& utf8) : text_(JSStringCreateWithUTF8CString(utf8.c_str())) {
        if (utf8.empty() || JSStringGetLength(text_) > 0) return;
        // The engine makes nothing at all of a text that is not quite UTF-8.
        JSStringRelease(std::exchange(text_, JSStringCreateWithUTF8CString(lossy_utf8(utf8).c_str())));
    }
    explicit ScriptText(JSStringRef owned) : text_(owned) {}
    ~ScriptText() {
        if (text_) JSStringRelease(text_);
    }
    ScriptText(const ScriptText&) = delete;
    ScriptText& operator=(const ScriptText&) = delete;

    operator JSStringRef() const { return text_; }

    std::string utf8() const {
        const std::size_t length = JSStringGetLength(text_);
        std::string text(JSStringGetMaximumUTF8CStringSize(text_), '\0');
        text.resize(std::max<std::size_t>(JSStringGetUTF8CString(text_, text.data(), text.size()), 1) - 1);
        // The engine stops at half a surrogate pair. Only plain letters are known to be complete.
        const bool plain = std::ranges::all_of(text, [](char c) { return static_cast<signed char>(c) >= 0; });
        if (plain && text.size() == length) return text;
        return decode_utf16le(
            {reinterpret_cast<const std::uint8_t*>(JSStringGetCharactersPtr(text_)), length * 2});
    }

private:
    JSStringRef text_;
};

// --- From the program to the script --------------------------------------------------------------

JSValueRef make_bytes(JSContextRef context, Bytes bytes) {
    if (bytes.empty()) return JSObjectMakeTypedArray(context, kJSTypedArrayTypeUint8Array, 0, nullptr);
    auto kept = std::make_unique<Bytes>(std::move(bytes));
    std::uint8_t* data = kept->data();
    const std::size_t size = kept->size();
    const auto release = [](void*, void* owner) {
        std::unique_ptr<Bytes>(static_cast<Bytes*>(owner)).reset();
    };
    return JSObjectMakeTypedArrayWithBytesNoCopy(context, kJSTypedArrayTypeUint8Array, data, size, release,
                                                 kept.release(), nullptr);
}

// JSON text has no bytes. They are taken out before and put back after, each at the end of its path.
struct TakenBytes {
    std::vector<std::string> path;
    Bytes bytes;
};

void take_bytes(Json& value, std::vector<std::string>& path, std::vector<TakenBytes>& taken) {
    if (value.is_bytes()) {
        taken.push_back({path, std::move(value.bytes())});
        value = nullptr;
    } else if (value.is_array()) {
        for (std::size_t index = 0; Json & item : value.array()) {
            if (item.is_bytes() || item.is_array() || item.is_object()) {
                path.push_back(std::to_string(index));
                take_bytes(item, path, taken);
                path.pop_back();
            }
            ++index;
        }
    } else if (value.is_object()) {
        for (JsonMember& member : value.object()) {
            if (member.value.is_bytes() || member.value.is_array() || member.value.is_object()) {
                path.push_back(member.key);
                take_bytes(member.value, path, taken);
                path.pop_back();
            }
        }
    }
}

void put_back(JSContextRef context, JSValueRef root, TakenBytes taken) {
    JSObjectRef holder = JSValueToObject(context, root, nullptr);
    for (std::size_t step = 0; step + 1 < taken.path.size(); ++step) {
        holder = JSValueToObject(
            context, JSObjectGetProperty(context, holder, ScriptText(taken.path[step]), nullptr), nullptr);
    }
    JSObjectSetProperty(context, holder, ScriptText(taken.path.back()),
                        make_bytes(context, std::move(taken.bytes)), kJSPropertyAttributeNone, nullptr);
}

JSValueRef to_script(JSContextRef context, Json value) {
    if (value.is_null()) return JSValueMakeNull(context);
    if (value.is_bool()) return JSValueMakeBoolean(context, value.boolean());
    if (value.is_number()) return JSValueMakeNumber(context, *value.as_f64());
    if (value.is_bytes()) return make_bytes(context, std::move(value.bytes()));
    // The engine reads JSON text faster than it takes an object member by member.
    std::vector<std::string> path;
    std::vector<TakenBytes> taken;
    take_bytes(value, path, taken);
    JSValueRef made = JSValueMakeFromJSONString(context, ScriptText(write_json(value)));
    for (TakenBytes& bytes : taken) put_back(context, made, std::move(bytes));
    return made;
}

JSValueRef make_error(JSContextRef context, const std::string& message) {
    const JSValueRef text = to_script(context, message);
    return JSObjectMakeError(context, 1, &text, nullptr);
}

// --- From the script to the program --------------------------------------------------------------

Json from_number(double number) {
    constexpr double two_to_63 = 9223372036854775808.0;
    if (number == std::trunc(number)) {
        if (number >= -two_to_63 && number < two_to_63) return static_cast<std::int64_t>(number);
        if (number > 0 && number < 2 * two_to_63) return static_cast<std::uint64_t>(number);
    }
    return number;
}

// Reads an argument. `thrown` is set when the value itself threw an exception while it was read.
Result<Json> from_script(JSContextRef context, JSValueRef value, JSValueRef& thrown) {
    switch (JSValueGetType(context, value)) {
        case kJSTypeUndefined:
        case kJSTypeNull: return Json();
        case kJSTypeBoolean: return JSValueToBoolean(context, value);
        case kJSTypeNumber: return from_number(JSValueToNumber(context, value, nullptr));
        case kJSTypeString: return ScriptText(JSValueToStringCopy(context, value, nullptr)).utf8();
        default: break;
    }
    const JSTypedArrayType array = JSValueGetTypedArrayType(context, value, nullptr);
    if (array == kJSTypedArrayTypeUint8Array || array == kJSTypedArrayTypeArrayBuffer) {
        JSObjectRef object = JSValueToObject(context, value, nullptr);
        const bool whole = array == kJSTypedArrayTypeArrayBuffer;
        const auto* data =
            static_cast<const std::uint8_t*>(whole ? JSObjectGetArrayBufferBytesPtr(context, object, nullptr)
                                                   : JSObjectGetTypedArrayBytesPtr(context, object, nullptr));
        const std::size_t offset = whole ? 0 : JSObjectGetTypedArrayByteOffset(context, object, nullptr);
        const std::size_t size = whole ? JSObjectGetArrayBufferByteLength(context, object, nullptr)
                                       : JSObjectGetTypedArrayByteLength(context, object, nullptr);
        if (size == 0) return Bytes();
        return Bytes(data + offset, data + offset + size);
    }
    const ScriptText json(JSValueCreateJSONString(context, value, 0, &thrown));
    if (thrown) return fail("the value threw an exception");
    if (!json) return fail("invalid type: function, expected a value");
    return parse_json(json.utf8());
}

JSValueRef collect_garbage(JSContextRef context, JSObjectRef, JSObjectRef, std::size_t, const JSValueRef[],
                           JSValueRef*) {
    if (JSSynchronousGarbageCollectForDebugging) JSSynchronousGarbageCollectForDebugging(context);
    return JSValueMakeUndefined(context);
}

}  // namespace

Result<Json> run_command(const ModuleTable::Entry& command, Command::Job& work) {
    try {
        return work();
    } catch (const std::exception& problem) {
        return fail(fmt::format("{} panicked: {}", command.name(), problem.what()));
    } catch (...) {
        return fail(fmt::format("{} panicked: a panic", command.name()));
    }
}

// --- The engine ----------------------------------------------------------------------------------

struct ScriptEngine::Insides {
    struct Promise {
        JSObjectRef fulfil;
        JSObjectRef reject;
    };

    std::shared_ptr<const ModuleTable> modules;
    StartBody start_body;
    Caller caller;
    JSGlobalContextRef global = JSGlobalContextCreate(nullptr);
    JSClassRef door = nullptr;
    JSObjectRef prelude_functions = nullptr;
    JSObjectRef deliver = nullptr;
    std::map<std::uint64_t, Promise> promises;
    std::uint64_t last_promise = 0;

    void run_prelude();
    JSObjectRef prelude_function(const char* name) const;
    std::string describe(JSValueRef error) const;

    // The script's only way out: call(number of the command, arguments …).
    static JSValueRef call(JSContextRef context, JSObjectRef function, JSObjectRef, std::size_t count,
                           const JSValueRef values[], JSValueRef* exception);
    JSValueRef call_body(const ModuleTable::Entry& command, Command::Job work);
};

JSValueRef ScriptEngine::Insides::call(JSContextRef context, JSObjectRef function, JSObjectRef,
                                       std::size_t count, const JSValueRef values[], JSValueRef* exception) {
    auto& engine = *static_cast<Insides*>(JSObjectGetPrivate(function));
    const auto refuse = [&](const std::string& message) {
        *exception = make_error(context, message);
        return JSValueMakeUndefined(context);
    };

    const double number = count > 0 ? JSValueToNumber(context, values[0], nullptr) : -1;
    const ModuleTable::Entry* command =
        number >= 0 ? engine.modules->command(static_cast<std::size_t>(number)) : nullptr;
    if (!command) return refuse("there is no such command");

    JSValueRef thrown = nullptr;
    const std::function<Result<Json>(int)> argument = [&](int index) -> Result<Json> {
        const std::size_t position = static_cast<std::size_t>(index) + 1;
        if (position >= count) return Json();
        Result<Json> read = from_script(context, values[position], thrown);
        if (!read) return fail(detail::argument_error(index, read.error()));
        return read;
    };
    Result<Command::Job> work = command->command->prepare(engine.caller, argument);
    if (thrown) {
        *exception = thrown;
        return JSValueMakeUndefined(context);
    }
    if (!work) return refuse(fmt::format("{}: {}", command->name(), work.error().message()));
    if (command->command->kind == CommandKind::by_promise) {
        return engine.call_body(*command, *std::move(work));
    }
    Result<Json> answer = run_command(*command, *work);
    if (!answer) return refuse(answer.error().message());
    return to_script(context, *std::move(answer));
}

JSValueRef ScriptEngine::Insides::call_body(const ModuleTable::Entry& command, Command::Job work) {
    Promise made{nullptr, nullptr};
    JSObjectRef promise = JSObjectMakeDeferredPromise(global, &made.fulfil, &made.reject, nullptr);
    JSValueProtect(global, made.fulfil);
    JSValueProtect(global, made.reject);
    promises.emplace(++last_promise, made);
    start_body(command, std::move(work), last_promise);
    return promise;
}

void ScriptEngine::Insides::run_prelude() {
    // Its place in the engine's name for functions without a file keeps the prelude out of error locations.
    JSValueRef equip =
        JSEvaluateScript(global, ScriptText(std::string(prelude)), nullptr, nullptr, 1, nullptr);
    const JSValueRef values[] = {JSObjectMake(global, door, this), to_script(global, modules->describe()),
                                 JSValueMakeBoolean(global, caller.is_plugin()),
                                 JSObjectMakeFunctionWithCallback(global, nullptr, collect_garbage)};
    JSValueRef functions = JSObjectCallAsFunction(global, JSValueToObject(global, equip, nullptr), nullptr,
                                                  std::size(values), values, nullptr);
    prelude_functions = JSValueToObject(global, functions, nullptr);
    JSValueProtect(global, prelude_functions);
}

JSObjectRef ScriptEngine::Insides::prelude_function(const char* name) const {
    return JSValueToObject(global, JSObjectGetProperty(global, prelude_functions, ScriptText(name), nullptr),
                           nullptr);
}

std::string ScriptEngine::Insides::describe(JSValueRef error) const {
    JSValueRef text =
        JSObjectCallAsFunction(global, prelude_function("describe"), nullptr, 1, &error, nullptr);
    if (!text) return "an error that cannot be shown";
    return ScriptText(JSValueToStringCopy(global, text, nullptr)).utf8();
}

Result<> ScriptEngine::check_system() {
    if (!platform::path_exists("/dev/urandom"))
        return fail("the script engine needs /dev/urandom, which this system does not have");
    // Its objects get 4 GiB and its compiled code 1 GiB, whatever the script needs of it.
    constexpr std::size_t reserved = std::size_t{5632} << 20;
    if (platform::can_reserve_address_space(reserved)) return {};
    return fail(
        "the script engine needs 5.5 GB of address space, and a limit on this process leaves less "
        "(see `ulimit -v` and `ulimit -d`)");
}

void ScriptEngine::make_do_with_one_thread() {
    static std::once_flag once;  // the options cannot be written any more once there is an engine
    std::call_once(once, [] {
        jsc_options_set_boolean("useConcurrentGC", FALSE);
        jsc_options_set_uint("numberOfGCMarkers", 1);
        jsc_options_set_boolean("useConcurrentJIT", FALSE);
        jsc_options_set_boolean(JSC_OPTIONS_USE_DFG, FALSE);  // optimizing would hold the script up
        jsc_options_set_boolean("useWasm", FALSE);            // its compiler starts threads of its own
        if (&pas_scavenger_deep_sleep_timeout_in_milliseconds) {
            pas_scavenger_deep_sleep_timeout_in_milliseconds = 365.0 * 24 * 3600 * 1000;
        }
    });
}

ScriptEngine::ScriptEngine(std::shared_ptr<const ModuleTable> modules, StartBody start_body, Caller caller)
    : insides_(std::make_unique<Insides>()) {
    insides_->modules = std::move(modules);
    insides_->start_body = std::move(start_body);
    insides_->caller = std::move(caller);
    JSClassDefinition door = kJSClassDefinitionEmpty;
    door.className = "Function";
    door.callAsFunction = &Insides::call;
    insides_->door = JSClassCreate(&door);

    insides_->run_prelude();
    insides_->deliver = insides_->prelude_function("deliver");
    if (JSGlobalContextSetUnhandledRejectionCallback) {
        JSGlobalContextSetUnhandledRejectionCallback(insides_->global,
                                                     insides_->prelude_function("unhandled"), nullptr);
    }
}

ScriptEngine::~ScriptEngine() {
    JSGlobalContextRelease(insides_->global);
    JSClassRelease(insides_->door);
}

Result<> ScriptEngine::run(std::string_view text, const std::string& file) {
    JSContextRef context = insides_->global;
    // As one asynchronous function the text may wait at its outermost level.
    const ScriptText main(fmt::format("(async () => {{{}\n}})", text));
    JSValueRef exception = nullptr;
    JSValueRef function = JSEvaluateScript(context, main, nullptr, ScriptText(file), 1, &exception);
    if (exception) return fail(insides_->describe(exception));
    JSObjectCallAsFunction(context, insides_->prelude_function("start"), nullptr, 1, &function, nullptr);
    JSValueRef fault = JSObjectCallAsFunction(context, insides_->prelude_function("startFault"), nullptr, 0,
                                              nullptr, nullptr);
    if (JSValueIsString(context, fault)) {
        return fail(ScriptText(JSValueToStringCopy(context, fault, nullptr)).utf8());
    }
    return {};
}

void ScriptEngine::deliver(std::size_t event, Json payload) {
    JSContextRef context = insides_->global;
    const JSValueRef values[] = {JSValueMakeNumber(context, static_cast<double>(event)),
                                 to_script(context, std::move(payload))};
    JSObjectCallAsFunction(context, insides_->deliver, nullptr, std::size(values), values, nullptr);
}

void ScriptEngine::settle(std::uint64_t call, Result<Json> answer) {
    const auto found = insides_->promises.find(call);
    const Insides::Promise promise = found->second;
    insides_->promises.erase(found);
    JSContextRef context = insides_->global;
    const JSObjectRef settle = answer ? promise.fulfil : promise.reject;
    const JSValueRef value =
        answer ? to_script(context, *std::move(answer)) : make_error(context, answer.error().message());
    JSObjectCallAsFunction(context, settle, nullptr, 1, &value, nullptr);
    JSValueUnprotect(context, promise.fulfil);
    JSValueUnprotect(context, promise.reject);
}

}  // namespace qv::host
