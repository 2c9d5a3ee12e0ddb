/*
 * Tests what pages can start through the shell: terminals, processes, watchers, listeners and
 * workers. The functions given to `run` work in a page, while the code around them looks at the
 * results from outside, through files, process states and HTTP requests. Most tests share one
 * shell and one page; those that end a page, or need workers of their own, open another. Several
 * change `process.env` for a while and must put it back, since later tests use the same process.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { openShell, type TestShell, type TestWindow } from "../../testing/open-shell.ts";
import type { Window } from "../windows/window.ts";

let shell: TestShell;
let page: TestWindow;

beforeAll(async () => {
	shell = await openShell();
	page = await shell.open();
});

// `shell` is still undefined if opening it failed.
afterAll(() => shell?.end());

/**
 * Reads the state from `/proc`, so it needs Linux. An id without an entry there makes the read
 * throw, which counts as ended.
 */
const isAlive = (id: number) => {
	try {
		// A process that ended but was not collected yet still has an id.
		return !/^State:\s+Z/m.test(readFileSync(`/proc/${id}/status`, "utf8"));
	} catch {
		return false;
	}
};

describe("terminals", () => {
	test("a command is typed into the user's shell, and its exit code comes last", async () => {
		const { output, code } = await page.run(async ({ terminals }) => {
			// The parentheses make a subshell, so `exit 3` sets the status without ending the
			// shell in which it is typed.
			const terminal = await terminals.start("for i in 1 2 3; do echo line$i; done; (exit 3)", crypto.randomUUID());
			let output = "";
			terminal!.onData = (text) => {
				output += text;
			};
			// The properties are evaluated in order: `output` is read only after the exit code has
			// come, so it holds all text that arrived before.
			return { code: await new Promise((resolve) => (terminal!.onExit = resolve)), output };
		});
		expect(output).toMatch(/line1\r\nline2\r\nline3\r\n/);
		expect(code).toBe(3);
	});

	test("the user's shell remembers nothing of it", async () => {
		const { SHELL, HOME } = process.env;
		// With `HOME` in the test's folder, bash's default history file would appear there and not
		// among the user's own files.
		Object.assign(process.env, { SHELL: "/bin/bash", HOME: shell.folder });
		try {
			await page.run(async ({ terminals }) => {
				const terminal = await terminals.start("true", crypto.randomUUID());
				await new Promise((resolve) => (terminal!.onExit = resolve));
			});
			expect(existsSync(join(shell.folder, ".bash_history"))).toBe(false);
		} finally {
			Object.assign(process.env, { SHELL, HOME });
		}
	});

	test("nor does macOS's, whose settings name a file for its history", async () => {
		const { SHELL } = process.env;
		const [zsh, settings, history] = ["zsh", "zshrc", "history"].map((name) => join(shell.folder, name)) as [string, string, string];
		writeFileSync(settings, `HISTFILE='${history}'\n`);
		writeFileSync(zsh, `#!/bin/sh\nexec bash --rcfile '${settings}'\n`, { mode: 0o755 });
		process.env.SHELL = zsh;
		try {
			await page.run(async ({ terminals }) => {
				const terminal = await terminals.start("true", crypto.randomUUID());
				await new Promise((resolve) => (terminal!.onExit = resolve));
			});
			expect(existsSync(history)).toBe(false);
		} finally {
			process.env.SHELL = SHELL;
		}
	});

	test("a program runs with its arguments, takes input and learns its size", async () => {
		const result = await page.run(async ({ terminals }) => {
			// After `-c` and the script, "sh" becomes `$0` and the next argument `$1`. It must
			// come out as it was given, with `$(c)` not run.
			const terminal = await terminals.start("", crypto.randomUUID(), {
				file: "sh",
				args: ["-c", 'echo "$1"; read answer; echo "got $answer"; stty size', "sh", "a b; $(c)"],
				cols: 120,
				rows: 40,
			});
			let output = "";
			terminal!.onData = (text) => {
				output += text;
				// The script now waits in `read`, so the new size is set before `stty` asks for
				// it. `resize` takes columns first, but `stty size` prints rows first: 90 and 20
				// become "20 90".
				if (text.includes("a b")) {
					terminal!.resize(90, 20);
					terminal!.write("yes\r");
				}
			};
			await new Promise((resolve) => (terminal!.onExit = resolve));
			return output;
		});
		expect(result).toContain("a b; $(c)\r\n");
		expect(result).toContain("got yes\r\n20 90");
	});

	test.each([false, true])("a long output arrives whole before its exit code (its reader takes bytes: %s)", async (takesBytes) => {
		const { length, end, code } = await page.run(async ({ terminals }, takesBytes) => {
			const terminal = await terminals.start("", crypto.randomUUID(), { file: "sh", args: ["-c", "seq -f ü%.0f 300000; exit 3"] });
			let [length, end] = [0, ""];
			const add = (text: string) => {
				length += text.length;
				// The last two lines take 18 characters, so 20 are enough to check the end.
				end = (end + text).slice(-20);
			};
			terminal!.onData = add;
			if (takesBytes) {
				terminal!.onLongData = async (text) => {
					add(new TextDecoder().decode(text));
					// A slow reader lets output pile up. If the exit code overtook it, the end
					// would be missing from the result.
					await new Promise((resolve) => setTimeout(resolve, 100));
				};
			}
			return { code: await new Promise((resolve) => (terminal!.onExit = resolve)), length, end };
		}, takesBytes);
		expect(end).toMatch(/ü299999\r\nü300000\r\n$/);
		// The numbers from 1 to 300000 have 1,688,895 digits, and each line adds "ü", "\r" and
		// "\n". As "ü" is two bytes in UTF-8, a piece cut between them and decoded by itself would
		// give two replacement characters and a greater length.
		expect(length).toBe(1_688_895 + 3 * 300_000);
		expect(code).toBe(3);
	});

	test("without a shell and a program no terminal starts", async () => {
		const { SHELL } = process.env;
		delete process.env.SHELL;
		try {
			// The empty options leave only the user's shell to run "ls", and without `SHELL` there
			// is none, so the page gets null and no terminal.
			expect(await page.run(({ terminals }) => terminals.start("ls", "no-shell"))).toBe(null);
		} finally {
			process.env.SHELL = SHELL;
		}
	});

	test("a program that does not exist ends with a code, and words that a user understands", async () => {
		const end = await page.run(async ({ terminals }) => {
			const terminal = await terminals.start("", crypto.randomUUID(), { file: "no-such-program" });
			let output = "";
			terminal!.onData = (text) => {
				output += text;
			};
			return { code: await new Promise((resolve) => (terminal!.onExit = resolve)), output };
		});
		// 127 is also what shells return for a command that they can't find.
		expect(end).toEqual({ code: 127, output: 'The program "no-such-program" was not found.\n' });
	});

	test("only the page that started a terminal reaches it", async () => {
		const other = await shell.open();
		const seen = join(shell.folder, "typed");
		await page.run(
			({ terminals }, seen) => terminals.start("", "shared-id", { file: "sh", args: ["-c", `read line; echo "$line" > '${seen}'`] }),
			seen,
		);
		await other.run(async ({ messages }) => {
			messages.send("terminals.write", "shared-id", "from another page\r");
			messages.send("terminals.kill", "shared-id");
			// The two messages before have no answer to wait for, so an answered request after
			// them serves as the sign that they have arrived.
			await messages.request("files.exists", "/");
		});
		await page.run(({ messages }) => messages.send("terminals.write", "shared-id", "from its own\r"));
		// `read` takes a single line: had the other page's text come through, it would be in the
		// file, and had its `kill` worked, there would be no file. The shell creates the file
		// before it writes to it, so the content is polled too.
		await expect.poll(() => existsSync(seen) && readFileSync(seen, "utf8")).toBe("from its own\n");
		await other.window.close();
	});
});

