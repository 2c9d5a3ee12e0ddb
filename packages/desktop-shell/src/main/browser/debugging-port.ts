import { createServer } from "node:net";

function isFree(port: number): Promise<boolean> {
	return new Promise((resolve) => {
		const server = createServer();
		server.once("error", () => resolve(false));
		server.listen(port, "127.0.0.1", () => server.close(() => resolve(true)));
	});
}

/** The wanted port, or 0 for a free one when another program has it. */
export async function chooseDebuggingPort(wanted = 8315): Promise<number> {
	const { KORVALE_DEBUGGING_PORT } = process.env;
	const port = KORVALE_DEBUGGING_PORT ? Number(KORVALE_DEBUGGING_PORT) : wanted;
	if (port === 0 || (await isFree(port))) {
		return port;
	}
	console.warn(`Port ${port} is taken by another program; the pages can be debugged on another one.`);
	return 0;
}
