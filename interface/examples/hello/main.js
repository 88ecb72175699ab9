// A tiny plugin: it greets whoever the interface names, and counts its greetings.
const api = native("pluginapi");

plugin.on("message", async ({ name }) => {
    const count = Number((await api.storeGet(false, "count")) ?? 0) + 1;
    await api.storeSet(false, "count", String(count));
    plugin.post(`Hello, ${name}! This is greeting ${count}.`);
});
