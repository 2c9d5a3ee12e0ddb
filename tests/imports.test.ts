/*
 * Drops files of many formats into the scene and judges them by what is drawn: colours at chosen
 * points, bounds of meshes and rows of the tree. The files written in beforeAll are shared, as are
 * `editor` and `viewport`, which the first test replaces when it reopens the project. Most later
 * tests therefore begin with a reset of the viewport, while the one about captures opens a project
 * of its own. Loading takes time, so results are polled, and an undo or redo is mostly followed by
 * the same check.
 */
import { copyFileSync, readdirSync, renameSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { StandardMaterial } from "korvale";
import sharp from "sharp";
import { afterEach, beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import { convertedLetters } from "./support/converted-letters.ts";
import { letterAsGlb, letterAsObj } from "./support/letter-f.ts";
import { splatsAsPly, splatsAsSog, splatsAsSplat, splatsAsSpz } from "./support/splats.ts";
import { type Point, Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let viewport: Viewport;

const asset = (name: string) => join(editor.projectFolder, "assets", name);

/** Red above, green below. */
async function twoColors(): Promise<Buffer> {
	// Half the picture is 64 times 32, or 2048 pixels. Both halves with three bytes each make the
	// 12288 that sharp expects for 64 by 64.
	const [size, half] = [64, 64 * 32];
	const pixels = Buffer.from([...Array(half).fill([255, 0, 0]).flat(), ...Array(half).fill([0, 255, 0]).flat()]);
	return sharp(pixels, { raw: { width: size, height: size, channels: 3 } })
		.png()
		.toBuffer();
}

beforeAll(async () => {
	editor = await openFixture("empty");
	viewport = await Viewport.of(editor);
	writeFileSync(asset("letter.glb"), letterAsGlb(await twoColors()));
	writeFileSync(asset("letter.obj"), letterAsObj(100, "letter.mtl"));
	for (const [extension, content] of Object.entries(convertedLetters)) {
		writeFileSync(asset(`letter${extension}`), content);
	}
	// The material has no diffuse or specular part and glows red, so the letter reads as red
	// whatever the light.
	writeFileSync(asset("letter.mtl"), "newmtl ink\nKd 0 0 0\nKs 0 0 0\nKe 1 0 0\n");
});

afterEach(async ({ task }) => {
	// Takes the picture of the shared window before the next test resets it.
	if (task.result?.state === "fail") {
		await editor.screenshot(task.name);
	}
});

/** What stands at positions of the letter, seen from its front: "r", "g" or "-" for anything else. */
async function read([x, , z]: Point, positions: [x: number, y: number][]): Promise<string> {
	// The height of the drop point is ignored, as the letter's heights count from the ground. A
	// colour must be clear to count: above 200 in one channel and below 90 in the others, so
	// shaded or mixed pixels give "-".
	const colors: string[] = [];
	for (const [right, up] of positions) {
		const [red, green, blue] = await viewport.color([x + right, up, z - 10]);
		colors.push(red > 200 && green < 90 && blue < 90 ? "r" : green > 200 && red < 90 && blue < 90 ? "g" : "-");
	}
	return colors.join("");
}

/** Foot, top, end of the upper stroke, end of the middle one, and the two positions where an F has nothing. */
const letter: [number, number][] = [
	[10, 20],
	[10, 80],
	[62, 90],
	[42, 45],
	[62, 60],
	[42, 15],
];

test("models stand where they are dropped, read as an F, and do so after save and reopen", async () => {
	await editor.click("Add", "Ground Mesh");
	const [here, there]: [Point, Point] = [
		[-100, 0, 0],
		[60, 0, 0],
	];
	await viewport.dropAssets(here, asset("letter.glb"));
	await editor.page.getByRole("treeitem", { name: "letter.glb", exact: true }).waitFor();
	await viewport.dropAssets(there, asset("letter.obj"));
	// The picture is red above and green below. The points at heights 20 and 45 are green, those
	// at 80 and 90 red, and the last two miss the letter. One that is mirrored, turned over or
	// lying down would give another string.
	await expect.poll(() => read(here, letter)).toBe("grrg--");
	await expect.poll(() => read(there, letter)).toBe("rrrr--");
	await editor.screenshot("imports");
	await editor.save();
	// Reopening gives a new window, and the viewport belongs to the old one. Both variables are
	// replaced, for the tests that follow as well.
	editor = await editor.reopen();
	viewport = await Viewport.of(editor);
	await expect.poll(() => read(here, letter)).toBe("grrg--");
	await expect.poll(() => read(there, letter)).toBe("rrrr--");
});

test("formats that go through the converter stand there too, several at once; a damaged file is named and costs only itself", async () => {
	await viewport.reset();
	await editor.click("Add", "Ground Mesh");
	await editor.click("Add", "Hemispheric Light");
	writeFileSync(asset("broken.fbx"), "no model at all");
	/** Left edges of all letters. A pixel of the pointer is some units there. */
	const positions = () =>
		viewport.editor.evaluate(({ layout: { preview } }) =>
			preview
				.scene!.meshes.filter((mesh) => mesh.getTotalVertices() > 0 && mesh.name !== "New Ground")
				.map((mesh) => Math.round(mesh.getBoundingInfo().boundingBox.minimumWorld.x / 20) * 20),
		);
	// The damaged file comes first in the same drop, so the three letters after it show that its
	// failure doesn't stop the others.
	await viewport.dropAssets([-80, 0, 0], asset("broken.fbx"), ...[".3ds", ".dae", ".x"].map((extension) => asset(`letter${extension}`)));
	await editor.sees("Failed to load the scene file.");
	await editor.sees(/^broken\.fbx: it is damaged/);
	await editor.sees(/broken\.fbx/);
	// Edges are rounded to steps of 20, so -76 counts as -80. Three equal values mean three
	// letters at the same place.
	await expect.poll(positions).toEqual([-80, -80, -80]);
	// No service is set up that could convert it.
	await viewport.dropAssetsWith({ shiftKey: true }, [60, 0, 0], asset("letter.fbx"));
	await editor.sees("Failed to convert the file. Fallback on local Assimp loader.");
	await expect.poll(positions).toEqual([-80, -80, -80, 60]);
	await editor.screenshot("converted");
	// One undo takes back the last drop only; the three letters from the drop before stay.
	await editor.keys("Control+Z");
	await expect.poll(positions).toEqual([-80, -80, -80]);
	await editor.keys("Control+Y");
	await expect.poll(positions).toEqual([-80, -80, -80, 60]);
});

test("a dropped picture asks what it is for, and the mesh shows it", async () => {
	await viewport.reset();
	await editor.click("Add", "Box Mesh");
	// Without this wait the menu that the next click opens could vanish under the redraw.
	await viewport.drawn(1); // the inspector is drawn once more, and would close the menu
	await editor.click("Create Material", "Standard Material");
	const green = sharp({ create: { width: 8, height: 8, channels: 3, background: "#00ff00" } });
	writeFileSync(asset("green.png"), await green.png().toBuffer());
	// Gives null where the material has no texture, since undefined would not pass toBeNull. Each
	// call also makes the material glow white, straight in the scene.
	const box = () =>
		viewport.editor.evaluate(({ layout: { preview } }) => {
			const { diffuseTexture, emissiveColor } = preview.scene!.meshes[0]!.material as StandardMaterial;
			emissiveColor.set(1, 1, 1);
			return diffuseTexture?.name ?? null;
		});
	await viewport.dropAssets([0, 0, 0], asset("green.png"));
	const dialog = editor.page.getByRole("alertdialog", { name: "Apply texture" });
	const slots = ["diffuseTexture", "bumpTexture", "specularTexture", "ambientTexture", "reflectionTexture"];
	// The whole list is compared, so a new slot or another order has to be entered here.
	await expect.poll(() => dialog.getByRole("button").allTextContents()).toEqual([...slots, "Cancel"]);
	await editor.click("diffuseTexture");
	await expect.poll(box).toBe("assets/green.png");
	await editor.keys("Control+Z");
	await expect.poll(box).toBeNull();
	await editor.keys("Control+Y");
	await expect.poll(box).toBe("assets/green.png");
	// Upon the row of the tree it asks as well.
	await editor.drop(editor.page.getByRole("treeitem", { name: "New Box" }).getByText("New Box"), "assets", asset("green.png"));
	await dialog.waitFor();
	await editor.keys("Escape");
	// The dropped picture was applied, undone, redone and then offered once more and declined. One
	// texture must be left of all that, not a second copy.
	expect(
		await viewport.editor.evaluate(
			({ layout: { preview } }) => preview.scene!.textures.filter(({ name }) => name.includes("green")).length,
		),
	).toBe(1);
});

test("a node goes out into a file and comes back; a placed model takes the shape of another file", async () => {
	await viewport.reset();
	await viewport.editor.evaluate((editor) => editor.setState({ enableExperimentalFeatures: true }));
	await editor.click("Add", "Ground Mesh");
	await viewport.dropAssets([-80, 0, 0], asset("letter.obj"));
	const row = editor.page.getByRole("treeitem", { name: "letter", exact: true });
	await row.waitFor();
	const { dialogs } = editor.application;
	// The promise is made before the menu is used and yields what the dialog was asked with. The
	// proposed name is "letter.korvale", while the answer sends the export to "out.korvale".
	const asked = dialogs.answerNext(asset("out.korvale"));
	await editor.choose(row, "Export Node (.korvale)");
	expect(await asked).toContain("letter.korvale");
	await editor.sees(/Node exported successfully to/);
	await viewport.dropAssets([60, 0, 60], asset("out.korvale"));
	// The node comes back under its old name beside the original, so two rows match from here on
	// and `row` needs first().
	await expect.poll(() => row.count()).toBe(2);
	await expect.poll(() => read([60, 0, 60], letter)).toBe("rrrr--");

	const browser = new AssetsBrowser(editor);
	await browser.browse("assets");
	// The same export in the other direction: the node is dragged by its id from the tree into the
	// browser, and the file is named after the node.
	await editor.drop(
		browser.grid,
		"graph/node",
		await viewport.editor.evaluate(({ layout }) => layout.preview.scene!.getMeshByName("letter")!.id),
	);
	await browser.cell("letter.korvale").waitFor();

	writeFileSync(asset("wide.glb"), letterAsGlb(await twoColors()));
	const opened = dialogs.answerNext(asset("wide.glb"));
	await editor.choose(row.first(), "Update Resources...");
	await opened;
	const dialog = editor.page.getByRole("alertdialog", { name: "Update Resources From Asset" });
	await dialog.getByRole("checkbox", { name: "letter" }).click();
	// The locator asks for a checked box, so it waits for the first click to take effect and then
	// unchecks it. "All" has to check it again, or Update would have nothing to work on.
	await dialog.getByRole("checkbox", { name: "letter", checked: true }).click();
	await dialog.getByRole("checkbox", { name: "All", exact: true }).click();
	await dialog.getByRole("checkbox", { name: "letter", checked: true }).waitFor();
	await editor.screenshot("update-resources");
	await dialog.getByRole("button", { name: "Update" }).click();
	const heights = () =>
		viewport.editor.evaluate(({ layout: { preview } }) =>
			preview
				.scene!.meshes.filter(({ name }) => name === "letter")
				.map((mesh) => Math.round(mesh.getBoundingInfo().boundingBox.maximumWorld.y)),
		);
	// Only the model of the first row takes the new shape, which is 1 high in its own units. The
	// other keeps its 100.
	await expect.poll(heights).toEqual([1, 100]);
	await editor.keys("Control+Z");
	await expect.poll(heights).toEqual([100, 100]);
});

test("with Shift a dragged mesh meets its neighbour, as one step", async () => {
	await viewport.reset();
	await editor.click("Add", "Box Mesh", "Add", "Box Mesh");
	// The box added last is the selected one, so this moves the second and leaves the first at 0.
	await editor.type("Position x", "130");
	await editor.click(editor.page.getByRole("radio", { name: "Toggle position gizmo" }));
	// The gizmo has to be drawn before its handle can be found in the viewport.
	await viewport.drawn();
	const { center } = await viewport.handle("xGizmo");
	await editor.page.keyboard.down("Shift");
	// Moving by 24 would leave the box near 106. With Shift it goes on to 100, where it touches
	// its neighbour. The key has to be down for the whole drag.
	await viewport.drag(center, [center[0] - 24, center[1], center[2]]);
	await editor.page.keyboard.up("Shift");
	const position = () =>
		viewport.editor.evaluate(({ layout: { preview } }) => Math.round(preview.scene!.meshes[1]!.position.x * 1000) / 1000);
	expect(await position()).toBe(100);
	// One undo leads back to 130, so neither the single movements nor the final snap are steps of
	// their own.
	await editor.keys("Control+Z");
	expect(await position()).toBe(130);
	// Its arrows would lie over what comes next.
	await editor.click(editor.page.getByLabel("Gizmo", { exact: true }).getByRole("radio").first());
});

test("a capture shows its colours, can be selected, copied and taken back, and is the same after save and reopen", async () => {
	// A project of its own: a viewport that was only emptied isn't saved over a scene that holds something.
	let editor = await openFixture("empty");
	// These names hide the shared ones up to the end of this test, so the shared window stays as
	// it is.
	let viewport = await Viewport.of(editor);
	const asset = (name: string) => join(editor.projectFolder, "assets", name);
	writeFileSync(asset("room.splat"), splatsAsSplat());
	const row = editor.page.getByRole("treeitem", { name: "room.splat", exact: true });
	const colors = async () =>
		Promise.all(
			(
				[
					[0, 0, 0],
					[50, 0, 25],
					[0, 75, 0],
					[12, 87, 0],
					[-12, 87, 0],
				] as Point[]
			).map(async (point) => {
				const color = await viewport.color(point);
				// The strongest channel gives the letter, and nothing above 150 counts as empty:
				// [200, 30, 20] gives "r". The last two points differ only in the sign of x and
				// expect "b" and "-", so a mirrored capture is noticed.
				return Math.max(...color) < 150 ? "-" : "rgb"[color.indexOf(Math.max(...color))];
			}),
		);
	writeFileSync(asset("room.sog"), await splatsAsSog());
	writeFileSync(asset("room.ply"), splatsAsPly());
	writeFileSync(asset("room.spz"), splatsAsSpz());
	for (const name of ["room.ply", "room.spz", "room.sog", "room.splat"]) {
		// Waits until the last undo is drawn. Otherwise the colours of the format before could
		// pass for those of the next one.
		await expect.poll(colors).toEqual(["-", "-", "-", "-", "-"]);
		await viewport.dropAssets([0, 0, 0], asset(name));
		await expect.poll(colors).toEqual(["r", "g", "b", "b", "-"]);
		await editor.keys("Control+Z");
	}
	// The last drop of the loop was "room.splat", so redo brings back that one, and `row` looks
	// for its name.
	await editor.keys("Control+Y");
	await editor.keys("Control+Z");
	await expect.poll(colors).toEqual(["-", "-", "-", "-", "-"]);
	await editor.keys("Control+Y");
	await expect.poll(colors).toEqual(["r", "g", "b", "b", "-"]);
	// Moves the selection away from the capture, so that only the click at its centre can select
	// it again.
	await editor.select("Scene");
	await editor.click(await viewport.toPage([0, 0, 0]));
	await expect.poll(() => row.getAttribute("aria-selected")).toBe("true");
	await editor.choose(row, "Clone");
	await editor.page.getByRole("treeitem", { name: "room.splat (Clone)" }).waitFor();
	await editor.type("Position x", "-150");
	await editor.screenshot("capture");
	await editor.save();
	// The game's copy in "public" follows the save.
	const list = () =>
		readdirSync(editor.projectFolder, { recursive: true, encoding: "utf8" }).filter((name) => /^assets.*splatdata$/.test(name));
	// The clone shares the data of its original, so one file is enough for both.
	expect(list()).toHaveLength(1);
	editor = await editor.reopen();
	viewport = await Viewport.of(editor);
	await expect.poll(colors).toEqual(["r", "g", "b", "b", "-"]);
	// The green point at 50 belongs to the clone at -150 as well, which puts it at -100. Index 1
	// is the green channel.
	await expect.poll(async () => (await viewport.color([-100, 0, 25]))[1]).toBeGreaterThan(150);
	const stamp = () => statSync(join(editor.projectFolder, list()[0]!)).mtimeMs;
	const before = stamp();
	await editor.save();
	// Saving again without a change must not write the data again; the time of the file would show
	// it.
	expect(stamp()).toBe(before);
});

test("names of files may hold whatever the disk allows", async () => {
	await viewport.reset();
	const letters = letterAsGlb(await twoColors());
	// The first name has marks that mean something in an address: "#" and "?" would cut it off,
	// and "%25" would turn into "%". The second has 244 characters, close to the 255 that common
	// file systems allow, so little can be added to it.
	const names = [`it's "a#b" 50%25?.glb`, `${"x".repeat(240)}.glb`, "letter#1.fbx"];
	for (const name of names) {
		writeFileSync(asset(name), name.endsWith("fbx") ? convertedLetters[".fbx"]! : letters);
	}
	const count = () =>
		viewport.editor.evaluate(({ layout: { preview } }) => preview.scene!.meshes.filter((mesh) => mesh.getTotalVertices() > 0).length);
	for (const [index, name] of names.entries()) {
		await viewport.dropAssets([0, 0, 0], asset(name));
		// Each drop adds exactly one mesh, so a wrong count points to the name that failed.
		await expect.poll(count).toBe(index + 1);
	}
	const images = () =>
		viewport.editor.evaluate(({ layout: { preview } }) =>
			preview.scene!.textures.map((texture) => [texture.isReady(), texture.name.startsWith("assets/editor-generated_")]),
		);
	// The two .glb files bring a picture each, which must be loaded and kept under a generated
	// name; the .fbx adds none.
	await expect.poll(images).toEqual([
		[true, true],
		[true, true],
	]);
});

// The .gltf keeps naming its data by the old name, so the loader has to find the new one. Either
// the running editor has seen the rename, or only the cache file tells of it.
test.each<[when: string, rename: (from: string, to: string) => Promise<unknown>]>([
	[
		"right after",
		async (from, to) => {
			const browser = new AssetsBrowser(editor);
			await browser.browse("assets");
			await browser.rename(from, to);
			await browser.cell(to).waitFor();
		},
	],
	[
		"though the editor was ended right after",
		async (from, to) => {
			// Does by hand what a rename leaves behind when the editor ends at once: the file has
			// moved, and the cache maps the old path to the new one.
			renameSync(asset(from), asset(to));
			writeFileSync(asset(".assets-cache.json"), JSON.stringify({ [`assets/${from}`]: { newRelativePath: `assets/${to}` } }));
		},
	],
])("a model can be dropped %s its data has got another name", async (_, rename) => {
	await viewport.reset();
	for (const name of ["AnimatedMorphCube.gltf", "AnimatedMorphCube.bin"]) {
		// The path of the fixtures is relative, so the tests have to run from the root of the
		// repository.
		copyFileSync(join("packages/korvale-loaders/src/fixtures", name), asset(name));
	}
	// The new name has a space and a "#", so it also has to be escaped on its way to the loader.
	await rename("AnimatedMorphCube.bin", "cube #1.bin");
	await viewport.dropAssets([0, 0, 0], asset("AnimatedMorphCube.gltf"));
	await editor.page.getByRole("treeitem", { name: "AnimatedMorphCube.gltf", exact: true }).waitFor();
});
