/*
 * Follows a street scene that contains the same house twice through editing, saving, export,
 * reopening and play. One function, `describeStreet`, turns a scene into a flat record of places,
 * colours, shadows, animations and menus, and is used on the edited scene, the exported game and
 * the running game. The test keeps the expected record in `street`, changes it along with each
 * edit and compares again, so every step depends on the ones before it.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { FileReading, type Node, NullEngine, Scene, type StandardMaterial } from "korvale";
import { loadScene } from "korvale-editor-tools";
import { expect, test, vi } from "vitest";
import { TestApplication } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import { makeStreet } from "./support/make-street.ts";
import { compare, type Folder, readFolder } from "./support/scene-folder.ts";
import { Viewport } from "./support/viewport.ts";
import { TestWindow } from "./support/window.ts";

// Vitest moves these calls above the imports, so the modules imported above already get the
// replacements.
vi.mock("desktop-shell/page", () => import("./support/file-shell.ts"));
vi.mock("../src/project/progress.tsx", () => import("./support/progress.ts"));

/** Where everything stands, and what it looks like: the same in the editor and in the game. It also runs in the page. */
function describeStreet(scene: Scene): Record<string, string> {
	// The helpers are inside because `evaluate` sends only the source of the function to the page,
	// where nothing around it exists. A wall in the left house becomes `Left/Wall`.
	const pathOf = (node: Node): string => (node.parent ? `${pathOf(node.parent)}/${node.name}` : node.name);
	const round = (values: number[]) => values.map((value) => Math.round(value) || 0).join(" ");
	const seen: Record<string, string> = {};
	for (const mesh of scene.meshes.filter(({ geometry }) => geometry)) {
		// Forces the matrix to be computed now. The game read from disk never renders a frame
		// here, so its positions could otherwise be out of date.
		mesh.computeWorldMatrix(true);
		const { diffuseColor } = (mesh.material ?? {}) as Partial<StandardMaterial>;
		const colour = diffuseColor ? `, colour ${round(diffuseColor.asArray())}` : "";
		seen[pathOf(mesh)] = round(mesh.getBoundingInfo().boundingBox.centerWorld.asArray()) + colour;
	}
	for (const flag of scene.transformNodes.filter(({ name }) => name === "Flag")) {
		seen[pathOf(flag)] = round(flag.getAbsolutePosition().asArray());
	}
	for (const { sprites, parent } of scene.spriteManagers) {
		for (const sprite of sprites) {
			seen[`${parent?.name}/${sprite.name}`] = round(sprite.getAbsolutePosition().asArray());
		}
	}
	for (const light of scene.lights) {
		const casters = light.getShadowGenerator()?.getShadowMap()?.renderList;
		// Lights that cast no shadows get no entry. The names are sorted, so the order of the
		// render list doesn't matter.
		if (casters) {
			seen[`${pathOf(light)}'s shadows`] = casters.map(pathOf).sort().join(", ");
		}
	}
	const tracks = scene.animationGroups.flatMap(({ name, targetedAnimations }) =>
		targetedAnimations.map(({ target }) => `${name} ${pathOf(target as Node)}`),
	);
	const menus = scene.layers.filter(({ isEnabled }) => isEnabled).map(({ texture }) => texture?.name);
	return { ...seen, animations: tracks.sort().join(", "), menus: menus.join(", ") };
}

async function readGame(projectFolder: string): Promise<Record<string, unknown>> {
	// The copy into a new array gives a buffer with just the bytes of the file; that of a Node
	// `Buffer` can be larger than its content.
	FileReading.read = async (url) => new Uint8Array(readFileSync(url)).buffer;
	const game = new Scene(new NullEngine());
	await loadScene(`${projectFolder}/public/scene/`, "street.korvale", game);
	FileReading.read = null;
	return describeStreet(game);
}

/** Names of the files that were changed since, but for the preview images that each save writes. */
const findChanged = async (folder: string, before: Folder) =>
	compare(before, await readFolder(folder)).filter((name) => !name.endsWith("preview.png"));

