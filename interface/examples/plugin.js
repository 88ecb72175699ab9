// Installs the plugin on the command line, grants what it asks for, runs it and prints its first answer.
//
//     QVUI_PAYLOAD=interface/examples/plugin.js build/release/quorvane2 interface/examples/hello
const plugins = native("plugins");

const [path] = native("mpv").takePendingFiles();
if (!path) throw new Error("name a plugin's package or folder on the command line");

// A real interface shows what the plugin asks for, and installs it when the viewer agrees.
const { plugin, incumbent } = await plugins.inspect(path);
const asked = plugin.permissions.map(({ name }) => name);
await plugins.install(path, plugin.hash, incumbent, asked, [], true);

const { main, hash } = await plugins.source(plugin.id);
const isolate = isolates.start(plugin.id + "#" + hash, main);
isolate.on("message", (greeting) => {
    console.log(greeting);
    isolate.stop();
});
isolate.on("end", ({ error }) => {
    if (error) console.error(error);
    ui.close();
});
isolate.post({ name: "viewer" });