test("a program's output comes while it runs; a failure to start is an error", async () => {
	const result = await page.run(async ({ processes }) => {
		const heard: string[] = [];
		const onOutput = (text: string, stream: string) => heard.push(`${stream}:${text.trim()}`);
		// Output and errors come through separate streams, so the pause between them keeps their
		// order predictable.
		const { code } = await processes.run("sh", ["-c", "echo out; sleep 0.1; echo problem >&2; exit 4"], { onOutput }).result;
		const missing = await processes.run("no-such-program", []).result.catch((error: Error) => error.message);
		return { code, heard, missing };
	});
	expect(result).toEqual({ code: 4, heard: ["stdout:out", "stderr:problem"], missing: "no-such-program was not found." });
});

/** Opens one of each kind, a terminal with a child of its own among them, and returns the ids of the processes. */
async function openEverything(page: TestWindow, name: string): Promise<{ ids: number[]; port: number }> {
	const note = join(shell.folder, name);
	const port = await page.run(async ({ terminals, processes, servers, watchers }, note) => {
		// `$$` is the outer shell even inside the parentheses, and `$!` is the subshell, whose id
		// `sleep` keeps through `exec`. The ignored HUP and TERM stay ignored after `exec` as
		// well, so this child only ends when it is killed.
		await terminals.start("", crypto.randomUUID(), {
			file: "sh",
			args: ["-c", `(trap '' HUP TERM; echo $$ >> '${note}'; exec sleep 1000) & echo $! >> '${note}'; sleep 1001`],
		});
		// Not awaited, because it would run for 1002 seconds. It notes two ids as well, which
		// makes the four lines expected below.
		void processes.run("sh", ["-c", `echo $$ >> '${note}'; sleep 1002 & echo $! >> '${note}'; wait`]).result.catch(() => {});
		watchers.watch("/tmp", {}, () => {});
		return (await servers.listen({}, async () => ({ status: 200 }))).port;
	}, note);
	await expect.poll(() => existsSync(note) && readFileSync(note, "utf8").trim().split("\n").length).toBe(4);
	const ids = readFileSync(note, "utf8").trim().split("\n").map(Number);
	// Without this check and the request after it, the test would also pass if nothing had ever
	// started.
	expect(ids.every(isAlive)).toBe(true);
	expect((await fetch(`http://127.0.0.1:${port}`)).status).toBe(200);
	return { ids, port };
}

