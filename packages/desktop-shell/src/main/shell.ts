import { randomBytes } from "node:crypto";
import { rmSync, writeFileSync } from "node:fs";
import { dirname, join, parse } from "node:path";
import { fileUrl } from "../urls.ts";
import { type Area, Browser, endLeftOverBrowser, isSandboxRestricted } from "./browser/browser.ts";
import { DebuggingPort } from "./browser/debugging-port.ts";
import type { DevtoolsEvent } from "./browser/devtools.ts";
import { findBrowsers } from "./browser/find-browser.ts";
import { awaitFirstPage, requireOwnProfile } from "./browser/start-failure.ts";
import { isForUser, toOpenForUser } from "./browser/users-browser.ts";
import { Events } from "./events.ts";
import { isBelow, slashes } from "./file-access.ts";
import { isSameSecret, RequestAuth, sessionCookie } from "./http/request-auth.ts";
import { PageServer, type Sender } from "./http/server.ts";
import type { Menu } from "./menu.ts";
import { Accelerators } from "./menu-keys.ts";
import type { MessageBoxOptions } from "./message-box.ts";
import { ProcessReaper } from "./process-reaper.ts";
import { type Profile, prepareBrowserFolder, prepareProfile } from "./profile.ts";
import { showMessageBox } from "./services/dialogs.ts";
import { createHandlers } from "./services/index.ts";
import { openUrl, startAlone } from "./services/system.ts";
import { becomeOnlyInstance } from "./single-instance.ts";
import { StorageBackup } from "./storage-backup.ts";
import type { Shell, ShellEvents, ShellOptions, ShellWindow, WindowOptions } from "./types.ts";
import { writeBootstrapScript } from "./windows/bootstrap.ts";
import { type Target, Window } from "./windows/window.ts";

/** Milliseconds. A busy machine takes some seconds. */
const browserEndTimeout = 10_000;

type AnyHandler = (sender: unknown, ...args: unknown[]) => unknown;

function isHeadless({ headless }: ShellOptions): boolean {
	const { KORVALE_HEADLESS, DISPLAY, WAYLAND_DISPLAY } = process.env;
	if (KORVALE_HEADLESS) {
		return KORVALE_HEADLESS !== "0";
	}
	return headless ?? (process.platform === "linux" && !DISPLAY && !WAYLAND_DISPLAY);
}

class RunningShell extends Events<ShellEvents> implements Shell {
	readonly headless: boolean;
	readonly host: string;
	/** Of the server for pages. */
	port = 0;
	private readonly debugging = new DebuggingPort(() => this.browser.devtools);
	readonly reaper: ProcessReaper;
	readonly storage: StorageBackup;
	readonly profileFolder: string;

	/** A secret that all windows send as a cookie. Without it, no file is served. */
	readonly session = randomBytes(24).toString("hex");
	private readonly open = new Map<number, Window>();
	private readonly handlers: Map<string, AnyHandler>;
	private readonly accelerators = new Accelerators((items) => {
		for (const window of this.open.values()) {
			window.tell("menu.accelerators", items);
		}
	});
	private readonly server: PageServer;
	private browser!: Browser;
	/** The folders of the windows' pages. */
	private readonly pageFolders = new Set<string>();
	private lastWindowId = 0;
	private firstWindowCreated: (window: Window) => void = () => {};
	private readonly firstWindow = new Promise<Window>((resolve) => {
		this.firstWindowCreated = resolve;
	});
	private firstPageCame = () => {};
	private readonly firstPage = new Promise<void>((resolve) => {
		this.firstPageCame = resolve;
	});
	private lastFocused: Window | undefined;
	private quitting: Promise<void> | undefined;
	private isBrowserGone = false;

