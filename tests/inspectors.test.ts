/*
 * Drives one editor window on the "every-kind" fixture and checks what the inspector shows and
 * changes when objects are selected, clicked, dropped on or edited. The window and its viewport
 * are opened once in the setup and shared, so objects that a test adds and doesn't undo are still
 * there for the next one. A test acts through the interface, then reads the result from the
 * inspector, from the live scene through `viewport.editor.evaluate`, or from the files on disk.
 * Values that settle late are polled, and Ctrl+Z checks that a change is a proper step of the
 * history.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { GroundMesh, Mesh } from "korvale";
import type { Locator } from "playwright-core";
import sharp from "sharp";
import { afterEach, beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let viewport: Viewport;

beforeAll(async () => {
	editor = await openFixture("every-kind");
	viewport = await Viewport.of(editor);
	await editor.sees("Orbit");
	const assets = join(editor.projectFolder, "assets");
	// White on the right half.
	const half = Buffer.from(Array.from({ length: 64 * 64 * 3 }, (_, at) => (Math.floor(at / 3) % 64 >= 32 ? 255 : 0)));
	// In `half`, `at` counts colour bytes, so `at / 3` is the pixel and `% 64` its column: byte 95
	// belongs to pixel 31 and is black, byte 96 to pixel 32 and is white. Raw bytes have no
	// header, so sharp must be told the size and the channels.
	writeFileSync(
		join(assets, "hills.png"),
		await sharp(half, { raw: { width: 64, height: 64, channels: 3 } })
			.png()
			.toBuffer(),
	);
	// Named like a picture but holding plain text, so it gets as far as the decoding and fails
	// there.
	writeFileSync(join(assets, "broken.png"), "no picture");
	// Unlit and pure red, so its colour in the view doesn't depend on the lamps of the scene. The
	// decal test measures red against green.
	const sticker = {
		customType: "KORVALE.StandardMaterial",
		name: "Sticker",
		id: "sticker",
		uniqueId: 777_001,
		disableLighting: true,
		diffuseColor: [1, 0, 0],
	};
	writeFileSync(join(assets, "sticker.material"), JSON.stringify(sticker));
});

afterEach(async ({ task }) => {
	if (task.result?.state === "fail") {
		// The picture is taken before Escape closes a dialog or menu that the failed test left
		// open and that could catch the clicks of the next test.
		await editor.screenshot(task.name);
		await editor.keys("Escape", "Escape");
	}
});

/**
 * A function, because `editor` has no value until `beforeAll` has run.
 */
const inspector = () => editor.page.getByTestId("inspector");

const drop = (target: Locator, name: string) => editor.drop(target, "assets", join(editor.projectFolder, "assets", name));

