/*
 * Type-checks and bundles the scripts of a project, serves its `public` folder on a local port and
 * opens it in a browser. The steps build on each other: packages are linked first, then types
 * checked, then a small main program bundled into the served folder. The server breaks off some
 * scene files halfway, so the game shows only if its loader copes with that. Callers get the page
 * and its console lines, and must call `close` to end browser and server.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { dirname, extname, join, resolve } from "node:path";
import { build } from "esbuild";
import { chromium, type Page } from "playwright-core";
import { findChromium, testBrowserFlags } from "./chromium.ts";
import type { TestWindow } from "./window.ts";

export interface ExportedGame {
	page: Page;
	/** The lines of its console. */
	said: string[];
	close(): Promise<void>;
}

/**
 * Written to `src/main.ts`, so `./scripts` means the project's own index of scripts.
 */
const main = `
	import { Engine, Scene } from "@korvale/core";
	import { loadScene, scriptsMap } from "./scripts";
	const engine = new Engine(document.querySelector("canvas"));
	await engine.initialize();
	const scene = new Scene(engine);
	await loadScene("/scene/", "main.korvale", scene, scriptsMap);
	engine.runRenderLoop(() => scene.render());`;

const page = `<body style="margin:0"><canvas style="width:100vw;height:100vh"></canvas><script type="module" src="game/main.js"></script>`;

const types: Record<string, string> = { ".html": "text/html", ".js": "text/javascript" };

/** What a project has exported last, in a page of its own: with the project's packages and an ordinary bundler. */
export async function openExportedGame({ projectFolder }: TestWindow, viewport: { width: number; height: number }): Promise<ExportedGame> {
	const pathOf = (name: string) => join(projectFolder, name);
	// Returns the full path, so that a file just written can serve as entry point.
	const write = (name: string, content: string) => {
		mkdirSync(dirname(pathOf(name)), { recursive: true });
		writeFileSync(pathOf(name), content);
		return pathOf(name);
	};
	// The stand-in for the registry hands out packages without content.
	for (const name of ["three", "three-mesh-bvh", "meshoptimizer"].filter((name) => existsSync(`node_modules/${name}`))) {
		// A link can't be made where something exists already. Its target is made absolute, as a
		// relative one would be read from the folder of the link.
		rmSync(pathOf(`node_modules/${name}`), { recursive: true, force: true });
		symlinkSync(resolve("node_modules", name), pathOf(`node_modules/${name}`));
	}
	const { compilerOptions } = JSON.parse(readFileSync("templates/vanillajs/tsconfig.json", "utf8"));
	// With `types` empty, no type packages are drawn in on their own.
	write("tsconfig.json", JSON.stringify({ compilerOptions: { ...compilerOptions, types: [] }, include: ["src"] }));
	// With the index of all scripts. What it finds wrong stands in the failure.
	execFileSync(process.execPath, ["node_modules/typescript/bin/tsc", "-p", projectFolder], { encoding: "utf8" });
	await build({
		entryPoints: [write("src/main.ts", main)],
		bundle: true,
		splitting: true,
		format: "esm",
		outdir: pathOf("public/game"),
		logLevel: "error",
	});
	write("public/index.html", page);
	// Counts only requests for scene files that exist: the 1st, the 21st, the 41st and so on are
	// broken off.
	let answers = 0;
	const server = createServer(({ url = "/" }, response) => {
		const [name] = url.split("?");
		const path = pathOf(`public${decodeURIComponent(name === "/" ? "/index.html" : name!)}`);
		// As a phone that leaves its Wi-Fi.
		if (name!.startsWith("/scene/") && existsSync(path) && answers++ % 20 === 0) {
			// Promises the full length but sends half, 500 of 1000 bytes, then cuts the
			// connection. The browser thus sees a failed load, not a short file.
			const bytes = readFileSync(path);
			response.writeHead(200, { "content-length": bytes.length });
			response.write(bytes.subarray(0, bytes.length / 2), () => response.destroy());
			return;
		}
		response.writeHead(existsSync(path) ? 200 : 404, { "content-type": types[extname(path)] ?? "application/octet-stream" });
		response.end(existsSync(path) ? readFileSync(path) : undefined);
	}).listen(0, "127.0.0.1");
	const browser = await chromium.launch({ executablePath: findChromium(), args: [...testBrowserFlags, "--no-sandbox"] });
	// The browser goes first, as its open connections would hold up the server's end.
	const close = async () => {
		await browser.close();
		server.close();
	};
	try {
		const page = await browser.newPage({ viewport });
		// Filled from before the page is opened, so that messages during loading are kept.
		// Uncaught errors land in the same list.
		const said: string[] = [];
		page.on("console", (message) => said.push(message.text()));
		page.on("pageerror", (error) => said.push(String(error)));
		await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
		return { page, said, close };
	} catch (error) {
		await close();
		throw error;
	}
}
