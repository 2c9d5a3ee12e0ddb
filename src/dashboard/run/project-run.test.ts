/*
 * Tests how a run waits for trust, shows its game and ends, without real programs. The tests play
 * the user through `answer` and the server through its two observables, while the modules that
 * install and start are mocked.
 */
import { Observable } from "korvale/observable";
import { expect, test, vi } from "vitest";
import { system } from "../../../tests/support/file-shell.ts";
import { ProjectRun } from "./project-run.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

/**
 * Replaced at each question by the function that settles it. The tests call it right after
 * `start`, so they rely on the question being asked before `start` first waits.
 */
let answer: (isTrusted: boolean) => void = () => {};
vi.mock("../../project/load/trust.ts", () => ({ askForTrust: () => new Promise<boolean>((resolve) => (answer = resolve)) }));

const server = { onGetDataObservable: new Observable<string>(), onExitObservable: new Observable<number>() };
vi.mock("../../project/install/korvale-packages.ts", () => ({ provideKorvalePackages() {} }));
vi.mock("../../project/install/package-managers.ts", () => ({
	readPackageManager: () => "npm",
	install: () => ({ code: 0 }),
	startPackageManager: async () => server,
}));

test("a project that leaves the dashboard while its user is asked for trust isn't started", async () => {
	const showProgress = vi.fn(() => ({ setMessage() {}, setProcess() {}, end() {} }));
	const run = new ProjectRun("/game/project.kvleditor", () => {}, showProgress);
	const start = run.start();
	// The order is the point: the run is disposed while the question is open, and the consent that
	// follows must have no effect.
	run.dispose();
	answer(true);
	await start;
	expect(showProgress).not.toHaveBeenCalled();
});

test.each([
	["its own window, and ends when that is closed", "The game has its own window.\n", [], []],
	["the browser, and an end of its server is told", "", ["http://localhost:5173"], [expect.stringContaining("server ended")]],
])("a game is shown in %s", async (_, printed, shown, failures) => {
	const opened: string[] = [];
	Object.assign(system, { openUrl: (url: string) => opened.push(url) });
	const told: (string | undefined)[] = [];
	const run = new ProjectRun(
		"/game/project.kvleditor",
		() => {},
		() => ({ setMessage() {}, setProcess() {}, end: (failure) => told.push(failure) }),
	);
	const start = run.start();
	answer(true);
	await start;
	// The address is printed in both cases. Only the line before it differs, and it decides
	// whether the browser opens and whether the exit counts as a failure.
	server.onGetDataObservable.notify(`${printed}  Local: http://localhost:5173/\n`);
	server.onExitObservable.notify(0);
	// `end` can be called without a failure, which leaves undefined in the list, so such calls are
	// filtered out.
	expect([run.state, opened, told.filter(Boolean)]).toEqual(["resting", shown, failures]);
});
