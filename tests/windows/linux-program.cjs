// Becomes chrome.exe in Wine: try-editor.mjs, outside of Wine, runs the program that this one stands for, and is connected with its
// output or its pipes for debugging.
const { createReadStream, writeSync } = require("node:fs");
const { connect } = require("node:net");

const args = process.argv.slice(2);
const hasPipes = args.includes("--remote-debugging-pipe");
const socket = connect({ host: "127.0.0.1", port: Number(process.env.LINUX_PORT) }, () => {
	socket.write(`${JSON.stringify({ args, folder: process.cwd() })}\n`);
	if (hasPipes) {
		const commands = createReadStream(null, { fd: 3, autoClose: false });
		commands.on("data", (data) => socket.write(data));
		for (const end of ["end", "error"]) {
			commands.on(end, () => socket.end());
		}
	}
});
socket.on("data", (data) => writeSync(hasPipes ? 4 : 1, data));
socket.on("error", () => process.exit(1));
socket.on("close", () => process.exit(0));
