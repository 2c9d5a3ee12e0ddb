// Loaded into the main process by a test: at each SIGUSR2, its pages lose all their connections, as when the computer sleeps.
import { subscribe } from "node:diagnostics_channel";

const connections = new Set();
let pagePort;
subscribe("net.server.socket", ({ socket }) => connections.add(socket));
subscribe("http.server.request.start", ({ request, socket }) => {
	if (request.headers.host === "korvale-editor.localhost") {
		pagePort = socket.localPort;
	}
});
if (/main[\\/]index\.js$/.test(process.argv[1])) {
	process.on("SIGUSR2", () => {
		for (const connection of connections) {
			if (connection.localPort === pagePort) {
				connection.destroy();
			}
			if (connection.destroyed) {
				connections.delete(connection);
			}
		}
	});
}
