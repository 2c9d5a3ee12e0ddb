// What a page loads until the first frame: the game of a new project, against a plain page with three.js.
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { lookup } from "mrmime";
import { chromium } from "playwright-core";
import { build } from "vite";
import { buildApplication } from "../scripts/build.mjs";
import { importTypescript } from "../scripts/run-typescript.mjs";
import { median } from "./median.mjs";

const rounds = 5;
/** A box with a light, as the manual of three.js begins. */
const plainPage = `
import { BoxGeometry, DirectionalLight, Mesh, MeshStandardMaterial, PerspectiveCamera, Scene, WebGLRenderer } from "three";
const renderer = new WebGLRenderer({ canvas: document.querySelector("canvas") });
const camera = new PerspectiveCamera(60, 1, 0.1, 100);
camera.position.z = 4;
const scene = new Scene().add(new Mesh(new BoxGeometry(), new MeshStandardMaterial()), new DirectionalLight());
renderer.setAnimationLoop(() => renderer.render(scene, camera));`;

function extract(archive, folder) {
	mkdirSync(folder, { recursive: true });
	// Drops the folder at the top of the archive, so its content lies directly in the target.
	execFileSync("tar", ["xzf", archive, "-C", folder, "--strip-components=1"]);
}

/** A new project with the packages that it installs. What these need themselves lies further up. */
function layOutGame(application, folder) {
	extract(join(application, "templates/vanillajs.tgz"), folder);
	const digests = JSON.parse(readFileSync(join(application, "korvale-packages/digests.json"), "utf8"));
	// The digests map a package's name to its archive. Each is unpacked under that name in
	// node_modules, where the build looks for it.
	for (const [name, { file }] of Object.entries(digests)) {
		extract(join(application, "korvale-packages", file), join(folder, "node_modules", name));
	}
}

function layOutPlainPage(folder) {
	mkdirSync(folder, { recursive: true });
	// The empty icon keeps the browser from asking for a favicon, which this folder doesn't have.
	writeFileSync(
		join(folder, "index.html"),
		'<!doctype html><link rel="icon" href="data:,"><canvas></canvas><script type="module" src="/main.js"></script>',
	);
	writeFileSync(join(folder, "main.js"), plainPage);
}

/** Sends files as web servers do, compressed, and counts the bytes. */
async function serve(folder) {
	const sent = { bytes: 0 };
	const server = createServer((request, response) => {
		// Only a path that ends in a slash is changed: "/" becomes "/index.html", while "/main.js"
		// stays.
		const path = new URL(request.url, "http://localhost").pathname.replace(/\/$/, "/index.html");
		const content = gzipSync(readFileSync(join(folder, path)));
		// Counts the compressed bodies alone, without headers.
		sent.bytes += content.length;
		response.writeHead(200, { "content-type": lookup(path) ?? "application/octet-stream", "content-encoding": "gzip" }).end(content);
	});
	// Port 0 lets the system choose a free one, which is known only once the server listens.
	await new Promise((resolve) => server.listen(0, "127.0.0.1", resolve));
	return { address: `http://127.0.0.1:${server.address().port}/`, sent, end: () => server.close() };
}

/** In the page, before anything else: notes when something is drawn for the first time. */
function watchDrawing() {
	for (const name of ["drawArrays", "drawElements", "drawArraysInstanced", "drawElementsInstanced"]) {
		const draw = WebGL2RenderingContext.prototype[name];
		// Wraps the WebGL 2 calls that draw and passes each one on unchanged. Only the first sets
		// the time, and since performance.now counts from the start of the navigation, that time
		// is already the wait for the first frame.
		WebGL2RenderingContext.prototype[name] = function (...args) {
			globalThis.firstFrame ??= performance.now();
			return draw.apply(this, args);
		};
	}
}

async function measure(browser, root) {
	await build({ root, logLevel: "error", build: { chunkSizeWarningLimit: Number.POSITIVE_INFINITY } });
	const { address, sent, end } = await serve(join(root, "dist"));
	const times = [];
	let bytes = 0;
	try {
		for (let round = 0; round < rounds; round++) {
			// Set back for each round, so the bytes returned are those of the last round and not a
			// sum of all five.
			sent.bytes = 0;
			// Without what the round before has kept.
			const context = await browser.newContext({ viewport: { width: 400, height: 300 } });
			const page = await context.newPage();
			// Has to be added before the page is opened, or its scripts could draw before the
			// calls are wrapped.
			await page.addInitScript(watchDrawing);
			await page.goto(address);
			// Waits until the time is set and takes it out of the handle. The bytes are read right
			// after, so what the page loads later isn't counted.
			times.push(await (await page.waitForFunction(() => globalThis.firstFrame)).jsonValue());
			bytes = sent.bytes;
			await context.close();
		}
		return { bytes, time: median(times) };
	} finally {
		end();
	}
}

export default async function benchGames(report) {
	const application = await buildApplication();
	// The packages of this repository are found from here.
	const folder = mkdtempSync(join(application, "games-"));
	const { findChromium, testBrowserFlags } = await importTypescript("tests/support/chromium.ts");
	const browser = await chromium.launch({ executablePath: findChromium(), args: testBrowserFlags });
	try {
		const [game, plain] = [join(folder, "game"), join(folder, "plain")];
		layOutGame(application, game);
		layOutPlainPage(plain);
		// The awaits run one after the other, so the two pages never build or load at the same
		// time and don't slow each other down.
		const [own, least] = [await measure(browser, game), await measure(browser, plain)];
		if (process.env.KORVALE_BENCH_DETAILS) console.log({ own, least });
		// A game of 700 kB against a plain page of 200 kB gives 3.5.
		report("bytes until a new game's first frame, of a plain page", own.bytes / least.bytes, 3.5);
		// No finite ratio exceeds infinity, so the time is there to be read, not to be held to a
		// limit.
		report("time until then, of a plain page", own.time / least.time, Number.POSITIVE_INFINITY);
	} finally {
		// The browser is closed before the folder with the pages is removed.
		await browser.close();
		rmSync(folder, { recursive: true, force: true });
	}
}
