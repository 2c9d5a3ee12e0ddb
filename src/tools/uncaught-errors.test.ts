import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { setActivity } from "./activity.ts";
import { onConsoleLineObservable } from "./console-lines.ts";
import { listen } from "./listen.ts";
import { tellUncaughtErrors } from "./uncaught-errors.ts";

afterEach(() => setActivity("editing"));

test("an error that nobody catches is told once in a row; harmless ones and those of games are told elsewhere, if at all", () => {
	const window = new EventTarget();
	vi.stubGlobal("window", window);
	onTestFinished(() => void vi.unstubAllGlobals());
	const lines: string[] = [];
	onTestFinished(listen(onConsoleLineObservable, ({ text }) => void lines.push(text)));
	onTestFinished(tellUncaughtErrors());
	const fail = (details: object) => window.dispatchEvent(Object.assign(new Event("error"), { message: "" }, details));
	const reject = (reason: unknown) => window.dispatchEvent(Object.assign(new Event("unhandledrejection"), { reason }));

	fail({ message: "ResizeObserver loop completed with undelivered notifications." });
	// With an empty stack there is no code location, so the text begins with "Something" and not
	// "A plugin".
	const failure = Object.assign(new Error("no such node"), { stack: "" });
	fail({ error: failure });
	// It yields the same text as the error event before it and is dropped.
	reject(failure);
	reject("stopped");
	reject(Object.assign(new Error("late"), { stack: "Error: late\n    at run (/game/.kvleditor/scripts/a.js:3:1)" }));
	reject(Object.assign(new Error("late"), { stack: "Error: late\n    at run (/plugins/trees/index.js:12:1)" }));
	setActivity("running");
	reject("lost");
	expect(lines).toEqual([
		"Something has failed: no such node",
		"Something has failed: stopped",
		"A plugin has failed: late (/plugins/trees/index.js:12)",
	]);
});
