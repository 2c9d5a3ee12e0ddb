/*
 * Runs one long scenario in the scene tree for seven kinds of objects, from particle systems to a
 * sprite: search, menu, clone, rename, paste, drag, delete, undo and redo. The tests share one
 * window that is opened once, so each has to undo its own changes before the next starts. What a
 * step did is read from the tree as the parent of a row, and after deletions also from the scene
 * as the identity of its objects.
 */
import { afterEach, beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let viewport: Viewport;

beforeAll(async () => {
	editor = await openFixture("every-kind");
	viewport = await Viewport.of(editor);
	await editor.sees("Sphere");
	// All rows have to be in view.
	await editor.page.setViewportSize({ width: 1280, height: 1200 });
	await editor.select("Twin", "Sphere", "Empty parent", "Skinned", "Morphed", "Sun", "Torch", "Sky", "Orbit");
	await editor.keys("Delete");
	// A click waits until its row exists, so a nested row has to come after those that hold it.
	for (const name of ["Group", "Inner", "Box", "Birds"]) {
		await row(name).getByRole("button", { name: "Expand" }).click();
	}
});

afterEach(async ({ task }) => {
	if (task.result?.state === "fail") {
		// The picture has to be taken first, since Escape may close the very menu that shows what
		// went wrong.
		await editor.screenshot(task.name);
		await editor.keys("Escape", "Escape");
	}
});

const row = (name: string) => editor.page.getByTestId("graph").getByRole("treeitem", { name, exact: true });

/** The row under which one stands; "" for the top, null where there is no such row. */
const parentOf = (name: string) =>
	editor.page
		.getByTestId("graph")
		.getByRole("treeitem")
		.evaluateAll((items, name) => {
			// The tree is read as a flat list of rows with levels. With levels 1, 2, 3, 2 the last
			// row belongs to the first one, the nearest above it with a smaller level.
			const at = items.findIndex((item) => item.textContent === name);
			// For a missing row `at` is -1. Math.max then makes the slice empty, so the callback
			// never reads the level of an undefined row.
			const above = items.slice(0, Math.max(0, at)).findLast((item) => Number(item.ariaLevel) < Number(items[at]!.ariaLevel));
			return at < 0 ? null : (above?.textContent ?? "");
		}, name);
/**
 * Polls, because the tree follows an edit with a delay. With null as the parent it waits until the
 * row is gone.
 */
const stands = (name: string, parent: string | null) => expect.poll(() => parentOf(name), { message: name }).toBe(parent);

/** Whether the scene holds the very same objects in the same order as when it was asked first. */
const isAsBefore = () =>
	viewport.editor.evaluate(({ layout: { preview } }) => {
		const { meshes, transformNodes, particleSystems, spriteManagers } = preview.scene!;
		const objects: unknown[] = [meshes, transformNodes, particleSystems, spriteManagers.flatMap(({ sprites }) => sprites)].flat();
		const page = window as { before?: unknown[] };
		// The first call stores the list in the page and is true by itself; later calls, also
		// those of later tests, compare with that list. It stays in the page because identity
		// would be lost on the way out.
		page.before ??= objects;
		// Without the comparison of lengths, objects missing at the end would go unnoticed.
		return objects.length === page.before.length && objects.every((object, at) => object === page.before![at]);
	});

/**
 * Compared as a whole, so the order counts as well as the texts.
 */
const ofNodes = [
	"Focus",
	"Clone",
	"Copy",
	"Cut",
	"Paste",
	"Copy Transform",
	"Paste Transform",
	"Add",
	"Locked",
	"Do not serialize",
	"Remove",
];
const ofSystems = ["Clone", "Copy", "Cut", "Remove"];

test.each([
	// `pasted`: where copies come without a target and on the ground. `moved`: where it is after it fell on the ground.
	{ name: "Smoke", icon: "sparkle", parent: "Box", menu: ofSystems, pasted: [null, "Ground"], moved: "Ground" },
	{ name: "Embers", icon: "sparkles", parent: "Box", menu: ofSystems, pasted: [null, null], moved: "Ground" },
	{ name: "Campfire", icon: "server-cog", parent: "Group", menu: ofNodes, pasted: ["Group", "Ground"], moved: "Ground" },
	{ name: "Wind", icon: "volume-2", parent: "", menu: ofNodes, pasted: ["", "Ground"], moved: "Ground" },
	{ name: "Birds", icon: "ghost", parent: "", menu: ofNodes, pasted: ["", "Ground"], moved: "Ground" },
	{ name: "Crow", icon: "image", parent: "Birds", menu: ["Clone", "Remove"], pasted: ["Birds", "Birds"], moved: "Birds" },
	{ name: "Meadow", icon: "brick-wall", parent: "", menu: ofNodes, pasted: ["", "Ground"], moved: "Ground" },
])("$name is found, renamed, cloned, copied, moved, removed and brought back", async ({ name, icon, parent, menu, pasted, moved }) => {
	const { page } = editor;
	const clone = `${name} (Clone)`;
	await stands(name, parent);
	expect(await row(name).locator(`svg.lucide-${icon}`).count()).toBe(1);
	expect(await isAsBefore()).toBe(true);

	// The lower case shows that the search ignores case. The found row keeps its parent, while
	// Ground, which does not match, has to disappear until the search is emptied.
	await editor.type("Search the scene", name.toLowerCase());
	await stands(name, parent);
	await stands("Ground", null);
	await editor.type("Search the scene", "");
	await stands("Ground", "");

	await row(name).click({ button: "right" });
	// The prefix also matches roles such as menuitemcheckbox, so entries that can be ticked are
	// counted too.
	const items = page.getByRole("menu").locator("[role^=menuitem]");
	// Beside its text an entry has an icon and may have a shortcut.
	const readTexts = () =>
		items.evaluateAll((all) =>
			all.map((item) =>
				[...item.childNodes]
					.map((part) => (part instanceof Text ? part.data : ""))
					.join("")
					.trim(),
			),
		);
	expect(await readTexts()).toEqual(menu);
	await editor.click("Clone");
	await stands(clone, parent);
	await editor.keys("Control+z");
	await stands(clone, null);

	await row(name).click();
	await editor.keys("F2");
	await page.keyboard.type("Other");
	await editor.keys("Enter");
	await stands("Other", parent);
	await editor.keys("Control+z");
	await stands(name, parent);

	await row(name).click();
	await editor.keys("Control+c", "Control+v");
	await stands(clone, pasted[0]!);
	await editor.keys("Control+z");
	await stands(clone, null);
	await editor.choose(row("Ground"), "Paste");
	await stands(clone, pasted[1]!);
	await editor.keys("Control+z");
	await stands(clone, null);

	await editor.drag(row(name), row("Ground"));
	await stands(name, moved);
	// Crow stays under Birds when it is dropped on Ground. There the drag changes no parent, and
	// no undo is pressed for it.
	if (moved !== parent) {
		await editor.keys("Control+z");
	}
	await stands(name, parent);

	await row(name).click();
	await editor.keys("Delete");
	await stands(name, null);
	await editor.keys("Control+z");
	await stands(name, parent);
	// An undo has to bring back the same objects at their old places, not equal copies of them.
	expect(await isAsBefore()).toBe(true);
	await editor.keys("Control+y");
	await stands(name, null);
	await editor.keys("Control+z");
	await stands(name, parent);
	expect(await isAsBefore()).toBe(true);
});
