import { createServer } from "node:net";

function isFree(port: number): Promise<boolean> {
	return new Promise((resolve) => {
		const server = createServer();
		server.once("error", () => resolve(false));
		server.listen(port, "127.0.0.1", () => server.close(() => resolve(true)));
	});
}

/** The port to ask for, 0 for any free one, and the one that was wanted but belongs to another program. */
export async function chooseDebuggingPort(wanted = 8315): Promise<{ port: number; taken?: number }> {
	const { KORVALE_DEBUGGING_PORT } = process.env;
	const port = KORVALE_DEBUGGING_PORT ? Number(KORVALE_DEBUGGING_PORT) : wanted;
	return port === 0 || (await isFree(port)) ? { port } : { port: 0, taken: port };
}
