import { afterEach, expect, test, vi } from "vitest";
import { isForUser, toOpenForUser } from "./users-browser.ts";

afterEach(() => void vi.restoreAllMocks());

test.each([
	["a link from a mail", { url: "https://example.com/a?b=c" }, true],
	["a click on the browser's icon", { url: "chrome://newtab/" }, true],
	["what a page opens", { url: "https://example.com/", openerId: "1" }, false],
	["a window of the application", { url: "http://editor.localhost/~shell/window/2" }, false],
	["developer tools", { url: "devtools://devtools/bundled/inspector.html" }, false],
])("on macOS, %s belongs into the user's own browser: %j %s", (_, page, isTheirs) => {
	expect(isForUser(page, "editor.localhost")).toBe(false);
	vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
	expect(isForUser(page, "editor.localhost")).toBe(isTheirs);
});

test("the user's own browser is the same program, started anew without the application's profile", () => {
	const program = "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome";
	const start = ["/usr/bin/open", ["-na", "/Applications/Google Chrome.app"]];
	expect(toOpenForUser(program, { url: "chrome://newtab/" })).toEqual(start);
	expect(toOpenForUser(program, { url: "https://example.com/" })).toEqual([start[0], [...start[1]!, "--args", "https://example.com/"]]);
});