test("after an afternoon with two links to one scene, each object has what its owner gave it", async () => {
	const application = new TestApplication();
	const projectFolder = join(application.folder, "projects/street");
	const pathOf = (name: string) => join(projectFolder, name);
	await makeStreet(projectFolder);
	await application.start({ args: [pathOf("project.kvleditor")] });
	let editor = await application.editor(pathOf("project.kvleditor"), { trust: true });
	let viewport = await Viewport.of(editor);
	await editor.sees("Scene loaded and editor is ready.");
	const inspector = () => editor.page.getByTestId("inspector");
	const rowOf = (name: string) => editor.page.getByRole("treeitem", { name, exact: true });
	// The scene can't leave the page, so a handle to it is fetched first and then passed to
	// `describeStreet` there.
	const look = async () => (await viewport.editor.evaluateHandle(({ layout }) => layout.preview.scene!)).evaluate(describeStreet);
	const house = await readFolder(pathOf("assets/house.scene"));

	// Both links are dropped at the same point and then moved. Giving the first its name also
	// leaves `house.scene` free to mean the second in the next turn.
	for (const [name, x, angle] of [
		["Left", -400, 0],
		["Right", 400, 90],
	] as const) {
		await viewport.dropAssets([0, 400, 0], pathOf("assets/house.scene"));
		await rowOf("house.scene").waitFor();
		await editor.select("house.scene");
		await editor.type(inspector().getByLabel("Name"), name);
		await editor.type(inspector().getByLabel("Position x"), `${x}`);
		await editor.type(inspector().getByLabel("Rotation y"), `${angle}`);
	}
	await viewport.dropAssets([150, 50, -50], pathOf("assets/brick.material"));
	await editor.select("Flag");
	await editor.drop(rowOf("Left").getByText("Left"), "graph/node");
	await editor.click("Decal");
	await editor.drop(inspector().getByLabel("Decal material"), "assets", pathOf("assets/poster.material"));
	await editor.sees("poster");
	await editor.page.keyboard.down("Control");
	await editor.click(await viewport.toPage([-400, 50, -50]));
	await editor.page.keyboard.up("Control");
	await editor.click("Entity");
	// The door stands 120 beside the middle of its house. On the left that gives -400 + 120 =
	// -280; on the right the turn by 90 degrees makes it -120 along z, with x still 400. The flag
	// and the poster appear under `Left` alone, as they were added to that link and not to the
	// house.
	const street = {
		"Left/poster": "-400 50 -50, colour 0 0 1",
		"Left/Crow": "-400 150 0",
		"Left/Door": "-280 50 0",
		"Left/Flag": "-400 250 0",
		"Left/Lamp's shadows": "Left/Door, Left/Wall",
		"Left/Wall": "-400 50 0, colour 1 0 0",
		"Right/Crow": "400 150 0",
		"Right/Door": "400 50 -120",
		"Right/Lamp's shadows": "Right/Door, Right/Wall",
		"Right/Wall": "400 50 0, colour 1 0 0",
		Kiosk: "150 50 0, colour 1 0 0",
		Shed: "0 50 0, colour 1 0 0",
		"Sun's shadows": "Left/Door, Left/Wall, Right/Door, Right/Wall, Shed",
		animations: "Open Left/Door, Open Right/Door",
		menus: "Sign",
	};
	await expect.poll(look).toEqual(street);
	// A click on a part of a house selects its whole link, but the poster, which belongs to the
	// street, is selected by itself.
	for (const [name, point] of [
		["Right", [400, 150, 0]],
		["poster", [-400, 50, -50]],
		["Left", [-400, 150, 0]],
	] as const) {
		await editor.click(await viewport.toPage([...point]));
		await expect.poll(() => rowOf(name).getAttribute("aria-selected")).toBe("true");
	}
	await editor.screenshot("two-links");

	// One edit gives all that is of brick another colour.
	const paint = (colour: string) => {
		// Replaces only what follows `colour ` and keeps the position. The poster has another
		// material and isn't listed.
		for (const name of ["Left/Wall", "Right/Wall", "Kiosk", "Shed"] as const) {
			street[name] = street[name].replace(/(?<=colour ).*/, colour);
		}
	};
	await editor.select("Shed");
	await editor.type(inspector().getByLabel("Diffuse g"), "1");
	// The expected record still has the old colour here, which checks the undo; it is painted only
	// after the redo.
	await editor.keys("Control+Z");
	await expect.poll(look).toEqual(street);
	await editor.keys("Control+Y");
	paint("1 1 0");
	await expect.poll(look).toEqual(street);
	await editor.save();

	// While one link is away, the house's own window moves the door and gives the wall another colour.
	await editor.select("Left");
	await editor.keys("Delete");
	await rowOf("Left").waitFor({ state: "detached" });
	const browser = new AssetsBrowser(editor);
	await browser.browse("assets");
	await editor.choose(browser.cell("house.scene"), "Edit...");
	const other = new TestWindow(application, (await application.window("secondary")).page);
	await Viewport.of(other);
	for (const [name, field, value] of [
		["Door", "Position x", "220"],
		["Wall", "Diffuse b", "1"],
	] as const) {
		await other.select(name);
		await other.type(other.page.getByTestId("inspector").getByLabel(field), value);
	}
	await other.save();
	paint("1 1 1");
	// The door moves from 120 to 220 within the house: -400 + 220 = -180 on the left, and -220
	// along z on the right.
	Object.assign(street, { "Left/Door": "-180 50 0", "Right/Door": "400 50 -220" });
	await other.close();
	// The remaining link has to follow the other window first. Then the undo brings back the
	// deleted one, which must have the new door and colour as well as its own flag and poster.
	await expect.poll(async () => (await look())["Right/Door"]).toBe(street["Right/Door"]);
	await editor.keys("Control+Z");
	await expect.poll(look).toEqual(street);
	await editor.saveWithGame();
	// Reads the exported files without the editor, so it fails if something is right only in the
	// open scene.
	expect(await readGame(projectFolder)).toEqual(street);
	const saved = await readFolder(pathOf("assets"));

	editor = await editor.reopen();
	viewport = await Viewport.of(editor);
	await editor.sees("Scene loaded and editor is ready.");
	expect(await look()).toEqual(street);
	await editor.save();
	// Opening and saving without an edit must not change a file.
	expect(await findChanged(pathOf("assets"), saved)).toEqual([]);
	// Compared with the time before the first link, two mesh files of the house differ. Nothing
	// that was added to the links has got into its folder.
	expect(await findChanged(pathOf("assets/house.scene"), house)).toEqual([
		expect.stringContaining("meshes/"),
		expect.stringContaining("meshes/"),
	]);

	const toolbar = editor.page.getByTestId("preview-toolbar");
	await toolbar.getByRole("button", { name: "Play", exact: true }).click();
	await toolbar.getByRole("button", { name: "Stop", exact: true }).waitFor();
	// The scene of the game is asked for only once the cover is gone.
	await editor.page.getByTestId("play-cover").waitFor({ state: "detached" });
	const game = await viewport.editor.evaluateHandle(({ layout }) => layout.preview.play!.scene!);
	expect(await game.evaluate(describeStreet)).toEqual(street);
});
