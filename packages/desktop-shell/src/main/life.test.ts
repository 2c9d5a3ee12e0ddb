/*
 * Runs the shell's main process as a real child process, kills, halts or restarts it or its
 * browser, and checks what survives. A bundled script is started by start(), and state() reads
 * what it prints, one JSON line per call, so the number and order of those calls matter. Leftover
 * processes are looked up with ps. All tests share one folder and thus one browser profile: the
 * first test needs it fresh, and later ones continue with the count that earlier ones stored.
 */
import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { mkdtempSync, readdirSync, readlinkSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test } from "vitest";
import { buildTestPage } from "../testing/open-shell.ts";
import { findBrowser } from "./browser/find-browser.ts";

let folder: string;
let page: string;
// Beside the sources, where its packages are found.
const script = fileURLToPath(new URL(`../../.main-process-${process.pid}.mjs`, import.meta.url));

beforeAll(async () => {
	folder = mkdtempSync(join(tmpdir(), "shell-life-"));
	page = await buildTestPage(folder);
	await build({
		entryPoints: [fileURLToPath(new URL("../testing/main-process.ts", import.meta.url))],
		outfile: script,
		bundle: true,
		packages: "external",
		platform: "node",
		format: "esm",
		logLevel: "error",
	});
});

afterAll(() => {
	rmSync(script, { force: true });
	rmSync(folder, { recursive: true, force: true, maxRetries: 20 });
});

// A test that fails leaves none that the next one would meet.
const started = new Set<ReturnType<typeof start>>();
// Waiting for the exit matters because the next test starts in the same profile. For a process
// that has already ended, the kill does nothing and the promise is already resolved.
afterEach(async () => {
	for (const { main, ended } of started) {
		main.kill("SIGKILL");
		await ended;
	}
	started.clear();
});

/**
 * One printed line. Each kind of report fills only its own fields, so all are optional.
 */
interface State {
	seen?: string;
	ids?: number[];
	alreadyRuns?: boolean;
	secondStart?: string[];
	browserGone?: boolean;
}

function start(...args: string[]): { main: ChildProcess; state(): Promise<State>; ended: Promise<unknown> } {
	const main = spawn(process.execPath, [script, folder, page, ...args], { stdio: ["ignore", "pipe", "inherit"] });
	const lines = createInterface({ input: main.stdout })[Symbol.asyncIterator]();
	const life = {
		main,
		// If the process ends without printing another line, the value is undefined and JSON.parse
		// throws, so the test fails at once instead of waiting.
		state: async () => JSON.parse((await lines.next()).value),
		ended: new Promise((resolve) => main.once("exit", resolve)),
	};
	started.add(life);
	return life;
}

/** Everything on this machine that belongs to the test's profile or was opened by its page. */
function leftOvers(ids: number[] = []): string[] {
	// Without -ww, long command lines could be cut off before the folder's name. Zombies (state Z)
	// have already ended and don't count. The main process has the folder among its arguments, so
	// it is listed as well while it runs.
	const lines = execFileSync("ps", ["-A", "-ww", "-o", "pid=,stat=,args="], { encoding: "utf8" }).split("\n");
	return lines.filter((line) => !/^\s*\d+\s+Z/.test(line) && (line.includes(folder) || ids.includes(Number.parseInt(line, 10))));
}

/**
 * The browser's helper processes can have the same flag, but their parent isn't the main process.
 * In "500 400 … --user-data-dir=…", 400 is compared with main.pid and 500 is returned. Without a
 * match the result is NaN.
 */
const browserOf = (main: ChildProcess) => {
	const text = execFileSync("ps", ["-A", "-ww", "-o", "pid=,ppid=,args="], { encoding: "utf8" });
	return Number(
		text
			.split("\n")
			.find((line) => line.includes("--user-data-dir") && Number(line.trim().split(/\s+/)[1]) === main.pid)
			?.trim()
			.split(" ")[0],
	);
};

test("a killed main process takes everything along, and the next start keeps the settings", async () => {
	const first = start();
	const { ids = [], seen } = await first.state();
	expect(seen).toBe("0");
	expect(ids).toHaveLength(3);
	first.main.kill("SIGKILL");
	// At once: the old browser may still be ending.
	const second = start();
	const state = await second.state();
	expect(state.seen).toBe("1");
	// The second instance uses the same folder and would be listed too, so only the ids of the
	// first one are kept.
	await expect.poll(() => leftOvers(ids).filter((line) => ids.includes(Number.parseInt(line, 10))), { timeout: 5000 }).toEqual([]);

	process.kill(browserOf(second.main), "SIGKILL");
	// The main process outlives its browser just long enough to report this, then ends without a
	// signal from the test.
	expect(await second.state()).toEqual({ browserGone: true });
	await second.ended;
	await expect.poll(() => leftOvers(state.ids), { timeout: 5000 }).toEqual([]);

	const third = start();
	const { ids: last, seen: kept } = await third.state();
	// A killed browser may not have saved its latest count, so only a return to zero counts as a
	// loss.
	expect(Number(kept)).toBeGreaterThan(0);
	third.main.kill("SIGTERM");
	await third.ended;
	await expect.poll(() => leftOvers(last), { timeout: 5000 }).toEqual([]);
}, 60_000);

