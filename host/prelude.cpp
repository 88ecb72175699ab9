#include "host/prelude.h"

namespace qv::host {

const std::string_view prelude = R"js((function (call, modules, isPlugin, collectGarbage) {
    "use strict";

    // --- Native modules --------------------------------------------------------------------------

    const listeners = [];  // of each event, by its number

    function listen(table, event, listener) {
        if (typeof listener !== "function") throw new TypeError("a listener must be a function");
        const entry = { listener, listens: true };
        table[event] = [...(table[event] ?? []), entry];
        return () => {
            entry.listens = false;
            table[event] = table[event].filter((other) => other !== entry);
        };
    }

    function notify(table, event, payload) {
        for (const entry of table[event] ?? []) {
            try {
                if (entry.listens) entry.listener(payload);
            } catch (error) {
                report(error);
            }
        }
    }

    // What a plugin gets in place of a module that is not for it.
    function closedModule(name) {
        const refuse = () => {
            throw new Error(`native:${name} is the player's own`);
        };
        return new Proxy({}, { get: () => refuse });
    }

    const objects = new Map();

    function native(name) {
        if (objects.has(name)) return objects.get(name);
        const module = modules.find((candidate) => candidate.name === name);
        if (!module && isPlugin) return closedModule(name);
        if (!module) throw new Error(`there is no native module "${name}"`);
        const object = {
            on(event, listener) {
                const index = module.events.indexOf(event);
                if (index < 0) throw new Error(`native:${name} has no event "${event}"`);
                return listen(listeners, module.firstEvent + index, listener);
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

    // --- Errors ----------------------------------------------------------------------------------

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

    // What nobody caught. A plugin has no console, and ends.
    function report(error) {
        if (isPlugin) {
            native("isolate").fail(describe(error));
        } else {
            console.error(error);
        }
    }

    // --- Start -----------------------------------------------------------------------------------

    let started = false;
    let fault = null;

    // `main` is the script's whole text as one async function.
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

    // A plugin may have to wait for its store before it listens, and is asked as soon as it starts.
    const unheard = [];

    function tellUnheard() {
        while (unheard.length > 0 && listeners[unheard[0].event]?.length > 0) {
            const { event, payload } = unheard.shift();
            notify(listeners, event, payload);
        }
    }

    function deliverToPlugin(event, payload) {
        unheard.push({ event, payload });
        tellUnheard();
    }

    const forEngine = {
        describe,
        start,
        startFault,
        deliver: isPlugin ? deliverToPlugin : (event, payload) => notify(listeners, event, payload),
        unhandled: (promise, reason) => report(reason),
    };

    // --- All that a plugin has besides -----------------------------------------------------------

    // The engine's own compile on another thread, and would never answer here.
    function answerWebAssembly() {
        const { Module, Instance } = WebAssembly;
        WebAssembly.compile = async (bytes) => new Module(bytes);
        WebAssembly.instantiate = async (source, imports) => {
            if (source instanceof Module) return new Instance(source, imports);
            const module = new Module(source);
            return { module, instance: new Instance(module, imports) };
        };
    }

    if (isPlugin) {
        if (globalThis.WebAssembly) answerWebAssembly();  // none where no code may be compiled
        globalThis.plugin = Object.freeze({
            post: (value) => void native("isolate").post(value),
            on(event, listener) {
                const off = native("isolate").on(event, listener);
                (async () => {
                    await null;  // the script may first set what its listener needs
                    tellUnheard();
                })();
                return off;
            },
            fetch: (url, options) => native("isolate").fetch(String(url), options ?? {}),
        });
        return forEngine;
    }

    // --- Console ---------------------------------------------------------------------------------

    const script = native("script");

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

    // --- Isolates --------------------------------------------------------------------------------

    const running = new Map();  // by their numbers
    let lastIsolate = 0;

    // One step of putting a message together: see message_pieces.h. Members are defined, not assigned, so
    // that "__proto__" is a key like any other.
    function assemble(stack, step, value) {
        if (step === "push") return stack.push(value);
        if (step === "item") value = [stack.pop()];
        if (step === "member") value = Object.fromEntries([stack.splice(-2)]);
        const top = stack.at(-1);
        if (typeof top === "string") {
            stack[stack.length - 1] = top + value;
        } else if (Array.isArray(top)) {
            top.push(...value);
        } else {
            Object.defineProperties(top, Object.getOwnPropertyDescriptors(value));
        }
    }

    // The engine frees texts long after it has found them dead: left to itself, it would keep a dozen large
    // messages. So before the next one begins, those before are collected, once they come to about 4 MiB.
    const maxUncollectedPieces = 128;
    let uncollectedPieces = 0;

    function collectEarlierMessages() {
        if (uncollectedPieces < maxUncollectedPieces) return;
        uncollectedPieces = 0;
        collectGarbage();
    }

    function listenToIsolates(host) {
        host.on("piece", ([number, step, value]) => {
            host.pieceTaken(number);
            const { events, stack, stopped } = running.get(number);
            if (stopped) return;
            if (step === "whole") {
                notify(events, "message", value);
            } else if (step === "done") {
                notify(events, "message", stack.pop());
            } else {
                if (stack.length === 0) collectEarlierMessages();
                ++uncollectedPieces;
                assemble(stack, step, value);
            }
        });
        host.on("end", ([number, error]) => {
            host.endTaken(number);
            const { events, stopped } = running.get(number);
            running.delete(number);
            notify(events, "end", { error: stopped ? null : error });
        });
    }

    function startIsolate(name, main) {
        const host = native("isolates");
        if (lastIsolate === 0) listenToIsolates(host);
        const number = ++lastIsolate;
        host.start(name, main, number);
        const isolate = { events: {}, stack: [], stopped: false };
        running.set(number, isolate);
        return Object.freeze({
            post: (value) => void host.post(value, number),
            stop() {
                isolate.stopped = true;
                host.stop(number);
            },
            on(event, listener) {
                if (event !== "message" && event !== "end") throw new Error(`an isolate has no event "${event}"`);
                return listen(isolate.events, event, listener);
            },
        });
    }

    globalThis.isolates = Object.freeze({ start: startIsolate });

    return forEngine;
}))js";

}  // namespace qv::host