	constructor(
		readonly options: ShellOptions,
		{ profileFolder, settingsFolder }: Profile,
		private readonly release: () => void,
	) {
		super();
		this.reaper = new ProcessReaper(options.programs.reaper);
		this.profileFolder = profileFolder;
		this.storage = new StorageBackup(settingsFolder, settingsFolder !== profileFolder, options.localKeys);
		this.headless = isHeadless(options);
		this.host = `${options.name}.localhost`;
		this.handlers = new Map(Object.entries(createHandlers(this)) as [string, AnyHandler][]);
		this.server = new PageServer({
			auth: new RequestAuth(this.host, this.session),
			isOwn: (path) => [...this.pageFolders].some((folder) => isBelow(folder, path)),
			findWindow: (credentials) => {
				const [id, secret = ""] = credentials.split(".");
				const window = this.open.get(Number(id));
				return window && isSameSecret(secret, window.secret) ? window : undefined;
			},
			awaitBootstrap: async (windowId) => {
				const window = await this.findWindow(windowId);
				await window?.ready;
				return window?.url;
			},
			readStorage: () => this.storage.toJson(),
			// If two windows run games, the user plays the one that has the keyboard.
			findInSites: (target) => [this.lastFocused, ...this.windows()].flatMap((window) => window?.findInSite(target) ?? []),
			checkFile: async (path) => {
				for (const { fileAccess } of this.open.values()) {
					await fileAccess.mayRead(path);
				}
			},
			mayRun: (path) => this.windows().some(({ fileAccess }) => fileAccess.mayRun(path)),
			answer: (sender, name, args) => this.answer(sender, name, args),
		});
	}

	async start(): Promise<void> {
		const portFile = join(this.profileFolder, "DevToolsActivePort");
		rmSync(portFile, { force: true });
		[this.port] = await Promise.all([this.server.listen(), this.debugging.listen(this.options.debuggingPort)]);
		await this.startAnyBrowser();
		const { taken, browserPath } = this.debugging;
		// Debugging tools look for this file, as browsers write it.
		try {
			writeFileSync(portFile, `${this.debuggingPort}\n${browserPath}`);
		} catch {
			// The application starts even if the disk is full.
		}
		if (taken) {
			console.warn(`Port ${taken} is taken by another program; the pages can be debugged on port ${this.debuggingPort}.`);
		}
		void this.browser.ended.then(() => this.browserEnded());
	}

	get debuggingPort(): number {
		return this.debugging.port;
	}

	/** Companies may forbid controlling one browser, and not the next. */
	private async startAnyBrowser(): Promise<void> {
		const reasons: string[] = [];
		for (const program of findBrowsers()) {
			// Each has files of its own.
			const folder = reasons.length === 0 ? this.profileFolder : join(this.profileFolder, parse(program).name);
			await endLeftOverBrowser(folder);
			prepareBrowserFolder(folder);
			const reason = await this.tryBrowser(program, folder);
			if (!reason) {
				return;
			}
			console.warn(reason);
			reasons.push(reason);
		}
		const message = reasons.join("\n\n");
		if (!this.headless) {
			await this.showMessageBox({ kind: "error", title: this.options.title, message, buttons: ["OK"] });
		}
		throw new Error("no browser can be used.");
	}

	/** Returns why it can't be used. */
	private async tryBrowser(program: string, profileFolder: string, sandbox = true): Promise<string | undefined> {
		try {
			await this.startBrowser(program, profileFolder, sandbox);
			return undefined;
		} catch (error) {
			const { reason, lacksSandbox } = await this.browser.giveUp(error as Error);
			if (!sandbox || !(lacksSandbox || isSandboxRestricted())) {
				return reason;
			}
			console.warn("The browser's sandbox doesn't work on this system; pages run without it. Debian's package chromium-sandbox helps.");
			return this.tryBrowser(program, profileFolder, false);
		}
	}

