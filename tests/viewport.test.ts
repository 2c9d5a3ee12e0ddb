import { beforeAll, beforeEach, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let viewport: Viewport;

beforeAll(async () => {
	editor = await openFixture("empty");
	viewport = await Viewport.of(editor);
});

beforeEach(() => viewport.reset());

const row = (name: string) => editor.page.getByRole("treeitem", { name, exact: true });
const isSelected = (name: string) => row(name).getAttribute("aria-selected");

/** Which object the gizmo stands on. */
const gizmoOn = () => viewport.editor.evaluate(({ layout }) => layout.preview.gizmo.attachedNode?.name ?? null);

async function add(...items: string[]) {
	for (const item of items) {
		await editor.click("Add", item);
	}
	await viewport.drawn();
}

test("a click selects what it hits in tree, inspector and gizmo", async () => {
	await add("Sphere Mesh", "Box Mesh");
	await editor.type("Position x", "300");
	await editor.click(await viewport.place([0, 0, 0]));
	await expect.poll(() => isSelected("New Sphere")).toBe("true");
	expect(await isSelected("New Box")).toBe("false");
	expect(await viewport.field("Name")).toBe("New Sphere");
	expect(await gizmoOn()).toBe("New Sphere");

	// Beside everything: nothing changes.
	await editor.click(await viewport.place([-200, 0, 0]));
	expect(await isSelected("New Sphere")).toBe("true");

	await editor.page.keyboard.down("Shift");
	await editor.click(await viewport.place([300, 0, 0]));
	await editor.page.keyboard.up("Shift");
	await expect.poll(() => isSelected("New Box")).toBe("true");
	expect(await isSelected("New Sphere")).toBe("true");
});