test.each<[string, (page: TestWindow) => Promise<unknown>]>([
	["reloads", ({ window }) => window.reload()],
	["crashes", ({ window }) => (window as Window).command("Page.crash")],
	["closes", ({ window }) => window.close()],
])("all that a page has open ends when it %s", async (verb, end) => {
	const page = await shell.open();
	const { ids, port } = await openEverything(page, verb);
	void end(page);
	// One of the children ignores HUP and TERM, so this allows more than the single second for
	// which `poll` usually tries.
	await expect.poll(() => ids.filter(isAlive), { timeout: 5000 }).toEqual([]);
	await expect(fetch(`http://127.0.0.1:${port}`)).rejects.toThrow();
	await page.window.destroy();
});

test("a script that is ended puts its things in order", async () => {
	const lock = join(shell.folder, "lock");
	const page = await shell.open();
	// The trap needs a moment before it removes the lock, and KILL runs no traps. The lock
	// therefore only disappears if the script is first asked to end and then given time.
	const script = `trap 'sleep 0.1; rm ${lock}' EXIT; touch ${lock}; while true; do sleep 0.05; done`;
	await page.run(({ terminals }, script) => terminals.start("", "tidy", { file: "bash", args: ["-c", script] }), script);
	await expect.poll(() => existsSync(lock)).toBe(true);
	await page.window.close();
	await expect.poll(() => existsSync(lock)).toBe(false);
});

test("watchers tell of changes, not of what was there", async () => {
	const folder = join(shell.folder, "watched");
	const events = await page.run(async ({ files, watchers }, folder) => {
		await files.createFolder(`${folder}/node_modules`);
		await files.write(`${folder}/old.txt`, "1");
		const events: string[] = [];
		const watch = watchers.watch(folder, { recursive: true, ignore: ["**/node_modules"] }, ({ kind, path }) =>
			events.push(`${kind} ${path.slice(folder.length)}`),
		);
		// Waits until every wanted event has come, in whatever order.
		const until = async (...wanted: string[]) => {
			while (!wanted.every((event) => events.includes(event))) {
				await new Promise((resolve) => setTimeout(resolve, 20));
			}
		};
		// Changes made before this could be taken for what was already there, and would not be
		// told.
		await watch.ready;
		await files.write(`${folder}/node_modules/x`, "1");
		await files.write(`${folder}/old.txt`, "2");
		await files.createFolder(`${folder}/new`);
		// The file may only be removed once its change was told; otherwise the watcher could find
		// it gone and tell of nothing but the removal.
		await until("addDir /new", "change /old.txt");
		await files.remove(`${folder}/old.txt`);
		await until("unlink /old.txt");
		watch.close();
		return events;
	}, folder);
	// Sorted, because the order of events from different files isn't fixed. The comparison still
	// fails on a duplicate, on anything from `node_modules`, and on an event for what existed at
	// the start.
	expect(events.filter((event) => !event.includes(".tmp")).sort()).toEqual(["addDir /new", "change /old.txt", "unlink /old.txt"]);
});

