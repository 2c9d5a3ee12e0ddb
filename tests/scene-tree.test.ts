/*
 * Drives a running editor through its page and checks that the scene tree, the inspector, the
 * gizmo and the scene itself agree after each user action. The tests share one editor window and
 * its viewport, opened once, and the scene is emptied before each test. Helpers turn the visible
 * rows into short strings, so one comparison covers order, depth and selection, and further
 * helpers read the scene's own data to prove that undo restores it exactly. Checks on the page are
 * polled, since the rows are read without waiting. The final test swaps the shared window for
 * another fixture, so it has to stay last.
 */
import type { Mesh, Scene } from "korvale";
import type { Locator } from "playwright-core";
import { afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

/**
 * Both variables are reassigned together in the last test, because a viewport belongs to the
 * window it was made from. Helpers read them at call time, so they follow the swap.
 */
let editor: TestWindow;
let viewport: Viewport;

beforeAll(async () => {
	editor = await openFixture("empty");
	viewport = await Viewport.of(editor);
});

beforeEach(async () => {
	await viewport.reset();
	// The poll holds each test back until no row of the previous one is left; otherwise its first
	// comparison could see old rows.
	await expect.poll(objects).toEqual([]);
});

afterEach(async ({ task }) => {
	if (task.result?.state === "fail") {
		// The picture comes before the Escape keys, which could close the very menu or dialog that
		// explains the failure. The keys then keep such a leftover from catching the input of the
		// next test.
		await editor.screenshot(task.name);
		await editor.keys("Escape", "Escape");
	}
});

/**
 * Without exact, "New Box" would also match "New Box (Clone)", and an action on two matches
 * throws. The locator is resolved anew at each use, so it can be made before the row exists.
 */
const row = (name: string): Locator => editor.page.getByRole("treeitem", { name, exact: true });

/** The rows as they stand there: children behind a dash for each level, selected ones behind a star. */
function rows(): Promise<string[]> {
	// This takes the rows that are in the page at this moment and doesn't wait for more. Callers
	// therefore poll it, and in a long tree it gives only the part that is rendered.
	return editor.page
		.getByTestId("graph")
		.getByRole("treeitem")
		.evaluateAll((items) =>
			items.map((item) => {
				// While a row is being renamed, its name stands in an input, whose value is not
				// part of the text content.
				const name = item.querySelector("input")?.value ?? item.textContent;
				// Levels count from 1, so a selected "New Box" at level 2 becomes "-*New Box": one
				// dash, then the star, then the name.
				return "-".repeat(Number(item.ariaLevel) - 1) + (item.ariaSelected === "true" ? "*" : "") + name;
			}),
		);
}

/** The rows below the two that every scene has. */
const objects = async () => (await rows()).slice(2);

/** All that the scene holds, to the last value, in its order. */
const scene = () =>
	viewport.editor.evaluate(({ layout: { preview } }) => {
		const { meshes, transformNodes, lights, cameras } = preview.scene!;
		// The child ids and the shadow generator are added to what each node serializes, so a lost
		// child order or a lost shadow caster also breaks the comparison. Nodes without a shadow
		// generator get undefined there, which toEqual ignores.
		return [...meshes, ...transformNodes, ...lights, ...cameras].map((node) => ({
			...node.serialize(),
			children: node.getChildren().map(({ id }) => id),
			shadows: (node as Partial<(typeof lights)[0]>).getShadowGenerator?.()?.serialize(),
		}));
	});

async function add(...items: string[]) {
	// Items are added strictly one after the other, which fixes their order in the tree. The last
	// one added is left selected, and several tests rely on that.
	for (const item of items) {
		await editor.click("Add", item);
		// The menu says "Box Mesh" but the row says "New Box", while "Point Light" becomes "New
		// Point Light" unchanged. Waiting for the selected state matters, since the next step may
		// send keys that act on the selection. Adding the same kind twice in a row could end the
		// wait on the first one while it is still selected.
		await row(`New ${item.replace(" Mesh", "")}`)
			.and(editor.page.locator("[aria-selected=true]"))
			.waitFor();
	}
}

async function rename(name: string, text: string) {
	// The click makes this row the only selected one, so that F2 opens its name and no other. The
	// typed text replaces the old name as a whole. The name must fit a single row, or the click
	// throws.
	await row(name).click();
	await editor.keys("F2");
	await editor.page.keyboard.type(text);
	await editor.keys("Enter");
}

async function drag(from: string, to: Locator, key?: string) {
	// The key is held from before the drag starts until after the drop, so it counts at both
	// moments.
	if (key) {
		await editor.page.keyboard.down(key);
	}
	// The drag takes hold of the name itself and not of the row's middle, where in a wide row
	// there may be nothing but space.
	await editor.drag(row(from).getByText(from, { exact: true }), to);
	if (key) {
		await editor.page.keyboard.up(key);
	}
}

test("a name is changed in its row: Enter and a click elsewhere keep the text once, Escape drops it", async () => {
	await add("Box Mesh", "Sphere Mesh", "Transform Node");
	await rename("New Box", "crane");
	await expect.poll(objects).toEqual(["*crane", "New Sphere", "New Transform Node"]);
	await expect.poll(() => viewport.field("Name")).toBe("crane");

	// This dropped attempt must leave no undo step either: the undo sequence further down counts
	// on just two renames.
	await editor.keys("F2");
	await editor.page.keyboard.type("nothing");
	await editor.keys("Escape");
	await expect.poll(objects).toEqual(["*crane", "New Sphere", "New Transform Node"]);

	await row("New Sphere").click({ button: "right" });
	const menu = editor.page.getByRole("menu");
	await menu.waitFor();
	await editor.keys("Escape");
	// F2 is sent only once the menu is gone from the page, so that it reaches the tree and not the
	// closing menu.
	await menu.waitFor({ state: "detached" });
	await editor.keys("F2");
	await editor.page.keyboard.type("ball");
	// The click does two things: it keeps "ball" for the row being edited and moves the selection
	// to the clicked row.
	await row("New Transform Node").click();
	await expect.poll(objects).toEqual(["crane", "ball", "*New Transform Node"]);

	// One undo for each rename proves that the text was kept once. Had the click elsewhere stored
	// "ball" twice, the second undo would still leave "crane" in place.
	await editor.keys("Control+z");
	await expect.poll(objects).toEqual(["crane", "New Sphere", "*New Transform Node"]);
	await editor.keys("Control+z");
	await expect.poll(objects).toEqual(["New Box", "New Sphere", "*New Transform Node"]);
	await editor.keys("Control+y", "Control+y");
	await expect.poll(objects).toEqual(["crane", "ball", "*New Transform Node"]);
});

test("a click into the inspector ends the typing of a name, and the next keys belong to the clicked field", async () => {
	await add("Box Mesh");
	await row("New Box").click();
	await editor.keys("F2");
	await editor.page.keyboard.type("crane");
	const field = editor.page.getByTestId("inspector").getByLabel("Position x", { exact: true });
	await field.click();
	await expect.poll(() => viewport.field("Name")).toBe("crane");
	// The field must hold exactly "7", so the click has to leave its old content selected for
	// replacement, and ending the rename must not pull the focus back to the tree.
	await editor.page.keyboard.type("7");
	expect(await field.inputValue()).toBe("7");
	await editor.keys("Enter");
	await expect.poll(objects).toEqual(["*crane"]);
});

test("several selected rows are renamed one after the other", async () => {
	await add("Box Mesh", "Sphere Mesh");
	await editor.select("New Box", "New Sphere");
	// Renaming starts at the upper selected row, although New Sphere was selected last. Tab keeps
	// the text and opens the next selected row; Enter ends the series.
	await editor.keys("F2");
	await editor.page.keyboard.type("one");
	await editor.keys("Tab");
	await editor.page.keyboard.type("two");
	await editor.keys("Enter");
	await expect.poll(objects).toEqual(["*one", "*two"]);
	// The arrow moves on from the row renamed last, "two", and reduces the selection to the row
	// above it.
	await editor.keys("ArrowUp");
	await expect.poll(objects).toEqual(["*one", "two"]);
	await editor.select("one", "two");

	// Ctrl+Z in a text field undoes text, elsewhere the edit.
	await editor.page.getByLabel("Search the scene").click();
	// Both names contain "o", so neither row is filtered out while the letter stands in the search
	// field.
	await editor.page.keyboard.type("o");
	await editor.keys("Control+z");
	await expect.poll(objects).toEqual(["*one", "*two"]);
	// The click takes the focus out of the text field, so the same shortcut now undoes the last
	// rename. The first rename stays, which shows that each row is a step of its own.
	await row("one").click();
	await editor.keys("Control+z");
	await expect.poll(objects).toEqual(["*one", "New Sphere"]);
});

test("a collapsed row is renamed like the others, and what it holds keeps its names", async () => {
	await add("Box Mesh", "Transform Node", "Sphere Mesh", "Plane Mesh");
	await drag("New Sphere", row("New Transform Node"));
	// Once collapsed, the three visible rows are New Box, New Transform Node and New Plane, so
	// three names suffice for the Shift range.
	await row("New Transform Node").getByRole("button", { name: "Collapse" }).click();
	await row("New Box").click();
	await row("New Plane").click({ modifiers: ["Shift"] });
	await editor.keys("F2");
	for (const name of ["one", "two", "three"]) {
		await editor.page.keyboard.type(name);
		await editor.keys(name === "three" ? "Enter" : "Tab");
	}
	await expect.poll(objects).toEqual(["*one", "*two", "*three"]);
	await row("two").getByRole("button", { name: "Expand" }).click();
	// The hidden child was selected by the range as well, yet Tab passed it by: "three" went to
	// New Plane and not to New Sphere.
	await expect.poll(objects).toEqual(["*one", "*two", "-*New Sphere", "*three"]);
	await editor.keys("Control+z", "Control+z", "Control+z");
	await expect.poll(objects).toEqual(["*New Box", "*New Transform Node", "-*New Sphere", "*New Plane"]);
});

test("Ctrl adds and removes rows, Shift spans them, a right click keeps a selection that it hits", async () => {
	await add("Box Mesh", "Sphere Mesh", "Plane Mesh", "Transform Node");
	await editor.select("New Box", "New Plane");
	await expect.poll(objects).toEqual(["*New Box", "New Sphere", "*New Plane", "New Transform Node"]);
	// The span starts at New Box and not at New Plane, the row clicked last, so New Sphere in
	// between is taken in too.
	await row("New Transform Node").click({ modifiers: ["Shift"] });
	await expect.poll(objects).toEqual(["*New Box", "*New Sphere", "*New Plane", "*New Transform Node"]);
	await row("New Sphere").click({ modifiers: ["Control"] });
	await expect.poll(objects).toEqual(["*New Box", "New Sphere", "*New Plane", "*New Transform Node"]);
	// The inspector follows the row clicked last, even though that click took it out of the
	// selection.
	await expect.poll(() => viewport.field("Name")).toBe("New Sphere");

	await row("New Plane").click({ button: "right" });
	await editor.keys("Escape");
	await expect.poll(objects).toEqual(["*New Box", "New Sphere", "*New Plane", "*New Transform Node"]);
	// A right click outside the selection replaces it with the row that was hit, so the menu acts
	// on what the user pointed at.
	await row("New Sphere").click({ button: "right" });
	await editor.keys("Escape");
	await expect.poll(objects).toEqual(["New Box", "*New Sphere", "New Plane", "New Transform Node"]);
});

test("all that is selected is outlined, a group by what it holds, and the inspector says what its fields change", async () => {
	// Names are sorted because the order within the outline layer has no meaning here.
	const outlined = () =>
		viewport.editor.evaluate(({ layout }) => [...layout.preview.selectionOutlineLayer!.selection].map(({ name }) => name).sort());
	await add("Box Mesh", "Sphere Mesh", "Plane Mesh", "Transform Node");
	await drag("New Plane", row("New Transform Node"));
	await editor.select("New Box", "New Transform Node");
	// The group has no shape of its own, so the outline falls on New Plane, which was dragged into
	// it.
	await expect.poll(outlined).toEqual(["New Box", "New Plane"]);
	const notice = editor.page.getByTestId("inspector").getByText(/selected/);
	// Fields and gizmo follow the object selected last, here the group, and the notice has to name
	// it.
	await expect.poll(() => notice.textContent()).toBe("2 selected. Fields and gizmo change only New Transform Node.");
	await editor.select("New Sphere");
	await expect.poll(outlined).toEqual(["New Sphere"]);
	await expect.poll(() => notice.count()).toBe(0);
});

test("a row dropped on another hangs under it: with its local values, or with Shift where it stands", async () => {
	await add("Transform Node", "Box Mesh");
	await row("New Transform Node").click();
	// The group gets a shift, a turn and an uneven scale, so that a wrong conversion of position,
	// rotation or scaling can't go unnoticed.
	await editor.type("Position x", "100");
	await editor.type("Rotation y", "90");
	await editor.type("Scaling z", "2");
	const before = await scene();

	await drag("New Box", row("New Transform Node"));
	await expect.poll(objects).toEqual(["New Transform Node", "-*New Box"]);
	// Without Shift the box keeps its local position of 0, 0, 0, so in the world it jumps to the
	// group's place at x = 100.
	expect(await viewport.worldPosition("New Box")).toEqual([100, 0, 0]);
	await editor.keys("Control+z");
	await expect.poll(objects).toEqual(["New Transform Node", "*New Box"]);
	// The whole scene is compared and not just the tree, because undo must also restore the order
	// and each transform value.
	expect(await scene()).toEqual(before);

	await row("New Box").click();
	await drag("New Box", row("New Transform Node"), "Shift");
	await expect.poll(objects).toEqual(["New Transform Node", "-*New Box"]);
	// The box stays at the world's origin, 100 units from the group along x. The turn of 90
	// degrees lays the group's z axis along that line, and the scale of 2 halves the distance: 100
	// / 2 = 50. The sign depends on the direction of the turn, hence the absolute value.
	expect(Math.abs(Number(await viewport.field("Position z")))).toBeCloseTo(50);
	const [x, y, z] = await viewport.worldPosition("New Box");
	// Rounding removes the noise of the matrix calculation. Adding 0 turns -0 into 0, which
	// toEqual would otherwise tell apart.
	expect([x, y, z].map((value) => Math.round(value * 1000) / 1000 + 0)).toEqual([0, 0, 0]);

	// Onto the free space below: back to the root. Onto its own child: nowhere.
	await drag("New Transform Node", row("New Box"));
	// The refused drop changes no parent, but the drag still selects the row that it took hold of.
	await expect.poll(objects).toEqual(["*New Transform Node", "-New Box"]);
	await drag("New Box", editor.page.getByTestId("graph-empty-area"));
	await expect.poll(objects).toEqual(["New Transform Node", "*New Box"]);
	// Dropped without Shift, the box keeps the local values it had under the group, about 50 along
	// z, and so leaves the origin.
	expect(await viewport.worldPosition("New Box")).not.toEqual([0, 0, 0]);
});

test("after a drag, tree, inspector and gizmo hold the dropped object; after one that was cancelled, the former one", async () => {
	await add("Transform Node", "Sphere Mesh", "Box Mesh");
	const held = () =>
		viewport.editor.evaluate(({ layout: { inspector, preview } }) => [
			(inspector.state.editedObject as Mesh).name,
			preview.gizmo.attachedNode?.name,
		]);
	await drag("New Sphere", row("New Transform Node"));
	await expect.poll(objects).toEqual(["New Transform Node", "-*New Sphere", "New Box"]);
	// New Box was added last and was selected before the drag, so both values prove that the
	// selection went over to the dropped object.
	await expect.poll(held).toEqual(["New Sphere", "New Sphere"]);

	const { mouse } = editor.page;
	const box = (await row("New Box").boundingBox())!;
	// The pointer goes from 10 pixels below the row's top to 10 above it, onto the row before. The
	// intermediate steps give the page the moves it needs to recognise a drag.
	await mouse.move(box.x + 80, box.y + 10);
	await mouse.down();
	await mouse.move(box.x + 80, box.y - 10, { steps: 5 });
	// During the drag the dragged row counts as selected. Waiting for that makes sure that Escape
	// cancels a drag that has really begun.
	await expect.poll(objects).toContain("*New Box");
	await editor.keys("Escape");
	// The button is released only after Escape, so that no drop takes place. Without the release
	// it would stay pressed for later actions.
	await mouse.up();
	await expect.poll(objects).toEqual(["New Transform Node", "-*New Sphere", "New Box"]);
	expect(await held()).toEqual(["New Sphere", "New Sphere"]);
});

test("what is removed comes back as it was: same objects, same places, same shadows", async () => {
	await add("Directional Light", "Transform Node", "Box Mesh", "Sphere Mesh");
	await drag("New Box", row("New Transform Node"));
	await drag("New Sphere", row("New Transform Node"));
	await expect.poll(objects).toEqual(["New Directional Light", "New Transform Node", "-New Box", "-*New Sphere"]);
	await editor.choose(row("New Box"), "Create Instance");
	await expect.poll(objects).toContain("-*New Box (Mesh Instance)");
	const before = await scene();

	await row("New Box").click();
	// Removing the box takes its instance along, since an instance can't exist without its source
	// mesh.
	await editor.keys("Delete");
	await expect.poll(objects).toEqual(["New Directional Light", "New Transform Node", "-New Sphere"]);
	// The keys go on from where it was.
	await editor.keys("ArrowDown");
	await expect.poll(objects).toEqual(["New Directional Light", "New Transform Node", "-*New Sphere"]);
	await editor.keys("Control+z");
	// One undo returns both, each at its former place: the box before New Sphere, the instance
	// after it. The selection stays where the arrow key had put it.
	await expect
		.poll(objects)
		.toEqual(["New Directional Light", "New Transform Node", "-New Box", "-*New Sphere", "-New Box (Mesh Instance)"]);
	expect(await scene()).toEqual(before);

	await editor.select("New Transform Node", "New Directional Light");
	// Remove acts on the whole selection, not just on the row whose menu was opened, and takes the
	// children with it. The single undo must then bring back five objects: light, group, box,
	// sphere and instance.
	await editor.choose(row("New Transform Node"), "Remove");
	await expect.poll(objects).toEqual([]);
	await editor.keys("Control+z");
	await expect.poll(async () => (await objects()).length).toBe(5);
	expect(await scene()).toEqual(before);
});

test("copies, cuts, clones and transforms go from row to row", async () => {
	await add("Transform Node");
	// The new name leaves "New Transform Node" free for the second one, so that each row can be
	// found by a unique name.
	await rename("New Transform Node", "a");
	await add("Box Mesh", "Transform Node");
	await row("New Box").click();
	await editor.type("Position y", "50");
	// The focus is still in the inspector after typing. Without this click, Ctrl+C would concern
	// the field's text and not the object.
	await row("New Box").click();
	await editor.keys("Control+c");
	await Promise.all(Array.from({ length: 4 }, () => editor.page.keyboard.press("Control+v"))); // held, which pastes once
	await expect.poll(objects).toContain("*New Box (Instanced Mesh)");
	expect(await viewport.worldPosition("New Box (Instanced Mesh)")).toEqual([0, 50, 0]);

	// The pasted instance is still selected, so it is the one that is cut. It then goes under "a"
	// and isn't selected there, hence no star in the expected row.
	await editor.keys("Control+x");
	await editor.choose(row("a"), "Paste");
	await expect.poll(objects).toContain("-New Box (Instanced Mesh)");

	await editor.choose(row("New Box"), "Copy Transform");
	await editor.choose(row("New Transform Node"), "Paste Transform");
	expect(await viewport.worldPosition("New Transform Node")).toEqual([0, 50, 0]);
	await expect.poll(() => viewport.field("Position y")).toBe("50");

	await editor.choose(row("New Box"), "Clone");
	await editor.sees("Options for meshes");
	await editor.page.getByRole("alertdialog").or(editor.page.getByRole("dialog")).getByRole("button", { name: "Clone" }).click();
	await expect.poll(objects).toContain("*New Box (Clone)");
	// Four steps are undone: the clone, the pasted transform, the cut together with its paste, and
	// the first paste. If cut and paste were separate steps, or the held key had pasted more than
	// once, an instance would remain.
	await editor.keys("Control+z", "Control+z", "Control+z", "Control+z");
	await expect.poll(objects).toEqual(["a", "New Box", "New Transform Node"]);
});

test("the next key already acts on what was pasted, and none acts behind a question", async () => {
	await add("Box Mesh");
	await row("New Box").click();
	await editor.keys("Control+c");
	// Faster than any frame.
	await editor.page.evaluate(() => {
		// Both events are dispatched in one go, so no frame or timer can run between them. Delete
		// must already find the pasted object selected; if the selection lagged behind, New Box
		// would be removed instead.
		document.dispatchEvent(new Event("paste"));
		document.dispatchEvent(new KeyboardEvent("keydown", { key: "Delete" }));
	});
	await expect.poll(objects).toEqual(["New Box"]);

	await row("New Box").click();
	await editor.choose(row("New Box"), "Clone");
	await editor.sees("Options for meshes");
	// While the dialog is open, neither key may reach the scene: no second box, and the first one
	// not deleted.
	await editor.keys("Control+v", "Delete");
	await editor.click("Cancel");
	// The rows are expected to be unchanged, so a poll would succeed at once. The wait gives an
	// unwanted effect the time to show.
	await viewport.drawn(1);
	await expect.poll(objects).toEqual(["*New Box"]);
});

test("an object chosen elsewhere gets its branch opened and its row in view", async () => {
	await add("Transform Node", "Box Mesh");
	await drag("New Box", row("New Transform Node"));
	await viewport.editor.evaluate(async ({ layout: { graph, preview } }) => {
		const [box] = preview.scene!.meshes as Mesh[];
		const group = box!.parent;
		for (let index = 0; index < 200; index++) {
			// Odd numbers go under the group and even ones to the root, so Copy 151 lies in the
			// branch that is collapsed next.
			box!.createInstance(`Copy ${index}`).parent = index % 2 ? group : null;
		}
		await graph.refresh();
	});
	await row("New Transform Node").getByRole("button", { name: "Collapse" }).click();
	await expect.poll(objects).not.toContain("-New Box");
	// At least a hundred copies stand at the root, so fewer than 80 rows means that only those
	// near the visible part are rendered.
	expect((await rows()).length).toBeLessThan(80);

	await editor.keys("Control+p");
	// A piece from the middle of the name is enough for the palette, and only "Copy 151" contains
	// this one.
	await editor.page.getByPlaceholder("Type a command or search...").fill("py 151");
	await editor.keys("Enter");
	await row("Copy 151").waitFor();
	await expect.poll(objects).toContain("-*Copy 151");
	await expect.poll(() => viewport.field("Name")).toBe("Copy 151");
	expect(
		await row("Copy 151").evaluate((item) => item.getBoundingClientRect().top > item.closest("[role=tree]")!.getBoundingClientRect().top),
	).toBe(true);

	// Nor does a deep branch hide its names.
	await viewport.editor.evaluate(async ({ layout: { graph, preview } }) => {
		const [group] = preview.scene!.transformNodes;
		let parent = group!;
		for (let depth = 0; depth < 20; depth++) {
			// Each clone becomes the parent of the next, which puts Deep 19 twenty levels below
			// the group. The assigned ids keep the clones distinct.
			parent = Object.assign(group!.clone(`Deep ${depth}`, parent, true)!, { id: `deep-${depth}` });
		}
		await graph.refresh();
		graph.setSelectedNode(parent);
	});
	await row("Deep 19").waitFor();
	const isNameInView = () =>
		row("Deep 19").evaluate(
			(item) => item.querySelector("span")!.getBoundingClientRect().right <= item.closest("[role=tree]")!.getBoundingClientRect().right,
		);
	await expect.poll(isNameInView).toBe(true);
	await viewport.editor.evaluate(({ layout: { graph, preview } }) => graph.setSelectedNode(preview.scene!.getNodeByName("Copy 151")!));

	// A name that is being typed is kept when its row scrolls away, and its change is one step.
	await row("Copy 151").click();
	await editor.keys("F2");
	await editor.page.keyboard.type("far");
	const tree = editor.page.getByTestId("graph").getByRole("tree");
	// The mesh is found by index since its name changes. The box is at 0 and Copy 0 at 1, so Copy
	// 151 is at 152.
	const name = () => viewport.editor.evaluate(({ layout: { preview } }) => preview.scene!.meshes[152]!.name);
	await expect
		.poll(async () => {
			// The tree brings the row into view a moment after the key, which can be later than this.
			await tree.evaluate((rows) => rows.scrollTo(0, 0));
			return name();
		})
		.toBe("far");
	// The click moves the focus to another row. A single undo must then restore the old name, even
	// though its row had left the page while it was being typed.
	await row("Scene").click();
	await editor.keys("Control+z");
	expect(await name()).toBe("Copy 151");

	// A search begins with the first that it finds, however far the tree was scrolled.
	await tree.evaluate((rows) => rows.scrollTo(0, rows.scrollHeight));
	const search = editor.page.getByLabel("Search the scene");
	// Copy 1 is the first copy in the tree, as the group stands above the copies at the root. It
	// is rendered only if the search scrolls back to the top.
	await search.fill("copy");
	await row("Copy 1").waitFor();
	await search.fill("");
});

test("a search shows what it finds with the way to it, filters leave the rest out", async () => {
	await add("Transform Node", "Box Mesh", "Point Light", "Sphere Mesh");
	await drag("New Box", row("New Transform Node"));
	await editor.choose(row("New Box"), "Create Instance");
	await row("New Transform Node").getByRole("button", { name: "Collapse" }).click();
	const all = ["New Transform Node", "New Point Light", "New Sphere"];
	await expect.poll(objects).toEqual(all);

	const search = editor.page.getByLabel("Search the scene");
	await search.fill("BOX");
	// The search ignores case and also hides the container row. That is why the full rows are
	// compared: cutting off two would lose a hit.
	await expect.poll(rows).toEqual(["Scene", "New Transform Node", "-New Box", "-*New Box (Mesh Instance)"]);
	await search.fill("");
	// The branch stays open after the search is cleared, because the selected instance lies in it.
	const opened = ["New Transform Node", "-New Box", "-*New Box (Mesh Instance)", ...all.slice(1)];
	await expect.poll(objects).toEqual(opened);
	// Also after a search that hides what is selected.
	await search.fill("sphere");
	await expect.poll(rows).toEqual(["Scene", "New Sphere"]);
	await search.fill("nobody");
	await editor.sees("No object matches the search.");
	await search.fill("");
	await expect.poll(objects).toEqual(opened);

	await editor.click("Filters", "Hide Instanced Meshes");
	await expect.poll(objects).toEqual(["New Transform Node", "-New Box", ...all.slice(1)]);
	await editor.click("Filters", "Show Only Lights");
	await expect.poll(rows).toEqual(["Scene", "New Point Light"]);
	// These entries are toggles, so the second click switches each filter off again and all five
	// objects return.
	await editor.click("Filters", "Show Only Lights");
	await editor.click("Filters", "Hide Instanced Meshes");
	await expect.poll(async () => (await objects()).length).toBe(5);
});

test("locked objects have no gizmo and can't be edited; switches act on the whole selection", async () => {
	await add("Box Mesh", "Sphere Mesh");
	await editor.select("New Box", "New Sphere");
	// The choice in one row's menu locks both selected objects, as the count of two markers shows.
	await editor.choose(row("New Box"), "Locked");
	await editor.sees("Object is locked and cannot be edited.");
	await expect.poll(() => editor.page.getByTestId("locked").count()).toBe(2);
	// The missing name of a detached gizmo is turned into null, which the check below asks for
	// explicitly.
	const attached = () => viewport.editor.evaluate(({ layout: { preview } }) => preview.gizmo.attachedNode?.name ?? null);
	await row("New Sphere").click();
	expect(await attached()).toBeNull();
	// The click before has reduced the selection to New Sphere, so only this one is unlocked and
	// New Box keeps its marker.
	await editor.choose(row("New Sphere"), "Locked");
	await expect.poll(attached).toBe("New Sphere");
	await expect.poll(() => editor.page.getByTestId("locked").count()).toBe(1);

	await editor.select("New Box", "New Sphere");
	await row("New Sphere").getByRole("button", { name: "Disable" }).click();
	await expect.poll(() => editor.page.getByRole("button", { name: "Enable" }).count()).toBe(2);
	await editor.choose(row("New Sphere"), "Do not serialize");
	const flags = await viewport.editor.evaluate(({ layout: { preview } }) =>
		preview.scene!.meshes.map((mesh) => [mesh.isEnabled(), mesh.metadata!["doNotSerialize"]]),
	);
	expect(flags).toEqual([
		[false, true],
		[false, true],
	]);
});

test("the clustered container takes the lights that it can hold, and gives them back", async () => {
	await add("Point Light", "Directional Light", "Box Mesh");
	await editor.select("New Point Light", "New Directional Light", "New Box");
	await drag("New Box", row("Clustered Light Container"));
	await row("Clustered Light Container").getByRole("button", { name: "Expand" }).click();
	// All three were dragged, but only the point light can be held. The directional light and the
	// box stay at the root, still selected.
	await expect.poll(rows).toEqual(["Scene", "Clustered Light Container", "-*New Point Light", "*New Directional Light", "*New Box"]);
	await row("New Point Light").click();
	await drag("New Point Light", row("New Box"));
	await expect.poll(objects).toEqual(["New Directional Light", "New Box", "-*New Point Light"]);
	await editor.keys("Control+z");
	await expect.poll(rows).toEqual(["Scene", "Clustered Light Container", "-*New Point Light", "New Directional Light", "New Box"]);
	await editor.keys("Control+z");
	await expect.poll(objects).toEqual(["*New Point Light", "New Directional Light", "New Box"]);

	await editor.choose(row("Clustered Light Container"));
	// The entry is looked up inside the open menu, because the editor has another "Add" outside
	// it.
	await editor.click(editor.page.getByRole("menu").getByText("Add"), "Spot Light");
	await expect.poll(rows).toContain("-*New Spot Light");

	// Under another object as well it has two rows, and each goes with what it stands under.
	await drag("New Spot Light", row("New Box"));
	// Dragged out of the container, the light leaves it and keeps one row, under the box.
	await expect.poll(objects).toEqual(["New Point Light", "New Directional Light", "New Box", "-*New Spot Light"]);
	await drag("New Spot Light", row("Clustered Light Container"));
	// Dropping it into the container doesn't take it from the box. The first entry is its row in
	// the container, which comes through because only the two top rows are cut off.
	await expect.poll(objects).toEqual(["-*New Spot Light", "New Point Light", "New Directional Light", "New Box", "-*New Spot Light"]);
	// Only one of them gets a field for the name.
	await row("New Spot Light").first().click();
	await editor.keys("F2");
	await editor.page.keyboard.type("Moon");
	await editor.keys("Enter");
	await expect.poll(() => row("Moon").count()).toBe(2);
	await editor.keys("Control+z");
	await row("Clustered Light Container").getByRole("button", { name: "Collapse" }).click();
	await expect.poll(objects).toEqual(["New Point Light", "New Directional Light", "New Box", "-*New Spot Light"]);
});

test("the viewport leaves a camera that is removed", async () => {
	await add("Free Camera");
	const active = () => viewport.editor.evaluate(({ layout: { preview } }) => preview.scene!.activeCamera!.name);
	// Index 0 is the editor's own camera, named "camera", so the added one is at 1. Adding alone
	// isn't relied on to switch the view.
	await viewport.editor.evaluate(({ layout: { preview } }) => preview.switchToCamera(preview.scene!.cameras[1]!));
	expect(await active()).toBe("New Free Camera");
	await row("New Free Camera").click();
	await editor.keys("Delete");
	await expect.poll(active).toBe("camera");
	// The camera that takes over must also be attached to the input, or the user could see through
	// it but not move it.
	expect(await viewport.editor.evaluate(({ layout: { preview } }) => preview.scene!.activeCamera!.isAttached)).toBe(true);
	await editor.keys("Control+z");
	await expect.poll(objects).toEqual(["New Free Camera"]);
});

test("what was copied in a scene that is gone isn't pasted into the next", async () => {
	await add("Box Mesh");
	// No click is needed, since the added box is still selected.
	await editor.keys("Control+c");
	await viewport.reset();
	await add("Transform Node");
	await editor.choose(row("New Transform Node"), "Paste");
	await editor.sees(/^Nothing was pasted/);
	await expect.poll(objects).toEqual(["*New Transform Node"]);
});

test("texts are attached to an object under words of the user's choice", async () => {
	await add("Transform Node");
	const inspector = editor.page.getByTestId("inspector");
	const addKey = async (key: string) => {
		await inspector.getByRole("button", { name: "Add" }).click();
		await editor.page.getByPlaceholder("Value...").fill(key);
		await editor.click("Continue");
	};
	// The value travels as text, so that an absent object, for which JSON.stringify gives
	// undefined, differs from an empty one.
	const metadata = () =>
		viewport.editor.evaluate(({ layout: { preview } }) => JSON.stringify(preview.scene!.transformNodes[0]!.metadata!["customMetadata"]));
	// Plain objects inherit a property called "constructor". A check that counted inherited names
	// would refuse the key at this first attempt, while the second attempt below must be refused.
	await addKey("constructor");
	await inspector.getByLabel("constructor", { exact: true }).fill("Ann");
	await editor.keys("Enter");
	expect(await metadata()).toBe('{"constructor":"Ann"}');
	await addKey("constructor");
	await editor.sees('Key "constructor" already exists.');
	await editor.page.getByRole("alertdialog").getByRole("button").last().click();
	await addKey("2d");
	await editor.sees("Key must start with a letter or underscore and contain only letters, numbers, and underscores.");
	await editor.page.getByRole("alertdialog").getByRole("button").last().click();

	await inspector.getByRole("button", { name: "Remove constructor" }).click();
	// With its last key removed, the whole object goes and not just its content.
	expect(await metadata()).toBeUndefined();
	await editor.keys("Control+z");
	await expect.poll(metadata).toBe('{"constructor":"Ann"}');
	// The key was added with an empty text and the text filled in afterwards, each as its own
	// step, so this undo leaves the key with "".
	await editor.keys("Control+z");
	await expect.poll(metadata).toBe('{"constructor":""}');
});

test("the inspector turns a node in degrees, whether it keeps angles or a quaternion", async () => {
	await add("Transform Node");
	await editor.type("Rotation y", "90");
	// The field takes degrees while the node keeps radians: 90 becomes half of pi.
	expect((await viewport.read("New Transform Node", "rotation"))[1]).toBeCloseTo(Math.PI / 2, 10);
	await editor.keys("Control+z");
	expect(await viewport.read("New Transform Node", "rotation")).toEqual([0, 0, 0]);

	// The first call gives the node a quaternion, refreshes the inspector and waits for a frame
	// and a further task, so that the inspector knows the new form before anything is typed. Later
	// calls only read. The variable "first" is declared below, which works because it is read only
	// when the function is called.
	const rotation = () =>
		viewport.editor.evaluate(async ({ layout: { inspector, preview } }, isNew) => {
			const [node] = preview.scene!.transformNodes;
			if (isNew) {
				node!.rotationQuaternion = node!.rotation.toQuaternion();
				inspector.refresh();
				await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
			}
			return node!.rotationQuaternion!.asArray().map((value) => Math.round(value * 100) / 100 + 0);
		}, first);
	let first = true;
	expect(await rotation()).toEqual([0, 0, 0, 1]);
	first = false;
	await editor.type("Rotation y", "90");
	// A turn by 90 degrees about y has the quaternion 0, sin 45°, 0, cos 45°, which rounds to 0.71
	// twice.
	expect(await rotation()).toEqual([0, 0.71, 0, 0.71]);
	// The turn must be written to the quaternion alone, leaving the separate angles at zero.
	expect(await viewport.read("New Transform Node", "rotation")).toEqual([0, 0, 0]);
	await editor.keys("Control+z");
	expect(await rotation()).toEqual([0, 0, 0, 1]);
	await expect.poll(() => viewport.field("Rotation y")).toBe("0");

	const toggle = editor.page.getByRole("switch", { name: "Is Static Group" });
	// Two clicks set the flag to true and then to false, each as a step of its own, so a single
	// undo has to give true.
	await toggle.click();
	await toggle.click();
	const isStatic = () =>
		viewport.editor.evaluate(({ layout: { preview } }) => preview.scene!.transformNodes[0]!.metadata!["isStaticGroup"]);
	expect(await isStatic()).toBe(false);
	await editor.keys("Control+z");
	expect(await isStatic()).toBe(true);
});

test("a game's scene takes the place of the edited one, and gives it back with what was selected", async () => {
	await add("Box Mesh", "Sphere Mesh");
	await editor.select("New Box");
	const show = (isGame: boolean) =>
		viewport.editor.evaluate(({ layout: { graph, preview, inspector } }, isGame) => {
			if (!isGame) {
				graph.setPlayScene(null);
				return;
			}
			// The classes are taken from objects in the page, because the imports above are only
			// types and nothing of them exists at run time.
			const game = new (preview.scene!.constructor as typeof Scene)(preview.engine!);
			const type = preview.scene!.meshes[0]!.constructor as typeof Mesh;
			new type("player", game);
			graph.setPlayScene(game);
			inspector.setEditedObject(game);
			preview.gizmo.setAttachedObject(null);
		}, isGame);
	// The second start happens while a game is already shown. It must not replace the remembered
	// selection with that of the game.
	for (let start = 0; start < 2; start++) {
		await show(true);
		await editor.sees("Runtime scene. Changes are not saved.");
		await expect.poll(rows).toEqual(["*Scene", "player"]);
	}
	await show(false);
	await expect.poll(objects).toEqual(["*New Box", "New Sphere"]);
	await expect.poll(() => viewport.field("Name")).toBe("New Box");
	expect(await viewport.editor.evaluate(({ layout: { preview } }) => preview.gizmo.attachedNode?.name)).toBe("New Box");

	// Neither a game nor a drop into the inspector takes the user elsewhere.
	const box = await viewport.editor.evaluate(async ({ layout: { graph, preview } }) => {
		const [box] = preview.scene!.meshes as Mesh[];
		for (let index = 0; index < 100; index++) {
			box!.createInstance(`Copy ${index}`);
		}
		await graph.refresh();
		return box!.id;
	});
	const scroll = () =>
		viewport.editor.evaluate(({ layout: { graph, inspector } }) => {
			graph.scrollTop = 900;
			inspector.scrollTop = 100;
		});
	const scrolled = () => viewport.editor.evaluate(({ layout: { graph, inspector } }) => [graph.scrollTop, inspector.scrollTop]);
	// A scroll position beyond the content is clamped, so scrolling is repeated until both panels
	// are long enough to reach the wanted values.
	await expect.poll(() => scroll().then(scrolled)).toEqual([900, 100]); // once all rows are there
	await show(true);
	await expect.poll(rows).toEqual(["*Scene", "player"]);
	await show(false);
	await expect.poll(scrolled).toEqual([900, 100]);
	await editor.drop(editor.page.getByTestId("inspector").getByText("Name"), "graph/node", box);
	// An unwanted scroll would come a little later, and a poll on unchanged values would pass at
	// once, so a fixed pause precedes the check.
	await viewport.editor.evaluate(() => new Promise((resolve) => setTimeout(resolve, 200)));
	expect(await scrolled()).toEqual([900, 100]);
});

test("every kind of object is added from the menu, from the tree and from the palette", async () => {
	const kinds = [
		...["Box", "Plane", "Ground", "Sphere", "Capsule", "Cylinder", "Torus", "Torus Knot", "Skybox", "Empty"].map((name) => `${name} Mesh`),
		...["Point", "Directional", "Spot", "Hemispheric"].map((name) => `${name} Light`),
		...["Free Camera", "Arc Rotate Camera"],
	];
	// Names come from the graph's own data and not from the page, where rows out of view may be
	// absent.
	const names = () =>
		viewport.editor.evaluate(({ layout: { graph } }) => graph.nodes.slice(2).map(({ nodeData }) => (nodeData as { name: string }).name));
	const count = async () => (await names()).length;
	for (const [index, kind] of kinds.entries()) {
		await editor.click("Add", kind);
		// The count is awaited after each kind, so each entry has to add exactly one node before
		// the next is chosen.
		await expect.poll(count).toBe(index + 1);
	}
	const added = await names();
	// Each further light makes all that it lights slower to draw.
	await viewport.reset();
	await expect.poll(count).toBe(0);
	for (const [index, kind] of kinds.entries()) {
		await editor.keys("Control+p");
		await editor.page.getByPlaceholder("Type a command or search...").fill(kind);
		await editor.keys("Enter");
		await expect.poll(count).toBe(index + 1);
	}
	// Names and order must match, so the palette has to create the same objects as the menu did.
	expect(await names()).toEqual(added);

	// Scrolling to the end brings the free area below the last row into reach for the right click.
	await editor.page
		.getByTestId("graph")
		.getByRole("tree")
		.evaluate((tree) => tree.scrollTo(0, tree.scrollHeight));
	await editor.choose(editor.page.getByTestId("graph-empty-area"));
	await editor.click(editor.page.getByRole("menu").getByText("Add"), "Transform Node");
	await expect.poll(objects).toContain("*New Transform Node");
});

test("tomorrow everything is as it was saved", async () => {
	editor = await openFixture("every-kind");
	await editor.sees("Scene loaded and editor is ready.");
	viewport = await Viewport.of(editor);

	// The edits cover different things that saving has to carry: a name, a parent with converted
	// transform, an instance, a clone, a lock, an object deleted and restored, and one that stays
	// deleted.
	await rename("Ground", "meadow");
	await drag("Twin", row("meadow"), "Shift");
	await editor.choose(row("Sphere"), "Create Instance");
	await expect.poll(objects).toContain("*Sphere (Mesh Instance)");
	await editor.choose(row("Morphed"), "Clone");
	await editor.page.getByRole("alertdialog").getByRole("button", { name: "Clone" }).click();
	await expect.poll(objects).toContain("*Morphed (Clone)");
	await editor.choose(row("Skinned"), "Locked");
	await row("Group").click();
	await editor.keys("Delete", "Control+z");
	await row("Empty parent").click();
	await editor.keys("Delete");
	await expect.poll(objects).not.toContain("Empty parent");

	// The files of a scene keep no order.
	const content = () =>
		viewport.editor.evaluate(({ layout: { preview } }) => {
			const { meshes, transformNodes, lights, cameras } = preview.scene!;
			const nodes = [...meshes, ...transformNodes, ...lights, ...cameras].map((node) => {
				const { id, name, type, position, rotation, scaling, metadata } = node.serialize();
				// An absent lock flag counts the same as false, so a node that never had one still
				// compares equal after loading.
				return { id, name, type, position, rotation, scaling, isLocked: metadata?.isLocked === true, parent: node.parent?.id };
			});
			// The camera and container that belong to the editor are left out, and the rest is
			// sorted by id to make the comparison independent of load order.
			return nodes
				.filter(({ type }) => type !== "EditorCamera" && type !== "ClusteredLightContainer")
				.sort((a, b) => (a.id < b.id ? -1 : 1));
		});
	// As text, since files don't tell -0 from 0.
	const before = JSON.stringify(await content());
	await editor.save();
	// Reopening gives a new window, so the viewport has to be made again as well, after the loaded
	// message has appeared.
	editor = await editor.reopen();
	await editor.sees("Scene loaded and editor is ready.");
	viewport = await Viewport.of(editor);
	// The reloaded content takes the same way through JSON, which drops undefined fields and turns
	// -0 into 0 on both sides.
	expect(JSON.parse(JSON.stringify(await content()))).toEqual(JSON.parse(before));
});
