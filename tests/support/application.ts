import { type ChildProcess, spawn } from "node:child_process";
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, expect, inject, onTestFinished, vi } from "vitest";
import { testBrowserFlags } from "./chromium.ts";
import { SystemDialogs } from "./dialogs.ts";
import { TestWindow } from "./window.ts";

const fixtures = fileURLToPath(new URL("../fixtures", import.meta.url));

/** Kinds of windows, by the name of their page. */
export type WindowKind = "dashboard" | "editor" | "splash" | "secondary";

export interface StartOptions {
	/** Arguments behind the application, such as a project file. */
	args?: string[];
	env?: Record<string, string>;
	workingFolder?: string;
	/** A built application in place of the one that all tests share. */
	build?: string;
}

export interface OpenOptions {
	/** Lets the project install its packages and run its scripts, which takes a while. */
	trust?: boolean;
}

/** Milliseconds. Where others use the machine, too, a frame a second is all that it draws. */
const patience = 60_000;

/**
 * Notices come and go by the clock, lie over whatever is at the window's edge, and stay while the pointer rests where one comes
 * up. A test would wait for them, or for ever: in tests the pointer reaches only their buttons.
 */
function letPointerThroughNotices(): void {
	const style = new CSSStyleSheet();
	style.replaceSync(`
		[data-sonner-toast] { pointer-events: none !important; }
		[data-sonner-toast]:is([data-front=true], [data-expanded=true]) button { pointer-events: auto; }`);
	document.adoptedStyleSheets.push(style);
}

const running = new Set<TestApplication>();
// Registered for each test file that imports this: nothing outlives it.
afterAll(async () => {
	await Promise.all([...running].map((application) => application.end()));
});

/**
 * One user with the built application: a profile, a home and a port of their own, so that many run side by side.
 *
 *     const editor = await openFixture("boxes");        // a copy of tests/fixtures/boxes in its editor window
 *     await editor.select("crane");
 *     await editor.save();
 *     await editor.reopen();
 */
export class TestApplication {
	/** Removed at the end. Copies of fixture projects lie in it. */
	readonly folder = realpathSync(mkdtempSync(join(tmpdir(), "korvale-")));
	readonly dialogs = new SystemDialogs(this.folder);
	/** What the main process has printed, and the errors of the pages. */
	output = "";
	process!: ChildProcess;
	private browser: Browser | undefined;
	private readonly trusted = new Set<string>();
	/** Of the user's session: a later start has it, too. */
	private environment: Record<string, string> = {};

	/** One that is made in a test ends with it; one from `beforeAll` ends with its file. */
	constructor() {
		running.add(this);
		try {
			onTestFinished(() => this.end());
		} catch {
			// Not in a test.
		}
	}

	get profile(): string {
		return join(this.folder, "profile");
	}

	private spawn({
		args = [],
		env = this.environment,
		workingFolder = this.folder,
		build = inject("builtApplication"),
	}: StartOptions): ChildProcess {
		const { DISPLAY, WAYLAND_DISPLAY, DEBUG, ...inherited } = process.env;
		const home = join(this.folder, "home");
		mkdirSync(home, { recursive: true });
		return spawn(process.execPath, [join(build, "main/index.js"), ...args], {
			cwd: workingFolder,
			env: {
				...inherited,
				...this.dialogs.environment,
				HOME: home,
				XDG_DATA_HOME: join(home, "data"),
				KORVALE_PROFILE: this.profile,
				KORVALE_DEBUGGING_PORT: "0",
				KORVALE_HEADLESS: "1",
				// No test calls a foreign service.
				MARKETPLACES: "{}",
				KORVALE_CHROMIUM_FLAGS: [...testBrowserFlags, "--screen-info={1280x800}"].join(" "),
				...this.environment,
				...env,
			},
			stdio: ["ignore", "pipe", "pipe"],
		});
	}

	async start(options: StartOptions = {}): Promise<void> {
		this.output = "";
		this.environment = options.env ?? this.environment;
		rmSync(this.portFile, { force: true });
		this.process = this.spawn(options);
		for (const stream of [this.process.stdout!, this.process.stderr!]) {
			stream.on("data", (chunk) => this.note(String(chunk).trimEnd()));
		}
		await this.connect();
	}

	private get portFile(): string {
		return join(this.profile, "DevToolsActivePort");
	}

