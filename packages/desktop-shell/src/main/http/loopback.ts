import type { Server } from "node:http";
import { type AddressInfo, createServer, type Server as SocketServer } from "node:net";

const listen = (server: Server | SocketServer, port: number, host: string) =>
	new Promise<number>((resolve, reject) => {
		server.once("error", reject);
		server.listen(port, host, () => resolve((server.address() as AddressInfo).port));
	});

const isTaken = (error: unknown) => (error as NodeJS.ErrnoException).code === "EADDRINUSE";

/**
 * Listens on a port of both loopback addresses, or fails. "localhost" may mean either, and another account could listen on the
 * one that is left free. With port 0, a free port is used.
 */
export async function listenOnLoopback(server: Server, port: number): Promise<{ port: number; close(): void }> {
	const second = createServer((socket) => server.emit("connection", socket));
	for (let attempt = 0; ; attempt++) {
		const taken = await listen(server, port, "127.0.0.1");
		try {
			await listen(second, taken, "::1");
		} catch (error) {
			// A machine without IPv6 only has one loopback address.
			if (isTaken(error)) {
				await new Promise((resolve) => server.close(resolve));
				if (port !== 0 || attempt === 10) {
					throw error;
				}
				continue;
			}
		}
		return {
			port: taken,
			close() {
				server.close();
				second.close();
				server.closeAllConnections();
			},
		};
	}
}
