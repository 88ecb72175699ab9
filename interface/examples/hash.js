// Prints what the index of plugins promises of each package on the command line.
//
//     QVUI_PAYLOAD=interface/examples/hash.js build/release/quorvane2 hello-1.0.0.qvplugin
for (const path of native("mpv").takePendingFiles()) {
    try {
        const { plugin } = await native("plugins").inspect(path);
        console.log(`${path} "hash": "sha256:${plugin.hash}"`);
    } catch (error) {
        console.error(`${path}: ${error.message}`);
    }
}
ui.close();
