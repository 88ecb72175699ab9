// Sends the file on the command line to the first Chromecast receiver or DLNA renderer found, and prints its
// state until the film is over. Closing the window stops it.
//
//     QVUI_PAYLOAD=interface/examples/cast.js build/release/quorvane2 film.mp4
const cast = native("cast");
const sleep = (ms) => new Promise((done) => setTimeout(done, ms));

// Commands that take their time are given a number, and answer by the event "done" with that number.
let lastId = 0;
function ask(command, ...values) {
    const own = ++lastId;
    return new Promise((resolve, reject) => {
        const off = cast.on("done", ({ id, ok, value, error }) => {
            if (id !== own) return;
            off();
            ok ? resolve(value) : reject(new Error(error));
        });
        cast[command](own, ...values);
    });
}

// What differs between the two kinds of receiver.
const chromecast = {
    devices: () => cast.castDevices().filter(({ video }) => video !== false),
    connect: (device) => cast.castConnect(device),
    status: () => cast.castStatus(),
    load: (path, title) => ask("castLoad", path, 0, title, false, null),
    target: "hls",
    loadConverted: (title) => ask("castLoadConverted", 0, title, false),
};
const dlna = {
    devices: () => cast.dlnaDevices(),
    connect: (device) => cast.dlnaConnect(device),
    status: () => cast.dlnaStatus(),
    load: (path, title) => ask("dlnaLoad", path, 0, title, false, null),
    target: "ts",
    loadConverted: (title) => ask("dlnaLoadConverted", title, false),
};

// Resolves to the kind of the receiver.
async function connectToFirst() {
    cast.castDiscoverStart([]);
    cast.dlnaDiscoverStart([]);
    for (let waited = 0; waited < 30000; waited += 100) {
        for (const kind of [chromecast, dlna]) {
            const [device] = kind.devices();
            if (!device) continue;
            cast.castDiscoverStop();
            cast.dlnaDiscoverStop();
            kind.connect(device);
            return kind;
        }
        await sleep(100);
    }
    throw new Error("No receiver was found.");
}

// Resolves to the last status.
async function follow(kind) {
    for (let shown; ; await sleep(250)) {
        const status = kind.status();
        if (status.state !== shown) console.log(`${status.device}: ${(shown = status.state)}`);
        if (["ended", "stopped", "error"].includes(status.state)) return status;
    }
}

// Once a load is done, the status tells of it. A renderer may refuse it at once.
async function play(kind, load) {
    try {
        await load;
    } catch (error) {
        if (!error.message.startsWith("refused:")) throw error;
        return kind.status();
    }
    return follow(kind);
}

try {
    const [path] = native("mpv").takePendingFiles();
    if (!path) throw new Error("Name a file to cast.");
    const title = path.split("/").pop();
    const kind = await connectToFirst();

    let { error } = await play(kind, kind.load(path, title));
    if (error === "load_failed") {
        console.log("The receiver cannot play it as it is: converting.");
        await ask("castConvertStart", { path, target: kind.target });
        ({ error } = await play(kind, kind.loadConverted(title)));
        error ??= cast.castConvertStatus().error;
    }
    if (error) console.error(error);
} catch (error) {
    console.error(error.message);
}
ui.close();
