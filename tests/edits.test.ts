/*
 * Checks that an edit, however it is made, reaches everything that shows the scene: tree,
 * inspector, gizmo, light icons and a shadow map that is drawn only once. One editor serves all
 * tests; before each one the viewport is reset and a small scene is built, in which a box throws a
 * shadow close to a measured spot on the ground. An edit that moves the shadow onto the spot
 * darkens it, provided the map was drawn again. The last tests turn to the undo history and to a
 * camera's icon and picture.
 */
import type { DirectionalLight, Mesh, PointLight, ShadowGenerator, TargetCamera } from "korvale";
import type { JSHandle } from "playwright-core";
import { afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { type Point, Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let viewport: Viewport;
let shadows: JSHandle<typeof ShadowGenerator>;

beforeAll(async () => {
	editor = await openFixture("every-kind");
	viewport = await Viewport.of(editor, { isSharp: true });
	await editor.page.waitForFunction(({ layout }) => layout.preview.loadedScenePath, viewport.editor, { timeout: 60_000 });
	// The page's own class: the scenes below are made by hand.
	shadows = await viewport.editor.evaluateHandle(({ layout }) => {
		// Lights may have no generator, hence the optional call. Comparing class names picks the
		// plain kind, whose constructor is then handed to each test's setup.
		const generators = layout.preview.scene!.lights.map((light) => light.getShadowGenerator());
		return generators.find((generator) => generator?.getClassName() === "ShadowGenerator")!.constructor as typeof ShadowGenerator;
	});
});

/** Lies in the light at first: the shadow of the box ends a little before it. */
const spot: Point = [75, 0, 0];

beforeEach(async () => {
	await viewport.reset();
	await editor.click("Add", "Ground Mesh", "Add", "Directional Light", "Add", "Point Light", "Add", "Transform Node", "Add", "Box Mesh");
	await viewport.editor.evaluate(({ layout }, Shadows) => {
		const { activeGizmo } = layout.preview.state;
		if (activeGizmo !== "none") {
			layout.preview.setActiveGizmo(activeGizmo); // hides it: a handle would cover the spot
		}
		const scene = layout.preview.scene!;
		const sun = scene.getLightByName("New Directional Light") as DirectionalLight;
		// The light falls at 45 degrees towards positive x, so a point at height 200 throws its
		// shadow 200 further right. The box at x -250 shades the ground around -50; moved to -100,
		// it shades around 100 and covers the spot at 75.
		sun.position.set(-2000, 2000, 0);
		sun.direction.set(1, -1, 0);
		const map = new Shadows(1024, sun).getShadowMap()!;
		// The shadow stays as it was drawn until something asks for a new one, so an edit that
		// fails to ask leaves the spot unchanged and the test sees it.
		map.refreshRate = 0; // once
		map.renderList = [scene.getMeshByName("New Box")!];
		(scene.getMeshByName("New Box") as Mesh).position.set(-250, 200, 0);
		// A box at -250 that hangs on this node stands at -100 in the world, which again brings
		// the shadow onto the spot.
		scene.transformNodes[0]!.position.x = 150;
		const light = scene.getLightByName("New Point Light") as PointLight;
		// At zero intensity the light can't disturb the brightness measured on the ground. It is
		// here for its icon, which has to travel with the box.
		light.intensity = 0;
		light.parent = scene.getMeshByName("New Box");
		light.position.set(0, 100, 0);
		const camera = scene.activeCamera as TargetCamera;
		camera.position.set(0, 900, -900);
		// Scaling by zero gives the origin as a vector of the page's own class, without having to
		// import that class.
		camera.setTarget(scene.transformNodes[0]!.position.scale(0));
	}, shadows);
	await editor.select("New Ground");
	await editor.select("New Box");
	// Starting from a lit spot, a dark one later can only come from the edit.
	await expect.poll(isLit).toBe(true);
});

afterEach(async ({ task }) => {
	if (task.result?.state === "fail") {
		await editor.screenshot(task.name);
		// The editor is shared, so a menu or dialog left open by a failure would get in the way of
		// the next test.
		await editor.keys("Escape", "Escape");
	}
});

const row = (name: string) => editor.page.getByRole("treeitem", { name, exact: true });

/**
 * Compares the spot with ground at the same x but 300 nearer to the camera, where the shadow
 * doesn't reach as it moves along x. Beside a red of 200, the spot counts as lit above 160. The
 * ratio spares the test fixed colour values.
 */
async function isLit(): Promise<boolean> {
	const [red] = await viewport.color(spot);
	const [besides] = await viewport.color([75, 0, -300]);
	return red > besides * 0.8;
}

/** What tree, gizmo and inspector hold. */
const held = () =>
	viewport.editor.evaluate(({ layout: { graph, preview, inspector } }) => [
		graph.getSelectedNodes().map(({ nodeData }) => (nodeData as Mesh).name),
		preview.gizmo.attachedNode?.name,
		(inspector.state.editedObject as Mesh).name,
	]);

/** How far the icons of the light on the box and its copies are from where they belong; endless while one is missing or left over. */
async function getIconError(): Promise<number> {
	const lights = await viewport.editor.evaluate(({ layout }) => {
		const lights = layout.preview.scene!.lights.filter(({ name }) => name.startsWith("New Point Light"));
		return lights.map((light) => light.getWorldMatrix().getTranslation().asArray() as Point);
	});
	const positions = await Promise.all(lights.map((light) => viewport.toPage(light)));
	// The name matches as a part, so the icons of copies with longer names are found as well.
	const icons = await editor.page.getByTestId("preview").getByRole("button", { name: "New Point Light" }).all();
	const boxes = (await Promise.all(icons.map((icon) => icon.boundingBox()))).filter((box) => box !== null);
	const errors = positions.map(({ x, y }) =>
		Math.min(...boxes.map((box) => Math.hypot(box.x + box.width / 2 - x, box.y + box.height / 2 - y))),
	);
	// Each light is measured to its nearest icon, which alone would miss a leftover one, so the
	// counts must agree too. With no lights and no icons the result is 0, as after the removal of
	// the box.
	return boxes.length === positions.length ? Math.max(0, ...errors) : Number.POSITIVE_INFINITY;
}

/**
 * Builds what held returns when one object is selected, has the gizmo and is being inspected.
 */
const all = (name: string) => [[name], name, name];

/**
 * The x is what the inspector's field shows as text, relative to the parent; a case without it
 * skips that check.
 */
const edits: { name: string; edit(): Promise<unknown>; isLit: boolean; holds: unknown[]; x?: string }[] = [
	{ name: "a typed number", edit: () => editor.type("Position x", "-100"), isLit: false, holds: all("New Box"), x: "-100" },
	{
		name: "a number that is still being typed",
		edit: () => editor.page.getByLabel("Scaling x", { exact: true }).fill("2.5"),
		isLit: false,
		holds: all("New Box"),
	},
	{
		name: "a number that is dragged",
		edit: async () => {
			const { x, y, width, height } = (await editor.page.getByLabel("Scaling x", { exact: true }).boundingBox())!;
			const middle = { x: x + width / 2, y: y + height / 2 };
			await editor.drag(middle, { x: middle.x + 150, y: middle.y });
		},
		isLit: false,
		holds: all("New Box"),
	},
	{
		name: "the gizmo",
		edit: async () => {
			// Sets the gizmo only when none is shown, since setting the active one again would
			// hide it.
			await viewport.editor.evaluate(({ layout }) => layout.preview.gizmo.currentGizmo ?? layout.preview.setActiveGizmo("position"));
			await viewport.drawn();
			const { center } = await viewport.handle("xGizmo");
			await viewport.drag(center, [center[0] + 150, center[1], center[2]]);
			// A precision of -1 allows a difference below 5, enough for the rounding of a drag in
			// pixels: -250 plus 150 should give about -100.
			expect(Number(await viewport.field("Position x"))).toBeCloseTo(-100, -1);
		},
		isLit: false,
		holds: all("New Box"),
	},
	{
		name: "undo",
		// Waiting for the dark spot proves that the shadow had moved; otherwise a spot lit at the
		// end would say nothing about the undo. The ground, selected in between, has to stay
		// selected.
		edit: async () => {
			await editor.type("Position x", "-100");
			await expect.poll(isLit).toBe(false);
			await row("New Ground").click();
			await editor.keys("Control+z");
		},
		isLit: true,
		holds: all("New Ground"),
	},
	{
		name: "redo",
		edit: async () => {
			await editor.type("Position x", "-100");
			// The click takes the focus out of the number field, where Ctrl+Z could act on the
			// typed text instead of the scene.
			await row("New Box").click();
			await editor.keys("Control+z", "Control+y");
		},
		isLit: false,
		holds: all("New Box"),
		x: "-100",
	},
	{
		name: "pasting",
		edit: async () => {
			await editor.keys("Control+c");
			await editor.choose(row("New Transform Node"), "Paste");
		},
		isLit: false,
		holds: all("New Box (Instanced Mesh)"),
		x: "-250",
	},
	{
		name: "another parent",
		edit: () => editor.drag(row("New Box"), row("New Transform Node")),
		isLit: false,
		holds: all("New Box"),
		x: "-250",
	},
	{
		name: "removal",
		// The box first has to shade the spot, so that its removal can be seen as light coming
		// back.
		edit: async () => {
			await editor.type("Position x", "-100");
			await expect.poll(isLit).toBe(false);
			await row("New Box").click();
			await editor.keys("Delete");
		},
		isLit: true,
		holds: [[], undefined, undefined],
	},
	{
		name: "the palette",
		edit: async () => {
			await editor.keys("Control+p");
			await editor.page.keyboard.type("Box Mesh");
			await editor.keys("Enter");
		},
		isLit: false,
		holds: all("New Box"),
		x: "0",
	},
];

test.each(edits)("a shadow drawn once, tree, inspector, gizmo and icons follow $name", async ({ edit, isLit: lit, holds, x }) => {
	await edit();
	await expect.poll(isLit).toBe(lit);
	await expect.poll(held).toEqual(holds);
	await expect.poll(getIconError).toBeLessThan(2);
	if (x !== undefined) {
		await expect.poll(() => viewport.field("Position x")).toBe(x);
	}
});

test("after the undo of a drag, Delete removes what the gizmo shows", async () => {
	await edits.find(({ name }) => name === "the gizmo")!.edit();
	await row("New Ground").click();
	await editor.keys("Control+z");
	// Unlike the undo of a typed number above, that of a drag brings the selection back to the
	// box. Delete must therefore hit the box, not the ground that was clicked last.
	expect(await held()).toEqual(all("New Box"));
	await editor.keys("Delete");
	await expect.poll(() => row("New Box").count()).toBe(0);
	expect(await row("New Ground").count()).toBe(1);

	await row("New Ground").click();
	await editor.keys("Control+z");
	await row("New Box").waitFor();
	expect(await held()).toEqual(all("New Ground"));
});

test("an added object is a step of the history, and comes back with what hangs on it", async () => {
	await editor.choose(row("New Transform Node"), "Clone");
	await editor.press(row("New Transform Node (Clone)"), { button: "right" });
	// Looks for "Add" inside the menu, as the editor has another one outside it.
	await editor.click(editor.page.getByRole("menu").getByText("Add", { exact: true }), "Hemispheric Light");
	await row("New Hemispheric Light").waitFor();
	expect(await viewport.field("Direction y")).toBe("1");
	await editor.keys("Control+z");
	await expect.poll(() => row("New Hemispheric Light").count()).toBe(0);
	expect(await row("New Transform Node (Clone)").count()).toBe(1);
	await editor.keys("Control+z");
	await expect.poll(() => row("New Transform Node (Clone)").count()).toBe(0);
	// Two steps come back in their old order: first the clone, then the light that hangs on it and
	// needs it as its parent.
	await editor.keys("Control+y", "Control+y");
	await row("New Hemispheric Light").waitFor();
	await expect.poll(held).toEqual(all("New Hemispheric Light"));
});

test("a camera's icon and picture follow its name and its removal", async () => {
	await editor.click("Add", "Free Camera");
	await row("New Free Camera").click();
	const preview = editor.page.getByTestId("camera-preview");
	await preview.getByText("New Free Camera").waitFor();
	await editor.type("Position y", "200");
	await editor.type("Position z", "0");
	await editor.type("Name", "eye");
	await preview.getByText("eye").waitFor();
	// The icon only has to exist in the page; whether it can be seen depends on the view.
	await editor.page.getByTestId("preview").getByRole("button", { name: "eye" }).waitFor({ state: "attached" });
	// Leaves the name field before the undo, whose latest step is the renaming, so the position
	// stays as typed.
	await row("eye").click();
	await editor.keys("Control+z");
	await preview.getByText("New Free Camera").waitFor();
	await editor.keys("Delete");
	await expect.poll(() => preview.count()).toBe(0);
	await expect.poll(() => editor.page.getByTestId("preview").getByRole("button", { name: "New Free Camera" }).count()).toBe(0);
});
