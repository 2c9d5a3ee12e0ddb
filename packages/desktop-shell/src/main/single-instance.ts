import { createHash } from "node:crypto";
import { chmodSync, mkdirSync, mkdtempSync, rmdirSync, rmSync, symlinkSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";

export interface Start {
	commandLine: string[];
	workingFolder: string;
}

/** Receives the starts of later processes. Returns what they print before they end. */
type AnswerStart = (start: Start) => string | undefined;

/** One for each profile: a named pipe, or a socket file in the profile. */
function socketPathOf(profileFolder: string): string {
	if (process.platform === "win32") {
		return `\\\\.\\pipe\\korvale-${createHash("sha256").update(profileFolder).digest("hex").slice(0, 16)}`;
	}
	return join(profileFolder, "instance");
}

const maxSocketName = 100;

/** Socket paths have a maximum length. In a folder with a long path, the socket is accessed through a link with an unpredictable name. */
async function withShortName<T>(socketPath: string, use: (socketPath: string) => Promise<T>): Promise<T> {
	if (process.platform === "win32" || Buffer.byteLength(socketPath) < maxSocketName) {
		return use(socketPath);
	}
	const folder = mkdtempSync(join(tmpdir(), "korvale-"));
	try {
		symlinkSync(dirname(socketPath), join(folder, "profile"));
		return await use(join(folder, "profile", basename(socketPath)));
	} finally {
		rmSync(folder, { recursive: true, force: true });
	}
}

function readStart(text: string): Start | undefined {
	try {
		const { commandLine, workingFolder } = JSON.parse(text);
		const isStart = Array.isArray(commandLine) && [...commandLine, workingFolder].every((part) => typeof part === "string");
		return isStart ? { commandLine, workingFolder } : undefined;
	} catch {
		return undefined;
	}
}

/** Sends this start's command line to the running instance. Returns false when there is no answer. */
function handOver(socketPath: string, start: Start): Promise<boolean> {
	return new Promise((resolve) => {
		const socket = connect(socketPath, () => socket.write(`${JSON.stringify(start)}\n`));
		socket.setTimeout(5000, () => {
			// The process that has accepted the connection is running, and will read this as soon as it can. Replacing it would
			// lose the work in its windows.
			console.warn("The running instance is busy or suspended. It will open this as soon as it can.");
			resolve(true);
			socket.destroy();
		});
		socket.on("data", (answer) => {
			const text = String(answer).trim();
			if (text) {
				console.log(text);
			}
			socket.end();
		});
		socket.on("error", () => resolve(false));
		socket.on("close", (hadError) => resolve(!hadError && socket.bytesRead > 0));
	});
}

function listen(socketPath: string, answerStart: AnswerStart): Promise<Server | undefined> {
	const server = createServer((socket) => {
		let text = "";
		socket.setEncoding("utf8");
		socket.on("error", () => socket.destroy());
		socket.on("data", (chunk: string) => {
			text += chunk;
			if (text.length > 1024 * 1024) {
				socket.destroy();
			} else if (text.endsWith("\n")) {
				const start = readStart(text);
				text = "";
				if (start) {
					socket.write(`${answerStart(start) ?? ""}\n`);
				} else {
					socket.destroy();
				}
			}
		});
	});
	return new Promise((resolve) => {
		server.once("error", () => resolve(undefined));
		server.listen(socketPath, () => {
			if (process.platform !== "win32") {
				chmodSync(socketPath, 0o600);
			}
			server.unref();
			resolve(server);
		});
	});
}

/**
 * Makes this process the only instance for its profile. Undefined when another one is running, which then receives this start's
 * command line. The socket of an instance that was killed is taken over, by one process at a time.
 */
export async function becomeOnlyInstance(
	profileFolder: string,
	start: Start,
	answerStart: AnswerStart,
): Promise<{ release(): void } | undefined> {
	const socketPath = socketPathOf(profileFolder);
	const begin = () => withShortName(socketPath, (short) => listen(short, answerStart));
	const tell = () => withShortName(socketPath, (short) => handOver(short, start));
	const hold = (server: Server) => ({
		release() {
			// The path with which the server was started may no longer exist, so it can't remove the socket itself.
			if (process.platform !== "win32") {
				rmSync(socketPath, { force: true });
			}
			server.close();
		},
	});
	const takeover = `${socketPath}.takeover`;
	for (let attempt = 0; attempt < 100; attempt++) {
		const server = await begin();
		if (server) {
			return hold(server);
		}
		if (await tell()) {
			return undefined;
		}
		try {
			mkdirSync(takeover);
		} catch {
			await setTimeout(50);
			if (attempt > 60) {
				// The process that was taking over has ended as well.
				rmSync(takeover, { recursive: true, force: true });
			}
			continue;
		}
		try {
			if (await tell()) {
				return undefined;
			}
			rmSync(socketPath, { force: true });
			const server = await begin();
			if (server) {
				return hold(server);
			}
		} finally {
			rmdirSync(takeover);
		}
	}
	throw new Error(`The profile ${profileFolder} can't be used: it is locked by an instance that doesn't respond.`);
}
