import { createHash } from "node:crypto";
import { chmodSync, mkdirSync, rmdirSync, rmSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";

export interface Start {
	commandLine: string[];
	workingFolder: string;
}

/** One address for each profile: a named pipe, or a socket file in the profile where its name is short enough for one. */
function addressOf(profileFolder: string): string {
	const short = createHash("sha256").update(profileFolder).digest("hex").slice(0, 16);
	if (process.platform === "win32") {
		return `\\\\.\\pipe\\korvale-${short}`;
	}
	const inProfile = join(profileFolder, "instance");
	return Buffer.byteLength(inProfile) < 100 ? inProfile : join(tmpdir(), `korvale-${process.getuid?.()}-${short}`);
}

/** Gives the running instance this start's command line. False when none answers. */
function handOver(address: string, start: Start): Promise<boolean> {
	return new Promise((resolve) => {
		const socket = connect(address, () => socket.write(`${JSON.stringify(start)}\n`));
		socket.setTimeout(5000, () => {
			// Whoever took the connection lives, and reads this when it can. Replacing it would cost its windows' work.
			console.warn("The running instance is busy or halted. It takes over this start as soon as it can.");
			resolve(true);
			socket.destroy();
		});
		socket.on("data", () => socket.end());
		socket.on("error", () => resolve(false));
		socket.on("close", (hadError) => resolve(!hadError && socket.bytesRead > 0));
	});
}

function listen(address: string, onSecondStart: (start: Start) => void): Promise<Server | undefined> {
	const server = createServer((socket) => {
		let text = "";
		socket.setEncoding("utf8");
		socket.on("error", () => socket.destroy());
		socket.on("data", (chunk: string) => {
			text += chunk;
			if (text.length > 1024 * 1024) {
				socket.destroy();
			} else if (text.endsWith("\n")) {
				socket.write("taken\n");
				onSecondStart(JSON.parse(text));
			}
		});
	});
	return new Promise((resolve) => {
		server.once("error", () => resolve(undefined));
		server.listen(address, () => {
			if (process.platform !== "win32") {
				chmodSync(address, 0o600);
			}
			server.unref();
			resolve(server);
		});
	});
}

/**
 * Makes this process the one instance of its profile. Undefined when another one runs: it has been told of this start.
 * The socket of an instance that was killed answers nobody; it is taken over, by one successor at a time.
 */
export async function becomeOnlyInstance(
	profileFolder: string,
	start: Start,
	onSecondStart: (start: Start) => void,
): Promise<{ release(): void } | undefined> {
	const address = addressOf(profileFolder);
	const takeover = `${address}.takeover`;
	for (let attempt = 0; attempt < 100; attempt++) {
		const server = await listen(address, onSecondStart);
		if (server) {
			return { release: () => server.close() };
		}
		if (await handOver(address, start)) {
			return undefined;
		}
		try {
			mkdirSync(takeover);
		} catch {
			await setTimeout(50);
			if (attempt > 60) {
				// Whoever began to take over has died as well.
				rmSync(takeover, { recursive: true, force: true });
			}
			continue;
		}
		try {
			if (await handOver(address, start)) {
				return undefined;
			}
			rmSync(address, { force: true });
			const server = await listen(address, onSecondStart);
			if (server) {
				return { release: () => server.close() };
			}
		} finally {
			rmdirSync(takeover);
		}
	}
	throw new Error(`The profile ${profileFolder} can't be used: its lock is neither free nor answered.`);
}