test("a browser that hangs ends with the application all the same", async () => {
	const { main, state, ended } = start();
	const { ids } = await state();
	// A stopped process doesn't react to SIGTERM or to requests, but SIGKILL still ends it.
	process.kill(browserOf(main), "SIGSTOP");
	main.kill("SIGTERM");
	await ended;
	await expect.poll(() => leftOvers(ids), { timeout: 5000 }).toEqual([]);
}, 40_000);

test("a browser that somebody left in the profile makes way", async () => {
	// Chromium refuses to run as root with its sandbox.
	const sandbox = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
	const stranger = spawn(findBrowser(), ["--headless", `--user-data-dir=${folder}/.profile`, ...sandbox, "about:blank"], {
		stdio: "ignore",
	});
	onTestFinished(() => void stranger.kill("SIGKILL"));
	// A browser that was killed may have left a lock, too.
	const lock = join(folder, ".profile", "SingletonLock");
	// The lock is a link whose target is the host name and process id, such as "host-4711".
	// Comparing the id makes sure that this browser holds the profile, not an earlier one.
	await expect.poll(() => readlinkSync(lock), { timeout: 10_000 }).toBe(`${hostname()}-${stranger.pid}`);
	const { main, state, ended } = start();
	expect((await state()).ids).toHaveLength(3);
	expect(stranger.signalCode).toBe("SIGKILL");
	main.kill("SIGTERM");
	await ended;
}, 30_000);

test("a lock that a browser left behind never ends another program", async () => {
	const stranger = spawn("sleep", ["1000"], { stdio: "ignore" });
	const lock = join(folder, ".profile", "SingletonLock");
	// symlinkSync fails if the name is already taken.
	rmSync(lock, { force: true });
	symlinkSync(`${hostname()}-${stranger.pid}`, lock);
	const { main, state, ended } = start();
	expect((await state()).ids).toHaveLength(3);
	main.kill("SIGTERM");
	await ended;
	// Both stay null only while the program is still running: it has neither exited nor been ended
	// by a signal.
	expect([stranger.exitCode, stranger.signalCode]).toEqual([null, null]);
	stranger.kill();
}, 40_000);

test.each<[string, (database: string) => void]>([
	["damaged", (database) => readdirSync(database).map((name) => writeFileSync(join(database, name), "rubbish"))],
	["lost", (database) => rmSync(database, { recursive: true, maxRetries: 20 })],
])(
	"the settings survive a browser profile that is %s",
	async (_, damage) => {
		const first = start();
		const { seen } = await first.state();
		first.main.kill("SIGTERM");
		await first.ended;
		damage(join(folder, ".profile/Default/Local Storage/leveldb"));
		const second = start();
		// Counting goes on from the value before the damage: after "4", the next start must report
		// 5, although the database is unusable or gone.
		expect(Number((await second.state()).seen)).toBe(Number(seen) + 1);
		second.main.kill("SIGTERM");
		await second.ended;
	},
	40_000,
);

test("a second start hands its command line over and ends", async () => {
	const first = start();
	await first.state();
	const second = start("--flag", "/a b/project.kvleditor");
	expect(await second.state()).toEqual({ alreadyRuns: true });
	// The promise resolves with the first argument of "exit", the exit code, which would be null
	// after a signal.
	expect(await second.ended).toBe(0);
	expect(await first.state()).toEqual({ secondStart: [folder, page, "--flag", "/a b/project.kvleditor"] });
	first.main.kill("SIGTERM");
	await first.ended;
});

test("a halted instance keeps its place, and takes over the start when it goes on", async () => {
	const first = start();
	await first.state();
	first.main.kill("SIGSTOP");
	const second = start("/p/project.kvleditor");
	// The halted process can't answer, yet the second start must neither run beside it nor wait
	// for it to go on.
	expect(await second.state()).toEqual({ alreadyRuns: true });
	first.main.kill("SIGCONT");
	expect((await first.state()).secondStart).toContain("/p/project.kvleditor");
	first.main.kill("SIGTERM");
	await first.ended;
}, 40_000);

test("of many starts at once after a crash, exactly one runs", async () => {
	const crashed = start();
	await crashed.state();
	crashed.main.kill("SIGKILL");
	await crashed.ended;
	const starts = Array.from({ length: 4 }, () => start());
	const outcomes = await Promise.all(starts.map(async ({ state }) => ((await state()).alreadyRuns ? "told" : "runs")));
	// Sorting makes the result independent of which start wins.
	expect(outcomes.sort()).toEqual(["runs", "told", "told", "told"]);
	for (const { main } of starts) {
		main.kill("SIGTERM");
	}
	await Promise.all(starts.map(({ ended }) => ended));
	await expect.poll(() => leftOvers(), { timeout: 5000 }).toEqual([]);
}, 40_000);
