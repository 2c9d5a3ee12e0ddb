/*
 * Checks that a progress line's recorded message follows its handle, using a console that is never
 * mounted.
 */
import { expect, test, vi } from "vitest";
import type { Editor } from "../../main.tsx";
import { EditorConsole } from "./console.tsx";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));
// The console creates an observer as soon as it is constructed; without mounting, none of its
// methods are called.
vi.stubGlobal("ResizeObserver", class {});

test("agents read of a longer job what its line says by now", async () => {
	const console = new EditorConsole({ editor: {} as Editor });
	const line = await console.progress("Compiling scripts...");
	const read = () => JSON.parse(JSON.stringify(console.getEntriesSince(0)));
	expect(read()).toMatchObject([{ level: "log", message: "Compiling scripts..." }]);
	line.setState({ done: true, message: "Scripts compiled" });
	expect(read()).toMatchObject([{ id: 0, message: "Scripts compiled" }]);
});