test("a listener answers on the page's thread and refuses too much", async () => {
	const port = await page.run(async ({ servers }) => {
		const { port } = await servers.listen({ maxBody: 10 }, async (request) => {
			if (request.method === "GET") {
				return { status: 404 };
			}
			try {
				// `body()` rejects when the limit is exceeded, so the handler itself chooses the
				// answer. Ten bytes still fit, eleven don't.
				const text = new TextDecoder().decode(await request.body());
				// Header names arrive in lower case, although the client sends "X-Token".
				return { status: 200, headers: { "x-seen": request.headers["x-token"] ?? "" }, body: `${request.target} ${text}` };
			} catch (error) {
				return { status: 400, body: (error as Error).message };
			}
		});
		return port;
	});
	const ask = (body?: string) => fetch(`http://127.0.0.1:${port}/a?b`, body ? { method: "POST", body, headers: { "X-Token": "t" } } : {});
	const fine = await ask("0123456789");
	expect([fine.status, fine.headers.get("x-seen"), await fine.text()]).toEqual([200, "t", "/a?b 0123456789"]);
	const large = await ask("0123456789a");
	expect([large.status, await large.text()]).toEqual([400, "Request body is too large."]);
	expect((await ask()).status).toBe(404);
});

test("a listener hears when its client doesn't wait for the answer", async () => {
	const page = await shell.open();
	const port = await page.run(async ({ servers }) => {
		const seen = globalThis as { asked?: boolean; left?: boolean };
		const { port } = await servers.listen({}, async ({ target, signal }) => {
			if (target === "/") {
				seen.asked = true;
				signal.addEventListener("abort", () => (seen.left = true));
				// Never resolves, so the request for "/" can only end from the client's side.
				await new Promise(() => {});
			}
			// The status tells what the handler has seen so far: 404 before the first request, 202
			// while its client waits, 200 once the client has left.
			return { status: seen.asked ? (seen.left ? 200 : 202) : 404 };
		});
		return port;
	});
	const look = async () => (await fetch(`http://127.0.0.1:${port}/look`)).status;
	const client = new AbortController();
	// The expectation is attached right away, so that the rejection caused by `abort` is already
	// handled when it comes.
	const asking = expect(fetch(`http://127.0.0.1:${port}`, { signal: client.signal })).rejects.toThrow();
	// Aborting before the request has arrived would leave the listener nothing to notice.
	await expect.poll(look).toBe(202);
	client.abort();
	await asking;
	await expect.poll(look).toBe(200);
});

// Memory grows in three ways: many arrays on the heap, buffers whose content lies outside it, and
// one ever longer array. A buffer here takes 4 MB, so about 25 of them reach the limit of 100.
test.each([
	["objects", "new Array(1000).fill(list.length)"],
	["buffers", "new Float32Array(1e6).fill(1)"],
	["numbers", "list.length"],
])("a worker that takes %s without end is stopped, and nothing else", async (_, piece) => {
	const script = join(shell.folder, "greedy.mjs");
	writeFileSync(script, `const list = []; for (;;) list.push(${piece});`);
	const other = await openShell({ workers: { greedy: script }, workerMemory: { greedy: 100 } });
	try {
		const reason = (await other.open()).run(({ workers }) => {
			const worker = workers.start("greedy");
			return new Promise<string>((resolve) => {
				worker.onerror = ({ message }) => resolve(message);
			});
		});
		// That the message arrives in the page also shows that the shell and the page have
		// outlived the worker.
		expect(await reason).toBe("The worker took more than 100 MB of memory.");
	} finally {
		await other.end();
	}
});

test("a worker thread answers by its name, and its death is told", async () => {
	const script = join(shell.folder, "double.mjs");
	writeFileSync(
		script,
		'import { parentPort } from "node:worker_threads"; parentPort.on("message", (n) => { if (n === 0) process.exit(7); parentPort.postMessage(n * 2); });',
	);
	const other = await openShell({ workers: { double: script } });
	try {
		const window = await other.open();
		const answers = await window.run(async ({ workers }) => {
			const worker = workers.start("double");
			const answers: unknown[] = [];
			worker.postMessage(21);
			await new Promise<void>((resolve) => {
				worker.onmessage = ({ data }) => {
					answers.push(data);
					// Sent only after the first answer, so 42 (twice 21) comes before the report
					// of the end. The script exits with code 7 when it gets 0.
					worker.postMessage(0);
				};
				worker.onerror = ({ message }) => {
					answers.push(message);
					resolve();
				};
			});
			return answers;
		});
		expect(answers).toEqual([42, 'The worker "double" ended with code 7.']);
	} finally {
		await other.end();
	}
});
