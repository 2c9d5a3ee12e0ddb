import { statSync } from "node:fs";
import { basename } from "node:path";
import type { ProcessReaper } from "../process-reaper.ts";
import type { PageResource } from "../windows/page.ts";
import { toCommand } from "./batch-files.ts";
import { drainTerminal } from "./drain-terminal.ts";
import { findProgram } from "./find-program.ts";
import type { HandlersOf } from "./handlers.ts";
import { startWithoutTerminal, type TerminalProcess } from "./plain-terminal.ts";
import { wouldStopOutput } from "./stop-key.ts";
import { TerminalOutput } from "./terminal-output.ts";

interface TerminalRequest {
	file?: string;
	args?: string[] | string;
	interactive?: boolean;
	cwd?: string;
	env?: Record<string, string>;
	/** Added to the environment. */
	variables?: Record<string, string>;
	[setting: string]: unknown;
}

const isFile = (path: string) => statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;

/** The forced shell is the user's choice on Windows. It is ignored if it has been removed since. */
function chooseShell(forced: string | undefined): string | undefined {
	const system = process.platform === "win32" ? process.env.COMSPEC : process.env.SHELL;
	return forced && forced !== "Automatic" && isFile(forced) ? forced : system || undefined;
}

const shellArguments = process.platform === "darwin" ? ["-l"] : [];

class Terminal implements PageResource {
	private ended = false;

	constructor(
		private readonly reaper: ProcessReaper,
		private readonly pty: TerminalProcess,
		private readonly isShell: boolean,
	) {
		if (pty.pid > 0) {
			reaper.watch(pty.pid);
		}
	}

	hasEnded(): void {
		this.ended = true;
		this.reaper.forget(this.pty.pid);
	}

	write(text: string): void {
		if (!this.isShell || !wouldStopOutput(this.pty, text)) {
			this.pty.write(text);
		}
	}

	resize(columns: number, rows: number): void {
		this.pty.resize(Math.max(1, Math.floor(columns)), Math.max(1, Math.floor(rows)));
	}

	/** Also ends all processes of the terminal: a development server would otherwise keep its port. */
	end(): void {
		if (this.ended || this.pty.pid <= 0) {
			return;
		}
		try {
			process.kill(this.pty.pid, 0);
			this.reaper.endFamily(this.pty.pid);
			if (process.platform === "win32") {
				this.pty.kill();
			}
		} catch (error) {
			console.log("Process already killed:", error instanceof Error ? error.message : error);
		}
	}
}

/** A single string is a complete command line, which only exists on Windows. */
const listArguments = (args: string[] | string) => (typeof args === "string" && process.platform !== "win32" ? [args] : args);

let terminalPart: ReturnType<typeof loadTerminalPart> | undefined;

/** Loaded with the first terminal, so that the application starts quickly. The module is compiled during installation, if possible. */
async function loadTerminalPart() {
	try {
		return (await import("node-pty")).spawn;
	} catch {
		console.warn(
			"Terminals are not available. To enable them, install python3, make and g++ (Debian: sudo apt-get install -y python3 make g++) and restart.",
		);
		return undefined;
	}
}

/** Without it, programs still run, but without the features of a terminal. */
function startProgram(spawn: Awaited<typeof terminalPart>, program: string, request: TerminalRequest & { cwd: string }): TerminalProcess {
	const { file, args = [], interactive, cwd, env, variables, ...settings } = request;
	const programArguments = file ? listArguments(args) : shellArguments;
	const options = {
		cwd,
		// Commands that the application types must not appear in the history of the user's shell.
		env: { ...(env ?? process.env), ...variables, ...(file || interactive ? {} : { HISTFILE: "" }) },
	};
	const startPlain = () => startWithoutTerminal(program, [programArguments].flat(), options.cwd, options.env);
	if (!spawn) {
		return startPlain();
	}
	const look = { name: "xterm-color", cols: 80, rows: 30, useConpty: false };
	// A finished line stays as it is.
	const command = Array.isArray(programArguments) ? toCommand(program, programArguments) : { file: program, args: programArguments };
	try {
		const pty = spawn(command.file, command.args, { ...look, ...options, ...settings });
		if (process.platform !== "win32") {
			drainTerminal(pty);
		}
		return pty;
	} catch (error) {
		if (interactive) {
			throw error;
		}
		// Virus scanners block the module's own helper program on some computers.
		console.warn(`"${program}" runs without a terminal: ${error instanceof Error ? error.message : error}`);
		return startPlain();
	}
}

function typeCommand(pty: TerminalProcess, program: string, command: string): void {
	const isSystemInterpreter = program.toLowerCase() === process.env.COMSPEC?.toLowerCase();
	const line = isSystemInterpreter ? command.replaceAll("/", "\\") : command;
	// On macOS, this shell starts by setting the history's file anew.
	const start = basename(program) === "zsh" ? "HISTFILE=; " : "";
	setImmediate(() => pty.write(`${start}${line}\n\rexit\n\r`));
}

export function createTerminals(reaper: ProcessReaper): HandlersOf<"terminals"> {
	return {
		"terminals.start": async ({ page, window: { fileAccess } }, id, command, options, forcedShell) => {
			const request = options as TerminalRequest;
			const cwd = fileAccess.resolveToRun(request.cwd);
			const { file, interactive = false } = request;
			const found = file && findProgram(file, request.env ?? process.env);
			const program = file ? found || file : chooseShell(forcedShell);
			if (!program) {
				return false;
			}
			terminalPart ??= loadTerminalPart();
			const spawn = await terminalPart;
			if (!spawn && interactive) {
				return false;
			}
			// Of a program that is missing, the module for terminals says nothing that a user understands.
			const pty = startProgram(file && !found ? undefined : spawn, program, { ...request, cwd });
			const terminal = page.own(id, new Terminal(reaper, pty, interactive && !file));
			// The first output is sent after the answer to this request.
			const output = page.own(id, new TerminalOutput(page, id, pty));
			pty.onExit(({ exitCode }) => {
				terminal.hasEnded();
				page.release(Terminal, id);
				output.hasExited(exitCode);
			});
			if (!file && !interactive) {
				typeCommand(pty, program, command);
			}
			return true;
		},
		"terminals.read": ({ page }, id) => page.find(TerminalOutput, id)?.read() ?? new Uint8Array(),
		"terminals.write": ({ page }, id, text) => page.find(Terminal, id)?.write(text),
		"terminals.resize": ({ page }, id, columns, rows) => page.find(Terminal, id)?.resize(columns, rows),
		"terminals.kill": ({ page }, id) => {
			// The exit code is still reported.
			page.find(Terminal, id)?.end();
			page.release(Terminal, id);
		},
	};
}
