/*
 * Runs terminals and the probes for installed programs against a fake desktop shell, so no program
 * is started. The tests play the program: they call `onData`, `onLongData` and `onExit` on the one
 * fake terminal, and check what arrives at the listeners and waiters. That terminal is shared by
 * all tests.
 */
import { beforeEach, expect, test, vi } from "vitest";

/**
 * Vitest moves `vi.mock` above the imports, so what its factory uses has to be hoisted as well.
 */
const shell = vi.hoisted(() => ({
	start: vi.fn(),
	terminal: {
		onData: (_: string) => {},
		onLongData: async (_: Uint8Array) => {},
		onExit: (_: number) => {},
		write: vi.fn(),
		resize: vi.fn(),
		kill: vi.fn(),
	},
	platform: "linux",
}));

vi.mock("desktop-shell/page", () => ({
	application: {
		// A getter, so that a test can change the platform after the module was mocked.
		get platform() {
			return shell.platform;
		},
		env: {},
	},
	terminals: { start: shell.start },
	paths: { basename: (path: string) => path },
}));

const { execNodePty } = await import("./node-pty.ts");
/**
 * The module is kept whole because `packageManagerAvailable` is reassigned there: reading it
 * through `process` gives the current value, while a destructured copy would stay false.
 */
const process = await import("./process.ts");

beforeEach(() => {
	vi.clearAllMocks();
	// Clearing forgets the calls. The terminal is set again because one test below makes every
	// start resolve to null.
	shell.start.mockResolvedValue(shell.terminal);
	shell.platform = "linux";
});

test("a terminal reports its output in order and its exit code to every waiter", async () => {
	const terminal = await execNodePty("node --version");
	const output: string[] = [];
	terminal.onGetDataObservable.add((text) => output.push(text));
	const killed = vi.fn();
	terminal.onKillObservable.add(killed);
	// This waiter asks before the end and the one below after it; both must get status 3.
	const early = terminal.wait();
	expect(terminal.exitCode).toBe(-1);

	shell.terminal.onData("v20");
	shell.terminal.onData(".1");
	terminal.kill();
	// Killing is only a request: the terminal counts as exited once the shell reports its exit.
	expect(terminal.exited).toBe(false);
	shell.terminal.onExit(3);
	expect([await early, await terminal.wait(), terminal.exitCode, terminal.exited]).toEqual([3, 3, 3, true]);
	expect(output).toEqual(["v20", ".1"]);

	// After the exit nothing may reach the shell any more. The single calls counted below come
	// from the `kill` before it.
	terminal.kill();
	terminal.write("x");
	terminal.resize(10, 10);
	expect(killed).toHaveBeenCalledTimes(1);
	expect(shell.terminal.kill).toHaveBeenCalledTimes(1);
	expect(shell.terminal.write).not.toHaveBeenCalled();
	expect(shell.terminal.resize).not.toHaveBeenCalled();
});

test("a view is given all output until its terminal is killed, and is waited for when that is long", async () => {
	const terminal = await execNodePty("", { interactive: true });
	const heard: string[] = [];
	const seen: (string | Uint8Array)[] = [];
	let endReading = () => {};
	terminal.onGetDataObservable.add((text) => heard.push(text));
	terminal.showIn({ write: (text) => seen.push(text), hasRead: () => new Promise((resolve) => (endReading = resolve)) });

	// "ö" takes two bytes in UTF-8, so this shows that listeners get decoded text while the view
	// gets the bytes themselves.
	const long = new TextEncoder().encode("zwölf");
	shell.terminal.onData("one");
	const hasRead = vi.fn();
	const reading = shell.terminal.onLongData(long).then(hasRead);
	expect([heard, seen]).toEqual([
		["one", "zwölf"],
		["one", long],
	]);
	// Gives waiting callbacks a turn, in which `hasRead` must not run, as the view hasn't finished
	// reading.
	await Promise.resolve();
	expect(hasRead).not.toHaveBeenCalled();
	endReading();
	await reading;

	terminal.kill();
	shell.terminal.onData("late");
	// This would never resolve if the killed terminal still waited for the view, since nobody
	// calls `endReading` again.
	await shell.terminal.onLongData(long);
	expect(seen).toHaveLength(2);
});

test("a terminal that can't start is an error", async () => {
	shell.start.mockResolvedValue(null);
	await expect(execNodePty("")).rejects.toThrow("Failed to create node-pty instance.");
});

test("the user's shell is forced on Windows only", async () => {
	vi.stubGlobal("localStorage", { getItem: () => "C:\\Windows\\System32\\cmd.exe" });
	await execNodePty("dir");
	// The fourth argument of `start` is the shell to use; undefined leaves the choice open.
	expect(shell.start.mock.lastCall?.[3]).toBeUndefined();
	shell.platform = "win32";
	await execNodePty("dir");
	expect(shell.start.mock.lastCall?.[3]).toBe("C:\\Windows\\System32\\cmd.exe");
	vi.unstubAllGlobals();
});

// "constructor" is a name that every plain object inherits. It must lead to yarn like any unknown
// name, and not to that inherited member.
test.each([
	["npm", "npm -v"],
	["pnpm", "pnpm -v"],
	["bun", "bun -v"],
	["yarn", "yarn -v"],
	["constructor", "yarn -v"],
	[undefined, "yarn -v"],
])("%s is looked for with %s", async (packageManager, command) => {
	const available = process.isPackageManagerAvailable(packageManager);
	// The probe starts its terminal asynchronously, so the exit may only be reported after the
	// start was seen.
	await vi.waitFor(() => expect(shell.start).toHaveBeenCalledWith(command, expect.any(String), {}, undefined));
	await Promise.resolve();
	shell.terminal.onExit(0);
	expect(await available).toBe(true);
});

// The first start fails and leaves the flag false, the second ends with 0 and sets it, and the
// question for bun then starts nothing: two starts in all.
test("a package manager that answered is not asked again, whichever it was", async () => {
	shell.start.mockResolvedValueOnce(null);
	await process.checkPackageManagerAvailable("npm");
	expect(process.packageManagerAvailable).toBe(false);
	const check = process.checkPackageManagerAvailable("npm");
	await vi.waitFor(() => expect(shell.start).toHaveBeenCalledTimes(2));
	await Promise.resolve();
	shell.terminal.onExit(0);
	await check;
	expect(process.packageManagerAvailable).toBe(true);
	await process.checkPackageManagerAvailable("bun");
	expect(shell.start).toHaveBeenCalledTimes(2);
});

test.each([
	[undefined, null],
	[["node", "app"], null],
	[["node", "app", "--a", "--b"], null],
	[["node", "app", "korvale-editor:x/../Downloads/project.kvleditor"], null],
	[["node", "app", "--a", "/p/project.kvleditor", "/other"], "/p/project.kvleditor"],
])("the project file of %j is %s", (commandLine, expected) => {
	expect(process.getFilePathArgument(commandLine)).toBe(expected);
});
