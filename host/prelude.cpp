#include "host/prelude.h"

namespace qv::host {

const std::string_view prelude = R"js((function (call, modules, isPlugin) {
    "use strict";

    // --- Native modules --------------------------------------------------------------------------

    const listeners = [];  // of each event, by its number

    function listen(event, listener) {
        if (typeof listener !== "function") throw new TypeError("a listener must be a function");
        const entry = { listener, listens: true };
        listeners[event] = [...(listeners[event] ?? []), entry];
        return () => {
            entry.listens = false;
            listeners[event] = listeners[event].filter((other) => other !== entry);
        };
    }

    function deliver(event, payload) {
        for (const entry of listeners[event] ?? []) {
            try {
                if (entry.listens) entry.listener(payload);
            } catch (error) {
                report(error);
            }
        }
    }

    const objects = new Map();

    function native(name) {
        if (objects.has(name)) return objects.get(name);
        const module = modules.find((candidate) => candidate.name === name);
        if (!module) throw new Error(`there is no native module "${name}"`);
        const object = {
            on(event, listener) {
                const index = module.events.indexOf(event);
                if (index < 0 || isPlugin) throw new Error(`native:${name} has no event "${event}"`);
                return listen(module.firstEvent + index, listener);
            },
        };
        module.commands.forEach((command, index) => {
            const number = module.firstCommand + index;
            object[command] = (...values) => call(number, ...values);
        });
        objects.set(name, Object.freeze(object));
        return object;
    }

    globalThis.native = native;
    if (isPlugin) return { describe };

    // --- Console ---------------------------------------------------------------------------------

    const script = native("script");

    // "interface.js:12: TypeError: …", from the innermost stack frame that has a file.
    function describe(error) {
        try {
            const frame = /@(.+:\d+):\d+$/m.exec(error?.stack ?? "");
            const location = frame ? frame[1] : error?.sourceURL ? `${error.sourceURL}:${error.line}` : "";
            return location ? `${location}: ${error}` : String(error);
        } catch {
            return "an error that cannot be shown";  // anything can be thrown
        }
    }

    function show(value) {
        if (value instanceof Error) return describe(value);
        if (ArrayBuffer.isView(value)) return `${value.constructor.name}(${value.length})`;
        if (value === null || typeof value !== "object") return String(value);
        try {
            return JSON.stringify(value);
        } catch {
            return String(value);
        }
    }

    function report(error) {
        console.error(error);
    }

    globalThis.console = {
        log: (...values) => script.print(values.map(show).join(" ")),
        error: (...values) => script.printError(values.map(show).join(" ")),
    };

    // --- Time ------------------------------------------------------------------------------------

    const timers = new Map();
    let lastTimer = 0;

    function startTimer(listener, delay, repeats, values) {
        if (typeof listener !== "function") throw new TypeError("a timer needs a function");
        const id = ++lastTimer;
        delay = Math.max(Number(delay) || 0, repeats ? 1 : 0);
        timers.set(id, { listener, delay, repeats, values });
        script.startTimer(id, delay);
        return id;
    }

    function stopTimer(id) {
        if (timers.delete(id)) script.stopTimer(id);
    }

    script.on("timer", (id) => {
        const { listener, delay, repeats, values } = timers.get(id);
        if (repeats) {
            script.startTimer(id, delay);
        } else {
            timers.delete(id);
        }
        listener(...values);
    });

    globalThis.setTimeout = (listener, delay, ...values) => startTimer(listener, delay, false, values);
    globalThis.setInterval = (listener, delay, ...values) => startTimer(listener, delay, true, values);
    globalThis.clearTimeout = stopTimer;
    globalThis.clearInterval = stopTimer;
    globalThis.performance = { now: () => script.now() };
    globalThis.queueMicrotask = (task) => {
        if (typeof task !== "function") throw new TypeError("a microtask must be a function");
        Promise.resolve().then(() => {
            try {
                task();
            } catch (error) {
                report(error);
            }
        });
    };

    // --- Window and storage ----------------------------------------------------------------------

    globalThis.ui = native("ui");

    const storage = native("storage");
    globalThis.localStorage = {
        getItem: (key) => storage.get(String(key)),
        setItem: (key, value) => storage.set(String(key), String(value)),
        removeItem: (key) => storage.remove(String(key)),
    };

    // --- Start -----------------------------------------------------------------------------------

    let started = false;
    let fault = null;

    // `main` is the interface's whole text as one async function.
    function start(main) {
        main().catch((error) => {
            if (started) {
                report(error);
            } else {
                fault = describe(error);
            }
        });
    }

    // Asked once `main` waits or has ended: why it failed before that, or null.
    function startFault() {
        started = true;
        return fault;
    }

    return { describe, deliver, start, startFault, unhandled: (promise, reason) => report(reason) };
}))js";

}  // namespace qv::host
