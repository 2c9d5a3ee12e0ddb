import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { existsSync, readFileSync, readlinkSync, rmSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { setTimeout } from "node:timers/promises";
import type { ProcessReaper } from "../process-reaper.ts";
import { Devtools, type DevtoolsEvent } from "./devtools.ts";
import { findBrowser } from "./find-browser.ts";

export interface BrowserOptions {
	profileFolder: string;
	/** Host name of the pages, led to `port` on the loopback address. */
	host: string;
	port: number;
	headless: boolean;
	sandbox: boolean;
	/** What the first window opens. Without windows there is none. */
	firstUrl: string;
	firstSize: { width: number; height: number } | undefined;
	env: NodeJS.ProcessEnv;
	onEvent: (event: DevtoolsEvent) => void;
	reaper: ProcessReaper;
}

interface Screen {
	isPrimary: boolean;
	availWidth: number;
	availHeight: number;
}

const quietFlags = [
	"--no-first-run",
	"--no-default-browser-check",
	"--disable-background-networking",
	"--disable-component-update",
	"--disable-sync",
	"--disable-quic",
	"--disable-default-apps",
	"--disable-search-engine-choice-screen",
	"--hide-crash-restore-bubble",
	// The last two are pages behind an address bar that no window has; each would cost a process.
	"--disable-features=Translate,SegmentationPlatform,MediaRouter,GlobalMediaControls,AutofillServerCommunication,OptimizationHints,WebUIOmniboxPopup,WebUIOmniboxAimPopup",
	// Credentials of web sites are no business of this profile, and asking for a key ring would stop the first start.
	"--password-store=basic",
	"--use-mock-keychain",
];

const pageFlags = [
	// Frames go on in covered windows: a video is rendered there.
	"--disable-backgrounding-occluded-windows",
	"--disable-renderer-backgrounding",
	"--disable-background-timer-throttling",
	// A page that waits for a file dialog is not hung.
	"--disable-hang-monitor",
	// The application decides when it ends: its last window may make way for another one.
	"--keep-alive-for-test",
	// Some 15 seconds after a scene was opened, the garbage collector would block an idle page for half a second.
	"--js-flags=--no-memory-reducer",
	// Windows that shared a process would wait for each other's dialogs.
	"--renderer-process-limit=64",
	"--force_high_performance_gpu",
	"--autoplay-policy=no-user-gesture-required",
	// Machines without a GPU draw in software.
	"--enable-unsafe-swiftshader",
	// Some systems offer WebGPU only when asked.
	"--enable-unsafe-webgpu",
];

/** Where there is no GPU, the browser need not look for one before it draws its first window. */
const hasGpu = process.platform !== "linux" || ["/dev/dri", "/dev/dxg", "/dev/nvidiactl"].some((path) => existsSync(path));

const isRoot = process.getuid?.() === 0;

/** Pages run in a sandbox, which root can't have, nor a user whose system keeps its means to itself, as containers do. */
export function canHaveSandbox(): boolean {
	return process.platform !== "linux" || (!isRoot && spawnSync("unshare", ["--user", "true"]).status === 0);
}

function isAlive(id: number): boolean {
	try {
		process.kill(id, 0);
		return true;
	} catch {
		return false;
	}
}

/** "host-id" of the process that uses the profile, or used it when it died. */
function readOwner(profileFolder: string): string {
	try {
		return readlinkSync(join(profileFolder, "SingletonLock"));
	} catch {
		return "";
	}
}

/** Numbers are given anew: by now another program can have that of a browser which left its lock behind. */
function isBrowserOfProfile(id: number, profileFolder: string): boolean {
	const commandLine =
		process.platform === "linux"
			? readFileSync(`/proc/${id}/cmdline`, "utf8").replaceAll("\0", " ")
			: spawnSync("ps", ["-ww", "-o", "args=", "-p", String(id)], { encoding: "utf8" }).stdout;
	return ` ${commandLine.trim()} `.includes(` --user-data-dir=${profileFolder} `);
}

/**
 * A browser whose main process was killed takes a moment to end, and one that was killed itself leaves its lock behind.
 * Either would make the next browser hand over to it or refuse to start. Only called by the profile's one owner.
 */
export async function endLeftOverBrowser(profileFolder: string): Promise<void> {
	const owner = readOwner(profileFolder);
	const [, host, id] = /^(.*)-(\d+)$/.exec(owner) ?? [];
	if (host === hostname() && id && isAlive(Number(id)) && isBrowserOfProfile(Number(id), profileFolder)) {
		const lives = () => isAlive(Number(id)) && readOwner(profileFolder) === owner;
		for (let waited = 0; waited < 3000 && lives(); waited += 50) {
			await setTimeout(50);
		}
		if (lives()) {
			process.kill(Number(id), "SIGKILL");
			await setTimeout(100);
		}
	}
	rmSync(join(profileFolder, "SingletonLock"), { force: true });
}

/** The user's Chromium with a profile of its own. */
export class Browser {
	readonly devtools: Devtools;
	readonly process: ChildProcess;
	/** However it ended. */
	readonly ended: Promise<void>;
	private readonly program = findBrowser();

	constructor(private readonly options: BrowserOptions) {
		const { host, port, headless, firstUrl, firstSize, env, onEvent } = options;
		this.process = spawn(
			this.program,
			[
				...this.profileFlags(),
				"--remote-debugging-pipe",
				`--host-resolver-rules=MAP ${host}:80 127.0.0.1:${port}`,
				...quietFlags,
				...pageFlags,
				...(hasGpu ? [] : ["--disable-gpu"]),
				// The desktop groups the windows by it, under the application's own icon.
				`--class=${host.replace(/\.localhost$/, "")}`,
				...(headless ? ["--headless", "--screen-info={1600x900}"] : []),
				...(env.KORVALE_CHROMIUM_FLAGS?.split(/\s+/).filter(Boolean) ?? []),
				...(firstSize ? [`--window-size=${firstSize.width},${firstSize.height}`] : []),
				// The first window comes up while the application is still getting ready for it.
				headless ? "--no-startup-window" : `--app=${firstUrl}`,
			],
			{
				stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
				// Linux: a window shows this theme's colour until its page has painted; a white one would flash.
				env: { GTK_THEME: "Adwaita:dark", ...env },
				detached: process.platform !== "win32",
			},
		);
		this.ended = new Promise((resolve) => {
			this.process.once("exit", () => resolve());
			this.process.once("error", () => resolve());
		});
		const [, , , output, input] = this.process.stdio;
		this.devtools = new Devtools(output as Writable, input as Readable, onEvent);
	}

	/** Of each start, also of those that only hand over a URL. */
	private profileFlags(): string[] {
		// The second spares the window a bar that warns of the other flags.
		return [`--user-data-dir=${this.options.profileFolder}`, "--test-type", ...(this.options.sandbox && !isRoot ? [] : ["--no-sandbox"])];
	}

	/** Of the primary display, without task bars. */
	async workArea(): Promise<{ width: number; height: number }> {
		const { screenInfos } = await this.devtools.send<{ screenInfos: Screen[] }>("Emulation.getScreenInfos");
		const screen = screenInfos.find(({ isPrimary }) => isPrimary) ?? screenInfos[0];
		return { width: screen?.availWidth ?? 1280, height: screen?.availHeight ?? 800 };
	}

	/** One more window: a second start with the same profile hands the URL to the running browser. */
	openWindow(url: string): void {
		if (this.options.headless) {
			void this.devtools.send("Target.createTarget", { url: url, newWindow: true }).catch(() => {});
			return;
		}
		const { env, reaper } = this.options;
		const starter = spawn(this.program, [...this.profileFlags(), `--app=${url}`], { stdio: "ignore", env });
		starter.on("error", (error) => console.error("A window could not be opened.", error));
		const { pid } = starter;
		if (pid) {
			// A start that finds no running browser becomes one itself. It must not outlive this one.
			reaper.watch(pid);
			starter.once("exit", () => reaper.forget(pid));
			void this.ended.then(() => starter.kill("SIGKILL"));
		}
	}
}
