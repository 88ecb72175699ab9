// Plays the film on the command line with the best subtitle that OpenSubtitles has for it.
//
//     QVUI_PAYLOAD=interface/examples/subtitles.js build/release/quorvane2 film.mkv
//
// It needs an API key in the data folder's "opensubtitles.key". A few downloads a day work without signing in.
const language = "en";

const mpv = native("mpv");
const subtitles = native("subtitles");

// Makes a promise of a command that answers with the event "done".
let lastId = 0;
function request(command, ...values) {
    const id = ++lastId;
    return new Promise((resolve, reject) => {
        const off = subtitles.on("done", (reply) => {
            if (reply.id !== id) return;
            off();
            reply.ok ? resolve(reply.value) : reject(new Error(reply.error));
        });
        subtitles[command](id, ...values);
    });
}

// One made for this very file; then one by a person; then the most popular.
function better(a, b) {
    return b.hashMatch - a.hashMatch || a.machineTranslated - b.machineTranslated || b.downloads - a.downloads;
}

async function fetchSubtitle(film) {
    const address = film.includes("://") ? film.split(/[?#]/)[0] : film;  // a link's query may hold a key
    const name = address.split("/").pop().replace(/\.[^.]*$/, "");
    const { results } = await request("subsSearch", { path: film, text: name, languages: [language] });
    if (results.length === 0) throw new Error("none was found");
    const { path } = await request("subsDownload", results.sort(better)[0].file, film, language);
    return path;
}

const [film] = mpv.takePendingFiles();
if (!film) throw new Error("name a film on the command line");

const fillWindow = ({ width, height }) => ui.place("video", { x: 0, y: 0, width, height });
mpv.init([["keep-open", true]], []);
ui.on("resize", fillWindow);
fillWindow(ui.size());

const loaded = new Promise((done) => mpv.on("event", ({ event }) => event === "file-loaded" && done()));
mpv.command("loadfile", [film]);
try {
    const path = await fetchSubtitle(film);
    await loaded;
    mpv.command("sub-add", [path, "cached"]);  // mpv may have found it beside the film already
    console.log(`Showing ${mpv.getProperty("current-tracks/sub/external-filename", "string")}`);
} catch (error) {
    console.error(`No subtitle: ${error.message}`);
}
