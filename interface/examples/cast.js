// Sends the file on the command line to the first receiver found, and prints the receiver's state until the
// film is over. Closing the window stops it.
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

async function findReceiver() {
    cast.castDiscoverStart([]);
    for (let waited = 0; waited < 30000; waited += 100) {
        const receiver = cast.castDevices().find(({ video }) => video !== false);
        if (receiver) {
            cast.castDiscoverStop();
            return receiver;
        }
        await sleep(100);
    }
    throw new Error("No receiver was found.");
}

// Resolves to the last status.
async function follow() {
    for (let shown; ; await sleep(250)) {
        const status = cast.castStatus();
        if (status.state !== shown) console.log(`${status.device}: ${(shown = status.state)}`);
        if (["ended", "stopped", "error"].includes(status.state)) return status;
    }
}

// A load is done when the session has it; its state follows a moment later.
async function play(command, ...values) {
    await ask(command, ...values);
    await sleep(250);
    return follow();
}

try {
    const [path] = native("mpv").takePendingFiles();
    if (!path) throw new Error("Name a file to cast.");
    const title = path.split("/").pop();
    cast.castConnect(await findReceiver());

    let { error } = await play("castLoad", path, 0, title, false, null);
    if (error === "load_failed") {
        console.log("The receiver cannot play it as it is: converting.");
        await ask("castConvertStart", { path, target: "hls" });
        ({ error } = await play("castLoadConverted", 0, title, false));
    }
    if (error) console.error(error);
} catch (error) {
    console.error(error.message);
}
ui.close();