	/** Once more after a page has died: the connection of before can't reach what comes in its place. */
	async connect(): Promise<void> {
		const address = await this.until(`The application did not start`, () => {
			const port = existsSync(this.portFile) && readFileSync(this.portFile, "utf8").split("\n")[0];
			return port && `http://127.0.0.1:${port}`;
		});
		this.browser = await chromium.connectOverCDP(address);
		for (const context of this.browser.contexts()) {
			context.on("weberror", (error) => this.note(`Page error: ${error.error().stack}`));
			context.on("console", (message) => message.type() === "error" && this.note(`Page console: ${message.text()}`));
			context.setDefaultTimeout(patience);
			await context.addInitScript(letPointerThroughNotices);
			for (const page of context.pages()) {
				// One that is just being replaced or closed needs it no more.
				void page.evaluate(letPointerThroughNotices).catch(() => {});
			}
		}
	}

	private note(text: string): void {
		this.output += `${text}\n`;
	}

	/** Starts it once more with the same profile, as a double click on a project file does. Resolves with the exit code. */
	startAgain(options: StartOptions = {}): Promise<number | null> {
		const second = this.spawn(options);
		return new Promise((resolve) => second.once("exit", resolve));
	}

	/** Asks until there is an answer. A failure shows what the main process printed. */
	private async until<T>(failure: string, ask: () => T | Promise<T>): Promise<NonNullable<Exclude<T, false | "">>> {
		const end = Date.now() + patience;
		while (Date.now() < end) {
			const answer = await ask();
			if (answer) {
				return answer as NonNullable<Exclude<T, false | "">>;
			}
			if (this.process.exitCode !== null) {
				break;
			}
			await setTimeout(25);
		}
		throw new Error(`${failure}. It printed:\n${this.output}`);
	}

	pages(kind: WindowKind): Page[] {
		const pages = this.browser?.contexts().flatMap((context) => context.pages()) ?? [];
		return pages.filter((page) => new URL(page.url()).pathname.endsWith(`/${kind}.html`));
	}

	/** The window of this kind, as soon as there is one; the newest of several. */
	async window(kind: WindowKind): Promise<TestWindow> {
		const page = await this.until(`No ${kind} window opened`, () => this.pages(kind).at(-1));
		await page.waitForLoadState();
		return new TestWindow(this, page);
	}

	/** The editor window of a project, once it has opened it and the user has answered whether to trust it. */
	async editor(projectFile: string, { trust = false }: OpenOptions = {}): Promise<TestWindow> {
		const editor = await this.window("editor");
		editor.projectFile = projectFile;
		// The profile keeps a yes.
		if (!this.trusted.has(projectFile)) {
			await editor.click(trust ? "Trust project" : "Not now");
		}
		if (trust) {
			this.trusted.add(projectFile);
		}
		return editor;
	}

	/** Copies a project of tests/fixtures and answers the copy's project file. */
	copyFixture(name: string): string {
		const folder = join(this.folder, "projects", name);
		cpSync(join(fixtures, name), folder, { recursive: true });
		return join(folder, readdirSync(folder).find((file) => file.endsWith(".kvleditor"))!);
	}

	/** Those that carry its folder in their command line or environment: itself, the browser and its helpers, terminals. */
	processes(): number[] {
		return readdirSync("/proc")
			.map(Number)
			.filter((id) => {
				try {
					return (
						id !== process.pid && ["cmdline", "environ"].some((file) => readFileSync(`/proc/${id}/${file}`, "utf8").includes(this.folder))
					);
				} catch {
					return false;
				}
			});
	}

	/** Waits for the application's own end. */
	async ended(): Promise<number | null> {
		await this.until("The application goes on running", () => this.process.exitCode !== null || this.process.signalCode !== null);
		return this.process.exitCode;
	}

	/** Ends it as a user's logout does: nobody answers questions. The profile stays. */
	async stop(): Promise<void> {
		await this.browser?.close().catch(() => {});
		const { process } = this;
		if (process.exitCode === null && process.signalCode === null) {
			const gone = new Promise((resolve) => process.once("exit", resolve));
			process.kill("SIGTERM");
			const force = globalThis.setTimeout(() => process.kill("SIGKILL"), 20_000);
			await gone;
			clearTimeout(force);
		}
	}

	async end(): Promise<void> {
		if (!running.delete(this)) {
			return;
		}
		await this.stop();
		this.dialogs.end();
		// One that was killed leaves others behind for some seconds, which go on writing.
		await vi.waitFor(() => expect(this.processes()).toEqual([]), { timeout: patience });
		rmSync(this.folder, { recursive: true, force: true });
	}
}

export async function openDashboard(options?: StartOptions): Promise<TestWindow> {
	const application = new TestApplication();
	await application.start(options);
	return application.window("dashboard");
}

/** Starts the application on a copy of a project of tests/fixtures. Resolves once the editor has opened it. */
export async function openFixture(name: string, options: StartOptions & OpenOptions = {}): Promise<TestWindow> {
	const application = new TestApplication();
	const projectFile = application.copyFixture(name);
	await application.start({ ...options, args: [projectFile, ...(options.args ?? [])] });
	return application.editor(projectFile, options);
}
