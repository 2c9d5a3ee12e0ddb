import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { findProgram } from "../main/services/find-program.ts";

/** Whether tests that need these programs run. `npm test` installs them, so in CI a missing one is a failure. */
export const hasPrograms = (...names: string[]) => Boolean(process.env.CI) || names.every((name) => findProgram(name));

/** A screen that nobody sees, with a window manager. */
export class TestDisplay {
	private readonly started: ChildProcess[] = [];
	/** Removed at the end. */
	readonly folder = mkdtempSync(join(tmpdir(), "display-"));
	/** Of programs whose windows open there. */
	env: Record<string, string> = {};
	/** Of the X server. */
	private name = "";

	static async x11(): Promise<TestDisplay> {
		const display = new TestDisplay();
		await display.startServer();
		display.env = { DISPLAY: display.name, WAYLAND_DISPLAY: "", XDG_SESSION_TYPE: "x11" };
		display.start("openbox");
		return display;
	}

	/** GNOME's window manager, without support for X11. */
	static async wayland(): Promise<TestDisplay> {
		const display = new TestDisplay();
		await display.startServer();
		const socket = "wayland-test";
		display.env = { DISPLAY: display.name, XDG_RUNTIME_DIR: display.folder, MUTTER_DEBUG_DUMMY_MODE_SPECS: "1600x900" };
		display.start("dbus-run-session", "mutter", "--nested", "--no-x11", `--wayland-display=${socket}`);
		while (!existsSync(join(display.folder, socket))) {
			await setTimeout(50);
		}
		display.env = { DISPLAY: "", WAYLAND_DISPLAY: socket, XDG_RUNTIME_DIR: display.folder, XDG_SESSION_TYPE: "" };
		return display;
	}

	private async startServer(): Promise<void> {
		const server = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1600x900x24"], { stdio: ["ignore", "ignore", "ignore", "pipe"] });
		this.started.push(server);
		this.name = await new Promise((resolve, reject) => {
			server.once("error", reject);
			server.stdio[3]!.once("data", (data) => resolve(`:${String(data).trim()}`));
		});
	}

	start(program: string, ...args: string[]): void {
		this.started.push(spawn(program, args, { stdio: "ignore", env: { ...process.env, ...this.env } }));
	}

	/** Uses mouse and keyboard. */
	xdotool(...args: string[]): string {
		return execFileSync("xdotool", args, { encoding: "utf8", env: { ...process.env, DISPLAY: this.name } }).trim();
	}

	/** The pixels of this colour on the screen, from top to bottom. */
	find([red, green, blue]: readonly [number, number, number]): { x: number; y: number }[] {
		const grab = ["-loglevel", "error", "-f", "x11grab", "-video_size", "1600x900", "-i", this.name];
		const pixels = execFileSync("ffmpeg", [...grab, "-frames:v", "1", "-f", "rawvideo", "-pix_fmt", "rgb24", "-"], {
			maxBuffer: 1600 * 900 * 3,
		});
		const found = [];
		for (let index = 0; index < 1600 * 900; index++) {
			if (pixels[index * 3] === red && pixels[index * 3 + 1] === green && pixels[index * 3 + 2] === blue) {
				found.push({ x: index % 1600, y: Math.floor(index / 1600) });
			}
		}
		return found;
	}

	async end(): Promise<void> {
		for (const program of this.started.reverse()) {
			const hasEnded = program.exitCode !== null || program.signalCode !== null;
			const ended = hasEnded || once(program, "exit");
			program.kill();
			await ended;
		}
		rmSync(this.folder, { recursive: true, force: true, maxRetries: 20 });
	}
}
