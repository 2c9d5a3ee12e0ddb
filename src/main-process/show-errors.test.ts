import { expect, onTestFinished, test, vi } from "vitest";
import type { Application } from "./application.ts";
import { showErrors } from "./show-errors.ts";

test("errors of the main process are printed, and reach each project's window", () => {
	const print = vi.spyOn(console, "error").mockImplementation(() => {});
	const spy = console.error;
	onTestFinished(() => {
		console.error = spy;
		print.mockRestore();
	});
	const send = vi.fn();
	showErrors({ editorWindows: [{ send }, { send }] } as unknown as Application); // all that it uses
	const error = new Error("EACCES: permission denied, open '/game/a.png'");
	console.error("The file could not be copied.", error);
	expect(print).toHaveBeenCalledExactlyOnceWith("The file could not be copied.", error);
	const shown = ["editor:problem", 'The file could not be copied. you have no permission for "/game/a.png"'];
	expect(send.mock.calls).toEqual([shown, shown]);
});
