// From the start of the built application to the dashboard's first paint, against a bare Chromium app window.
import { spawn } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { chromium } from "playwright-core";
import { buildApplication } from "../scripts/build.mjs";
import { browsers, onPath } from "../scripts/install.mjs";
import { median } from "./median.mjs";

const rounds = 7;
/** A display of its own where there is a program for one; without, both sides run headless. */
async function openDisplay() {
	if (!onPath(["Xvfb"])) {
		// Both sides take their settings from here, so they run headless together or not at all.
		return { env: { ...process.env, KORVALE_HEADLESS: "1" }, flags: ["--headless"], close: () => {} };
	}
	// With this option the server picks a free display and writes its number to descriptor 3, the
	// fourth entry of `stdio`. Waiting for that number also means the server is up.
	const server = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1600x900x24"], { stdio: ["ignore", "ignore", "ignore", "pipe"] });
	const number = await new Promise((resolve) => server.stdio[3].once("data", (data) => resolve(String(data).trim())));
	return { env: { ...process.env, DISPLAY: `:${number}`, KORVALE_HEADLESS: "0" }, flags: [], close: () => server.kill() };
}

async function end(child) {
	// Listens before the signal is sent, so that a quick exit isn't missed.
	const ended = new Promise((resolve) => child.once("exit", resolve));
	child.kill("SIGTERM");
	await ended;
}

/**
 * Kept as text because it runs in both pages. `buffered` also delivers paints that happened before
 * the question, and adding the time origin turns the page's own time into milliseconds since the
 * epoch, which compare with `Date.now()` here.
 */
const firstPaint = `new Promise((resolve) => {
	new PerformanceObserver((list) => resolve(performance.timeOrigin + list.getEntries()[0].startTime)).observe({ type: "paint", buffered: true });
})`;

/** The page tells by itself when it was painted. A full stop is as empty as a page can be and still paint. */
async function measureBareWindow({ env, flags }, profile) {
	let painted;
	const paint = new Promise((resolve) => {
		painted = resolve;
	});
	const server = createServer((request, response) => {
		// The page sends its paint time as the end of the path: "/painted/1500.5" gives 1500.5.
		if (request.url.startsWith("/painted/")) {
			painted(Number(request.url.slice("/painted/".length)));
		}
		response.setHeader("content-type", "text/html");
		response.end(`<!doctype html><body>.<script>${firstPaint}.then((time) => fetch("/painted/" + time))</script>`);
	});
	await new Promise((resolve) => server.listen(0, "127.0.0.1", resolve));
	// Chromium doesn't start its sandbox as root. Where the platform has no `getuid`, the list
	// stays empty.
	const sandbox = process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : [];
	const address = `http://127.0.0.1:${server.address().port}/`;
	const start = Date.now();
	const browser = spawn(
		process.env.KORVALE_CHROMIUM ?? onPath(browsers),
		[`--user-data-dir=${profile}`, "--no-first-run", ...sandbox, ...flags, flags.length > 0 ? address : `--app=${address}`],
		{ env, stdio: "ignore" },
	);
	// Uses the time the page reports, not the moment the message arrives, so the request adds
	// nothing.
	const time = (await paint) - start;
	await end(browser);
	// Connections the browser kept open would otherwise hold the server and with it the process.
	server.closeAllConnections();
	server.close();
	return time;
}

async function measureApplication({ env }, profile, build) {
	const portFile = join(profile, "DevToolsActivePort");
	// A port file left by the round before would end the wait below at once and lead to a port
	// nobody listens on.
	rmSync(portFile, { force: true });
	const start = Date.now();
	const application = spawn(process.execPath, [join(build, "main/index.js")], {
		env: { ...env, KORVALE_PROFILE: profile, KORVALE_DEBUGGING_PORT: "0" },
		stdio: "ignore",
	});
	// Looked at late, so that the looking costs nothing.
	await setTimeout(2500);
	while (!existsSync(portFile)) {
		await setTimeout(50);
	}
	// The first line of the file is the port that was really opened.
	const browser = await chromium.connectOverCDP(`http://127.0.0.1:${readFileSync(portFile, "utf8").split("\n")[0]}`);
	const dashboard = browser
		.contexts()[0]
		.pages()
		.find((page) => page.url().includes("/dashboard.html"));
	// The browser noted the paint when it happened, so asking seconds later gives the same time.
	const time = (await dashboard.evaluate(firstPaint)) - start;
	await browser.close();
	await end(application);
	return time;
}

export default async function benchStart(report) {
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	const folder = mkdtempSync(join(tmpdir(), "korvale-start-"));
	const display = await openDisplay();
	const times = { bare: [], application: [] };
	try {
		// The first round makes the profiles and is not counted.
		for (let round = -1; round < rounds; round++) {
			// Both profiles are used again in each round, so the counted rounds start with
			// profiles that already exist.
			const bare = await measureBareWindow(display, join(folder, "bare"));
			const application = await measureApplication(display, join(folder, "application"), build);
			if (round >= 0) {
				times.bare.push(bare);
				times.application.push(application);
			}
		}
	} finally {
		display.close();
		rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
	}
	report("first paint of the dashboard", median(times.application) / median(times.bare), 1.5);
}