	private async startBrowser(program: string, profileFolder: string, sandbox: boolean): Promise<void> {
		this.browser = new Browser({
			program,
			profileFolder,
			host: this.host,
			port: this.port,
			headless: this.headless,
			sandbox,
			firstUrl: this.bootstrapUrl(1),
			firstSize: this.options.firstWindow,
			env: process.env,
			onEvent: (event) => this.receive(event),
			reaper: this.reaper,
		});
		this.reaper.watchPatiently(this.browser.process.pid ?? 0);
		void this.server.prepareLinks();
		await Promise.all([
			this.browser.devtools.send("Target.setAutoAttach", {
				autoAttach: true,
				waitForDebuggerOnStart: true,
				flatten: true,
				filter: [{ type: "page" }],
			}),
			this.giveRights(),
		]);
		if (!this.headless) {
			await awaitFirstPage(this.browser.devtools, this.firstPage);
			requireOwnProfile(program, profileFolder);
		}
	}

	/** Called before each new window, because the browser forgets cookies and permissions when its last window closes. */
	private async giveRights(): Promise<void> {
		// Without this cookie, no file is served.
		const cookie = { name: sessionCookie, value: this.session, domain: this.host, path: "/", httpOnly: true, sameSite: "Strict" };
		// The user can choose "Paste" from a menu without being asked whether the page may read the clipboard. A browser that
		// doesn't support this asks.
		const reading = { permission: { name: "clipboard-read" }, setting: "granted", origin: `http://${this.host}` };
		await Promise.all([
			this.browser.devtools.send("Storage.setCookies", { cookies: [cookie] }),
			this.browser.devtools.send("Browser.setPermission", reading).catch(() => {}),
		]);
	}

	private async answer(sender: Sender, name: string, args: unknown[]): Promise<unknown> {
		const handler = this.handlers.get(name);
		if (!handler) {
			throw new Error(`Nobody answers "${name}".`);
		}
		return handler(sender, ...args);
	}

	private receive(event: DevtoolsEvent): void {
		const { method, params } = event;
		if (method === "Target.attachedToTarget") {
			const { sessionId, targetInfo } = params;
			this.firstPageCame();
			if (this.windows().some((window) => window.shows(targetInfo.targetId))) {
				// A debugging tool inspects one of our windows.
				return;
			}
			const [, id] = /\/~shell\/window\/(\d+)$/.exec(targetInfo.url) ?? [];
			const target = { sessionId, targetId: targetInfo.targetId };
			void this.findWindow(Number(id)).then((window) => {
				if (window) {
					this.attach(window, target);
				} else if (isForUser(targetInfo, this.host) && !this.debugging.isUsed) {
					void startAlone(...toOpenForUser(this.browser.program, targetInfo));
					void this.browser.devtools.send("Target.closeTarget", { targetId: targetInfo.targetId }).catch(() => {});
				} else {
					// Developer tools, or a page that the user opened: not ours.
					void this.browser.devtools.send("Runtime.runIfWaitingForDebugger", {}, sessionId).catch(() => {});
				}
			});
			return;
		}
		const sessionId = method === "Target.detachedFromTarget" ? params.sessionId : event.sessionId;
		const window = this.windows().find((window) => window.ownsSession(sessionId));
		if (method === "Target.detachedFromTarget") {
			window?.detach();
		} else {
			window?.receive(event);
		}
	}

	/** The browser opens the first window itself, perhaps before the application has requested it. */
	private async findWindow(id: number): Promise<Window | undefined> {
		return this.open.get(id) ?? (id === 1 && this.lastWindowId === 0 ? this.firstWindow : undefined);
	}

	private attach(window: Window, target: Target): void {
		window.attach(target).catch((error) => {
			console.error("A window could not be opened.", error);
			window.detach();
		});
	}

	private bootstrapUrl(windowId: number): string {
		return `http://${this.host}/~shell/window/${windowId}`;
	}

	private browserEnded(): void {
		this.isBrowserGone = true;
		for (const window of this.windows()) {
			window.detach();
		}
		if (!this.quitting) {
			this.emit("browser-gone");
		}
	}

