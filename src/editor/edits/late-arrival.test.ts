/*
 * Checks the function that `expectArrival` returns by asking it again after each change of the
 * selection or of the focused element.
 */
import { TransformNode } from "korvale";
import { afterEach, expect, test, vi } from "vitest";
import { createSelectingEditor } from "../../../tests/support/selecting-editor.ts";
import { expectArrival } from "./late-arrival.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

afterEach(() => void vi.unstubAllGlobals());

test("what arrives late is only selected if nobody has selected something else or types", () => {
	vi.stubGlobal("document", { activeElement: null });
	const { editor, scene, select } = createSelectingEditor();
	const [crate, barrel] = ["crate", "barrel"].map((name) => new TransformNode(name, scene));
	select(crate);
	const isAwaited = expectArrival(editor);
	expect(isAwaited()).toBe(true);
	select(barrel);
	expect(isAwaited()).toBe(false);
	// With the crate selected again, the selection equals the remembered one, so it's the focused
	// text area that makes the next answer `false`.
	select(crate);
	vi.stubGlobal("document", { activeElement: { localName: "textarea", matches: () => true, tagName: "TEXTAREA" } });
	expect(isAwaited()).toBe(false);
});
