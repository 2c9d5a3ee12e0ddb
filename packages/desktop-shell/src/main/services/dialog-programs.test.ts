/*
 * Checks how paths and results are translated for the dialogs of macOS and Windows, on any system,
 * by faking the platform. No dialog is opened.
 */
import { afterEach, expect, test, vi } from "vitest";
import { findDialogProgram, hasFailed } from "./dialog-programs.ts";

afterEach(() => void vi.restoreAllMocks());

test("a suggested name without a folder names none to the system's dialog", () => {
	const platform = vi.spyOn(process, "platform", "get");
	platform.mockReturnValue("darwin");
	// The last three arguments are folder, name and types. A folder "." would make the script look
	// for a file of that name.
	expect(findDialogProgram().files("saveFile", { defaultPath: "Box.json" }).args.slice(-3)).toEqual(["", "Box.json", ""]);
	platform.mockReturnValue("win32");
	expect(findDialogProgram().files("saveFile", { defaultPath: "Box.json" }).env).toMatchObject({
		SHELL_DIALOG_FOLDER: "",
		SHELL_DIALOG_NAME: "Box.json",
	});
});

test("macOS tells a cancelled dialog from a failed one by its text", () => {
	vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
	expect(hasFailed({ code: 1, stderr: "execution error: User canceled. (-128)" })).toBe(false);
	expect(hasFailed({ code: 1, stderr: "execution error: File . wasn't found. (-43)" })).toBe(true);
});