	async createWindow(options: WindowOptions): Promise<Window> {
		if (this.quitting || this.isBrowserGone) {
			// When the last windows close, the application may open another one. Nothing waits for the closed ones any more.
			return new Promise(() => {});
		}
		this.pageFolders.add(dirname(options.page));
		const id = ++this.lastWindowId;
		const secret = randomBytes(24).toString("hex");
		const window = new Window(this.browser, {
			...options,
			id,
			secret,
			host: this.host,
			url: `${fileUrl(options.page)}${options.query ? `?${options.query}` : ""}`,
			bootstrapScript: writeBootstrapScript(
				this.host,
				this.options,
				{ id, kind: options.kind, secret, isOnDisplay: !this.headless, hasKeptStorage: !this.storage.isEmpty },
				this.headless,
				this.storage,
			),
			workArea: () => this.workArea(),
			onFocus: (window) => this.noteFocus(window),
			onClosed: (window) => {
				this.open.delete(window.id);
				if (this.lastFocused === window) {
					this.lastFocused = undefined;
				}
			},
		});
		window.on("loaded", () => window.tell("menu.accelerators", this.accelerators.items));
		window.on("closed", () => {
			if (this.open.size === 0 && !this.quitting) {
				this.emit("all-windows-closed");
			}
		});
		this.open.set(id, window);
		if (id > 1) {
			await this.giveRights();
		}
		if (id === 1 && !this.headless) {
			// The browser has already opened it.
			this.firstWindowCreated(window);
		} else {
			this.browser.openWindow(this.bootstrapUrl(id));
		}
		await window.ready;
		return window;
	}

	windows(): Window[] {
		return [...this.open.values()];
	}

	focusedWindow(): Window | undefined {
		return this.lastFocused;
	}

	noteFocus(window: Window): void {
		if (this.lastFocused !== window) {
			this.lastFocused = window;
			window.emit("focused");
		}
	}

	workArea(): Promise<Area> {
		return this.browser.workArea();
	}

	setMenu(menu: Menu): void {
		this.accelerators.set(menu);
	}

	pressAccelerator(name: string, window: ShellWindow): void {
		this.accelerators.press(name, window);
	}

	showMessageBox(options: MessageBoxOptions): Promise<number> {
		return showMessageBox(options, this.reaper, this.focusedWindow(), this.options.icon);
	}

	openUrl(url: string): void {
		openUrl(url);
	}

	watchProcess(id: number): () => void {
		this.reaper.watch(id);
		return () => this.reaper.forget(id);
	}

	handle(name: string, handler: (sender: ShellWindow, ...args: never[]) => unknown): void {
		// Arguments come from pages; the handler checks those that it can't trust.
		const run = handler as AnyHandler;
		this.handlers.set(name, (sender, ...args) => run((sender as Sender).window, ...args));
	}

	broadcast(name: string, ...args: unknown[]): void {
		for (const window of this.open.values()) {
			window.send(name, ...args);
		}
	}

	quit(): Promise<void> {
		this.quitting ??= (async () => {
			// From now on, another start becomes a new instance, and waits until this browser has ended.
			this.release();
			for (const window of this.windows()) {
				window.endPageResources();
			}
			// One that hangs answers nothing, and its helpers would go on writing into the profile.
			const force = setTimeout(() => this.reaper.endFamily(this.browser.process.pid!), browserEndTimeout); // it has started
			// Closed in this way, the browser writes the local storage before it ends.
			await this.browser.devtools.send("Browser.close").catch(() => {});
			await this.browser.ended;
			clearTimeout(force);
			await this.server.hearOut();
			await this.storage.flush();
			this.server.close();
			this.debugging.end();
			this.reaper.end();
		})();
		return this.quitting;
	}
}

export type { RunningShell };

/** Null when the profile is in use: the running instance has received this start's command line through `onSecondStart`. */
export async function createShell(options: ShellOptions): Promise<Shell | null> {
	const profile = prepareProfile(options.name, options.profileFolder);
	const start = { commandLine: process.argv, workingFolder: process.cwd() };
	const lock = await becomeOnlyInstance(profile.profileFolder, start, (start) => options.onSecondStart?.(start));
	if (!lock) {
		return null;
	}
	const shell = new RunningShell({ ...options, applicationFolder: slashes(options.applicationFolder) }, profile, () => lock.release());
	await shell.start();
	return shell;
}