/** All files of the scene with their contents. */
function readSceneFiles(): Record<string, string> {
	const scene = join(editor.projectFolder, "assets/main.scene");
	const names = readdirSync(scene, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
	// Keys are paths relative to the scene folder; the `+ 1` cuts off the separator. "latin1"
	// turns each byte into one character, so binary files such as preview.png compare exactly,
	// while UTF-8 would merge different invalid bytes into the same replacement character.
	return Object.fromEntries(
		names.map(({ parentPath, name }) => [join(parentPath, name).slice(scene.length + 1), readFileSync(join(parentPath, name), "latin1")]),
	);
}

test("looking at every object changes no file but those of the cameras", async () => {
	// The first save settles what the editor writes by itself, so that the comparison shows only
	// what the clicks caused.
	await editor.save();
	const before = readSceneFiles();
	const rows = editor.page.getByTestId("graph").getByRole("treeitem");
	const names = new Set<string>();
	for (const row of await rows.all()) {
		names.add(await row.innerText());
		await row.click();
	}
	// `all()` doesn't wait for rows. Without this check an empty graph would pass, since nothing
	// would be clicked and nothing changed.
	expect(names.size).toBeGreaterThan(10);
	await editor.save();
	const after = readSceneFiles();
	// Spreading both records gives the union of their names. A file that was added or removed
	// reads as undefined on one side and so counts as changed.
	const changed = Object.keys({ ...before, ...after }).filter((name) => before[name] !== after[name]);
	// The view of the scene shows what is selected, and the scripts of "Twin" get numbers when they are first shown.
	const others = changed.filter((name) => !name.startsWith("cameras/") && !["preview.png", "meshes/twin.json"].includes(name));
	expect(others).toEqual([]);
});

test("a click on one part of a mesh opens that part's material, which a dropped file replaces", async () => {
	const part = (name: string) => inspector().getByRole("row", { name });
	await editor.select("Ground");
	await expect.poll(() => part("0 Wood").getAttribute("aria-selected")).toBe("true");
	// This point of the ground belongs to its second part, so the selected row must move from "0
	// Wood" to "1 Paint".
	await editor.click(await viewport.toPage([-300, 0, 400]));
	await expect.poll(() => part("1 Paint").getAttribute("aria-selected")).toBe("true");
	// A picture leaves the material's name as it is: the next drop still finds the row as "1
	// Paint".
	await drop(part("1 Paint"), "hills.png");
	await drop(part("1 Paint"), "sticker.material");
	await part("1 Sticker").waitFor();
	// The other part must keep its own material, as only the row under the drop may change.
	await part("0 Wood").waitFor();
	await editor.keys("Control+Z");
	await part("1 Paint").waitFor();
});

test("ranges of a skeleton are added, posed and deleted, each under a name of its own", async () => {
	await viewport.editor.evaluate(({ layout: { preview } }) => {
		const { skeletons, animationGroups } = preview.scene!;
		// Those of the fixture belong to groups.
		const bend = animationGroups[0]!.targetedAnimations.find(({ target }) => target === skeletons[0]!.bones[1])!;
		// The bone now has an animation of its own, which gives the ranges something to pose.
		skeletons[0]!.bones[1]!.animations = [bend.animation];
	});
	await editor.select("Skinned");
	const section = inspector().locator("section", { hasText: "Animation Ranges" });
	const name = async (text: string) => {
		await section.getByRole("button", { name: "Add" }).click();
		await editor.page.getByRole("alertdialog").getByRole("textbox").fill(text);
		await editor.click("Continue");
	};
	await name("Bow");
	const rotation = () => viewport.editor.evaluate(({ layout: { preview } }) => preview.scene!.skeletons[0]!.bones[1]!.rotation.z);
	// Typing a start frame also poses the skeleton at that frame. At frame 60 the bone is turned
	// by 3 radians, checked to within 0.0005.
	await editor.type(section.getByLabel("from", { exact: true }), "60");
	await expect.poll(rotation).toBeCloseTo(3, 3);
	await name("Bow");
	await editor.sees('There is already an animation range "Bow".');
	await editor.click("Continue");
	// One deletion must leave no "from" field. Had the refused second "Bow" been added after all,
	// its field would still be counted here.
	await editor.click("Delete Bow");
	expect(await section.getByLabel("from", { exact: true }).count()).toBe(0);
	await inspector().getByRole("button", { name: "Skinned" }).waitFor();
});

test("a lamp keeps the selection when it goes into the clustered container, and an instance leads to its source", async () => {
	await viewport.reset();
	await editor.click("Add", "Point Light");
	const row = (name: string) => editor.page.getByRole("treeitem", { name, exact: true });
	const clustered = () => viewport.editor.evaluate(({ layout: { preview } }) => preview.clusteredLightContainer!.lights.length);
	await editor.click("Is Clustered Lighting Enabled");
	// The number of lights shows that the lamp has moved into the container; the row checked next
	// shows that the move didn't cost it the selection.
	await expect.poll(clustered).toBe(1);
	await expect.poll(() => row("New Point Light").getAttribute("aria-selected")).toBe("true");
	await editor.sees("Shadows are not supported for lights in a clustered light container.");
	await editor.keys("Control+Z");
	await expect.poll(clustered).toBe(0);

	await editor.click("Add", "Box Mesh");
	await editor.choose(row("New Box"), "Create Instance");
	await editor.click("Select source mesh");
	await expect.poll(() => row("New Box").getAttribute("aria-selected")).toBe("true");
	await editor.sees("Depth");
});

test("a row dragged into the levels of detail is drawn from afar in the mesh's place", async () => {
	await viewport.reset();
	await editor.click("Add", "Box Mesh");
	await editor.click("Add", "Sphere Mesh");
	// The sphere was added last, so the inspector shows its levels of detail. The box is dragged
	// and never clicked, which keeps the sphere selected.
	await inspector().locator("section", { hasText: "LODs" }).getByRole("switch", { name: "Enabled" }).click();
	await editor.page.getByRole("treeitem", { name: "New Box", exact: true }).dragTo(editor.page.getByTestId("lod-drop"));
	// The numbers of a box: 6 faces with 4 vertices each make 24, and 6 faces with 2 triangles of
	// 3 indices make 36.
	await editor.sees("24 vertices, 36 indices");
	const seen = () =>
		viewport.editor.evaluate(({ layout: { preview } }) => {
			const sphere = preview.scene!.getMeshByName("New Sphere") as Mesh;
			// `getLODAt` answers the mesh itself where no other level applies. The two distances
			// lie on either side of the new level: the sphere at 500, the box at 1500.
			return [500, 1500].map((distance) => sphere.getLODAt(distance)?.name);
		});
	expect(await seen()).toEqual(["New Sphere", "New Box"]);
	await editor.keys("Control+Z");
	await expect.poll(seen).toEqual(["New Sphere", "New Sphere"]);
});

test("a ground gets the hills of an image, keeps them in its file, and is level again without it", async () => {
	await viewport.reset();
	await editor.click("Add", "Ground Mesh");
	const read = () =>
		viewport.editor.evaluate(({ layout: { preview } }) => {
			const ground = preview.scene!.getMeshByName("New Ground") as GroundMesh;
			// One point on each half of the ground. Black pixels of hills.png give height 0 and
			// white ones the full height, so the left value stays 0 while the right one follows
			// "Max Height".
			return [-300, 300].map((x) => Math.round(ground.getHeightAtCoordinates(x, 0)));
		});
	const slot = inspector().getByLabel("HeightMap", { exact: true });
	await drop(slot, "broken.png");
	await editor.sees(/The height map "assets\/broken.png" can't be read/);
	// No polling is needed: the message is already there, and the ground must have stayed level.
	expect(await read()).toEqual([0, 0]);
	await drop(slot, "hills.png");
	await expect.poll(read).toEqual([0, 150]);
	await editor.type("Max Height", "300");
	await expect.poll(read).toEqual([0, 300]);
	const subdivisions = inspector().getByLabel("Subdivisions", { exact: true });
	const corrections = editor.page.getByText(/Subdivisions set to 32 for mesh/);
	await subdivisions.click();
	// Typed key by key, "16" passes through "1", which is too small. The correction must wait
	// until the input is finished, hence no message yet.
	await editor.keys("1", "6", "Enter");
	expect([await subdivisions.inputValue(), await corrections.count()]).toEqual(["16", 0]);
	// Here "1" is the finished value, so it is corrected to 32, with exactly one message.
	await editor.type(subdivisions, "1");
	await expect.poll(() => subdivisions.inputValue()).toBe("32");
	expect(await corrections.count()).toBe(1);
	await editor.click("Remove height map");
	await expect.poll(read).toEqual([0, 0]);
	await editor.keys("Control+Z");
	// Undo brings back the image together with the height of 300 that was typed, not the 150 from
	// the start.
	await expect.poll(read).toEqual([0, 300]);
});

test("a decal is painted on a surface with Ctrl, and follows its width", async () => {
	await viewport.reset();
	await editor.click("Add", "Sphere Mesh");
	await viewport.drawn();
	await editor.click("Decal");
	const material = inspector().getByLabel("Decal material");
	await drop(material, "hills.png");
	// A picture is no material, so the slot must still be empty after this drop.
	await editor.sees("No material set");
	await drop(material, "sticker.material");
	await editor.sees("Sticker");
	const position = await viewport.toPage([0, 0, 0]);
	const count = () =>
		viewport.editor.evaluate(({ layout: { preview } }) => preview.scene!.meshes.filter((mesh) => mesh.metadata?.["decal"]).length);
	await editor.page.keyboard.down("Control");
	await editor.page.mouse.move(position.x + 3, position.y);
	// With Ctrl held, a drag of 40 pixels must paint nothing; only the click after it adds the one
	// decal.
	await editor.drag(position, { x: position.x + 40, y: position.y });
	expect(await count()).toBe(0);
	await editor.click(position);
	await editor.page.keyboard.up("Control");
	expect(await count()).toBe(1);
	await viewport.drawn();
	const [red, green] = await viewport.color([0, 0, 0]);
	// The sticker is red without any green. The wide margin leaves room for smoothing and colour
	// conversion.
	expect(red - green).toBeGreaterThan(150);
	await editor.click("Entity");
	await editor.doubleClick(position); // means the decal, and not what is below
	const width = () =>
		viewport.editor.evaluate(({ layout: { preview } }) => {
			const { minimum, maximum } = (preview.scene!.getMeshByName("Sticker") as Mesh).getBoundingInfo().boundingBox;
			// The length of the box's diagonal, which shrinks with the width whichever way the
			// decal is turned.
			return Math.round(maximum.subtract(minimum).length());
		});
	const wide = await width();
	await editor.type("Width", "20");
	expect(await width()).toBeLessThan(wide);
	await editor.keys("Control+Z");
	await expect.poll(width).toBe(wide);
	// Painting and resizing are two steps: the first undo restored the width, this one removes the
	// decal.
	await editor.keys("Control+Z");
	await expect.poll(count).toBe(0);
});

test("50 mm on a sensor of 36 mm see 39.6°, and one step back gives the former view", async () => {
	await editor.click("Preview", "Edit Camera");
	const fov = () => viewport.editor.evaluate(({ layout: { preview } }) => preview.camera!.fov);
	const before = await fov();
	await editor.type("Focal Length (mm)", "50");
	// The angle is 2 · atan(36 / (2 · 50)) = 2 · atan(0.36), about 39.6°. The camera holds
	// radians, hence the conversion.
	expect(((await fov()) * 180) / Math.PI).toBeCloseTo(39.6, 1);
	await editor.keys("Control+Z");
	// Compared exactly, so undo has to restore the stored angle itself and not one recomputed from
	// a rounded focal length.
	await expect.poll(fov).toBe(before);
});
