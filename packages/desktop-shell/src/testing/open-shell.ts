import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { createShell, type Shell, type ShellOptions, type ShellWindow, type WindowOptions } from "../main/index.ts";
import type { Window } from "../main/windows/window.ts";
import type * as PageSide from "../page/index.ts";

export interface TestShell {
	shell: Shell;
	/** Empty, and removed at the end. */
	folder: string;
	open(options?: Partial<WindowOptions>): Promise<TestWindow>;
	end(): Promise<void>;
}

export interface TestWindow {
	window: ShellWindow;
	/** Runs a function in the page, with what `desktop-shell/page` exports as its first argument. */
	run<A extends unknown[], R>(action: (shell: typeof PageSide, ...args: A) => R, ...args: A): Promise<Awaited<R>>;
}

interface Evaluated {
	result: { value: unknown };
	exceptionDetails?: { text: string; exception?: { description?: string; value?: unknown } };
}

async function evaluate(window: ShellWindow, expression: string): Promise<unknown> {
	const outcome = await (window as Window).command<Evaluated>("Runtime.evaluate", {
		expression,
		awaitPromise: true,
		returnByValue: true,
		userGesture: true,
	});
	if (!outcome || outcome.exceptionDetails) {
		const { text = "The window is closed.", exception } = outcome?.exceptionDetails ?? {};
		throw new Error(exception?.description ?? String(exception?.value ?? text));
	}
	return outcome.result.value;
}

export const programsFor = (page: string) => ({ reaper: join(dirname(page), "reaper.cjs"), worker: join(dirname(page), "worker.cjs") });

/** A page that offers what `desktop-shell/page` exports as `shell`, and the shell's programs beside it. Returns its HTML file. */
export async function buildTestPage(folder: string): Promise<string> {
	const site = join(folder, ".site");
	await build({
		entryPoints: [fileURLToPath(new URL("page.ts", import.meta.url))],
		outfile: join(site, "page.js"),
		bundle: true,
		format: "iife",
		target: "chrome130",
		logLevel: "error",
	});
	await build({
		entryPoints: Object.fromEntries(
			["reaper", "worker"].map((name) => [name, fileURLToPath(new URL(`../main/${name}-program.ts`, import.meta.url))]),
		),
		outdir: site,
		outExtension: { ".js": ".cjs" },
		bundle: true,
		platform: "node",
		logLevel: "error",
	});
	writeFileSync(join(site, "page.html"), '<!doctype html><title>Test</title><body><script src="page.js"></script></body>');
	return join(site, "page.html");
}

/** The real shell with the installed browser, a profile of its own and the test page. */
export async function openShell(options: Partial<ShellOptions> = {}): Promise<TestShell> {
	const folder = mkdtempSync(join(tmpdir(), "shell-test-"));
	// What the user's own shell does at its start may take long, and is not made to be killed in the middle.
	process.env.SHELL = "/bin/sh";
	const page = await buildTestPage(folder);
	const shell = await createShell({
		name: "shell-test",
		title: "Shell test",
		version: "1.2.3",
		applicationFolder: dirname(page),
		isPackaged: false,
		programs: programsFor(page),
		profileFolder: join(folder, ".profile"),
		debuggingPort: 0,
		headless: true,
		...options,
	});
	if (!shell) {
		throw new Error("The test's profile is in use.");
	}
	return {
		shell,
		folder,
		async open(options = {}) {
			const window = await shell.createWindow({ kind: "test", page, ...options });
			if (!options.projectOf) {
				await window.setProject(folder);
			}
			await window.once("loaded");
			return {
				window,
				// The result travels as plain data.
				run: (action, ...args) => evaluate(window, `(${action})(shell, ...${JSON.stringify(args)})`) as never,
			};
		},
		async end() {
			await shell.quit();
			rmSync(folder, { recursive: true, force: true, maxRetries: 20 });
		},
	};
}
