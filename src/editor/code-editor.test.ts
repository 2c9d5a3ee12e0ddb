/*
 * Runs openInCodeEditor down to the process it would start, with the pty launcher and the shell's
 * showItem mocked.
 */
import { system } from "desktop-shell/page";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import { execNodePty } from "../tools/node-pty.ts";
import { openInCodeEditor } from "./code-editor.ts";

vi.mock("desktop-shell/page", () => ({ system: { showItem: vi.fn() } }));
vi.mock("../tools/node-pty.ts", () => ({ execNodePty: vi.fn() }));

test("without a code editor, the file is shown in the file manager, and the notice says what is missing", async () => {
	const { editor, lines } = createSceneEditor();
	// A shell returns 127 for a command it can't find. openInCode rejects on that, which leads to
	// the notice and the file manager.
	vi.mocked(execNodePty).mockResolvedValue({ wait: async () => 127 } as never);
	await openInCodeEditor(editor, "/game/src/scripts/door.ts");
	expect(lines).toEqual(['error: Visual Studio Code could not be opened: install it together with its command "code".']);
	expect(system.showItem).toHaveBeenCalledExactlyOnceWith("/game/src/scripts/door.ts");
});
