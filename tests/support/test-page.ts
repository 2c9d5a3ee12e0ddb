import { type Browser, chromium, type Page } from "playwright-core";
import { inject } from "vitest";
import { findChromium, testBrowserFlags } from "./chromium.ts";

type Functions<M> = { [K in keyof M as M[K] extends (...args: never[]) => unknown ? K : never]: M[K] };

export interface TestPage<M> {
	page: Page;
	/** Runs an exported function of the page module in the page; arguments and result travel as plain data. */
	call<K extends keyof Functions<M> & string>(
		name: K,
		...args: M[K] extends (...args: infer A) => unknown ? A : never
	): Promise<M[K] extends (...args: never[]) => infer R ? Awaited<R> : never>;
	close(): Promise<void>;
}

export interface TestPageOptions {
	width?: number;
	height?: number;
	deviceScaleFactor?: number;
	/** For a browser of its own, beside the flags of all tests. */
	flags?: string[];
}

let browser: Promise<Browser> | undefined;

async function connectBrowser(): Promise<Browser> {
	const answer = await fetch(`${inject("pageServer")}browser/${process.env.VITEST_POOL_ID}`);
	return chromium.connect(await answer.text());
}

/**
 * Opens an empty page and loads one module of this repository into it, compiled as in the application.
 *
 *     const scenes = await openTestPage<typeof import("./scenes.page.ts")>("packages/korvale/src/draw/scenes.page.ts");
 *     const pixels = await scenes.call("drawBox", { color: [1, 0, 0] });
 */
export async function openTestPage<M>(modulePath: string, options: TestPageOptions = {}): Promise<TestPage<M>> {
	const own = options.flags && (await chromium.launch({ executablePath: findChromium(), args: [...testBrowserFlags, ...options.flags] }));
	if (!own) {
		browser ??= connectBrowser();
	}
	const context = await (own ?? (await browser!)).newContext({
		viewport: { width: options.width ?? 640, height: options.height ?? 480 },
		deviceScaleFactor: options.deviceScaleFactor ?? 1,
	});
	// Seven of them share the machine.
	context.setDefaultTimeout(60_000);
	const page = await context.newPage();
	const errors: string[] = [];
	page.on("pageerror", (error) => errors.push(String(error.stack ?? error)));
	await page.goto(inject("pageServer"));
	// As text, since the test runner rewrites dynamic imports in functions.
	await page.evaluate(`import("/pages.js").then(async ({ pages }) => { window.testModule = await pages["../../${modulePath}"](); })`);
	return {
		page,
		async call(name, ...args) {
			const result = await page.evaluate(
				([name, args]) => (window as unknown as { testModule: Record<string, (...args: unknown[]) => unknown> }).testModule[name]!(...args),
				[name, args] as [string, unknown[]],
			);
			if (errors.length > 0) {
				throw new Error(`The page failed:\n${errors.splice(0).join("\n")}`);
			}
			return result as never;
		},
		close: () => (own ?? context).close(),
	};
}
