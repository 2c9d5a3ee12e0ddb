/*
 * Drives one editor window through making, showing, saving, playing and repairing navigation
 * meshes. Results are checked in the page's lists, in the scene's overlays and pixel colours, and
 * in the files of the project folder. `beforeAll` builds the boxes of `yard`, drops some on a new
 * navigation mesh, builds and saves it, and the tests go on with that window, scene and folder.
 * Their order matters, since a test takes over the tab, open or closed, and the crate's place from
 * the one before. Much of the scene is read and changed by functions that run inside the page.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Mesh } from "korvale";
import sharp from "sharp";
import { afterEach, beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import { type Point, Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let viewport: Viewport;
let browser: AssetsBrowser;
let ids: Record<string, string>;

/**
 * In scene units, with `position` as the centre of the box. The court is 10 high at y -5, so its
 * top lies at 0, and the car, 150 high at y 75, stands on it.
 */
interface Placed {
	size: Point;
	position: Point;
	/** About the Z axis. */
	rotation?: number;
}

/** Away from all else. The car is too high to climb. */
const yard: Record<string, Placed> = {
	court: { size: [3000, 10, 3000], position: [9000, -5, 0] },
	ramp: { size: [600, 10, 300], position: [9000, 60, 1200], rotation: 0.2 },
	car: { size: [400, 150, 200], position: [8300, 75, -700] },
	crate: { size: [300, 100, 1800], position: [9000, 50, 0] },
	stage: { size: [400, 20, 400], position: [8300, 10, 700] },
};

/** As the menu adds boxes, and the user then names, sizes and places them. Answers all ids by name. */
async function build(placed: Record<string, Placed>): Promise<Record<string, string>> {
	// One box at a time: a new one is found by its provisional name, which has to be free again
	// before the next is added.
	for (const name of Object.keys(placed)) {
		await editor.click("Add", "Box Mesh");
		await editor.page.getByRole("treeitem", { name: "New Box", exact: true }).waitFor();
		await viewport.editor.evaluate(
			({ layout }, [name, { size, position, rotation = 0 }]) => {
				const mesh = layout.preview.scene!.meshes.find((mesh) => mesh.name === "New Box") as Mesh;
				mesh.name = name;
				// Counts on a new box having edges of 100, so the court's 3000 becomes a scaling
				// of 30.
				mesh.scaling.set(size[0] / 100, size[1] / 100, size[2] / 100);
				mesh.position.set(...position);
				mesh.rotation.z = rotation;
				// The names were changed behind the graph's back, so it is told to read them
				// again.
				void layout.graph.refresh();
			},
			[name, placed[name]!] as const,
		);
	}
	// Lights and transform nodes are answered too, as a test also drops "Sun". Of objects that
	// share a name, the last one's id stays.
	return viewport.editor.evaluate(({ layout: { preview } }) => {
		const { meshes, lights, transformNodes } = preview.scene!;
		return Object.fromEntries([...meshes, ...lights, ...transformNodes].map(({ name, id }) => [name, id]));
	});
}

/**
 * Leaves out lists that are in the page but hidden, such as those of a tab lying behind another.
 * Bring the tab to the front before using this.
 */
const list = (name: string) => editor.page.getByRole("listbox", { name }).filter({ visible: true });
const row = (listName: string, name: string) => list(listName).getByRole("option", { name, exact: true });
const folder = "assets/New NavMesh.navmesh";
const pathOf = (name: string) => join(editor.projectFolder, name);
const rebuild = () => editor.page.getByRole("button", { name: "Rebuild NavMesh" });
/** Its button counts meanwhile. */
async function whenBuilt() {
	// The button's name ends in a percentage during a run. A missing button also counts as
	// detached, so call this once the run has begun.
	await editor.page.getByRole("button", { name: /%$/ }).waitFor({ state: "detached", timeout: 120_000 });
	await rebuild().waitFor();
}
const choose = (menu: string, item: string) =>
	editor.click(editor.page.getByRole("toolbar", { name: "Navigation mesh" }).getByRole("menuitem", { name: menu }), item);

const saveNavMesh = () => editor.tells("NavMesh saved successfully.", () => choose("File", "Save"));

async function openFolder(name = "New NavMesh") {
	await editor.click("Assets Browser");
	await browser.cell(`${name}.navmesh`).dblclick();
	await rebuild().waitFor();
}

/** Answers the question for unsaved work, if one is expected. */
async function closeTab(answer?: "Save") {
	const tab = editor.page.locator(".flexlayout__tab_button").filter({ hasText: "NavMesh Editor" });
	await editor.click(tab.getByTitle("Close"));
	// Without an answer this also checks that nothing was unsaved: a question would keep the tab
	// open, and the poll below would fail.
	if (answer) {
		await editor.page.getByRole("alertdialog").getByRole("button", { name: answer, exact: true }).click();
	}
	await expect.poll(() => tab.count()).toBe(0);
}

/** What the navigation mesh shows over the scene. */
const overlays = () =>
	viewport.editor.evaluate(({ layout }) =>
		layout.preview
			.scene!.meshes.filter(({ name }) => /^(navmesh|obstacleClone)$/.test(name))
			.map((mesh) => `${mesh.name} ${mesh.getTotalVertices()}`),
	);

/** Where games find the crate. */
const readStoredPosition = () =>
	editor.readJson<{ obstacleMeshes: { position?: Point }[] }>(`${folder}/config.json`).obstacleMeshes[0]!.position?.map(Math.round);

async function lookFrom(position: Point, target: Point) {
	await viewport.editor.evaluate(
		({ layout: { preview } }, [position, target]) => {
			// The farthest look comes from about 18,800 units away, and what lies beyond `maxZ`
			// isn't drawn.
			preview.camera!.maxZ = 50_000;
			preview.camera!.position.set(...position);
			// Cloning the position gives a vector of the right class without an import inside the
			// page, and leaves the camera where it was just put.
			preview.camera!.setTarget(preview.camera!.position.clone().set(...target));
		},
		[position, target] as const,
	);
	await viewport.drawn(2);
}

beforeAll(async () => {
	editor = await openFixture("every-kind", { trust: true });
	viewport = await Viewport.of(editor);
	browser = new AssetsBrowser(editor);
	await editor.sees("Scene loaded and editor is ready.");
	ids = await build(yard);
	await browser.browse("assets");
	await browser.choose("Add", "Navmesh");
	await openFolder();
	// The unknown id and the second car are dropped on purpose. Three rows have to come of these
	// five ids.
	await editor.drop(list("Static meshes"), "graph/node", ids["court"]!, ids["ramp"]!, "no such node", ids["car"]!, ids["car"]!);
	await editor.drop(list("Obstacle meshes"), "graph/node", ids["crate"]!);
	// Far below the car's height of 150, so its roof can't be reached from the ground.
	await editor.type("Walkable Climb", "20");
	await rebuild().click();
	await whenBuilt();
	// The tests compare with what is saved here, and the first one closes the tab without
	// expecting a question.
	await saveNavMesh();
}, 120_000);

afterEach(async ({ task }) => {
	// The screenshot is taken before the next test changes the shared window.
	if (task.result?.state === "fail") {
		await editor.screenshot(task.name);
	}
});

/**
 * Compares the channels with one another, so a tint counts on light and dark ground alike. (200,
 * 120, 190) passes with differences of 80 and 70, while a grey has none.
 */
const isMagenta = ([red, green, blue]: Point) => red - green > 25 && blue - green > 25;
const isGreen = ([red, green, blue]: Point) => green - red > 40 && green - blue > 40;

test("a saved navigation mesh is shown again without a rebuild, and is no part of the scene", async () => {
	// Court, ramp and car.
	expect(editor.readJson<{ staticMeshes: unknown[] }>(`${folder}/config.json`).staticMeshes).toHaveLength(3);
	expect(existsSync(pathOf(`${folder}/tilecache.bin`))).toBe(true);
	// Names with vertex counts, so the comparison after reopening also notices a mesh of another
	// shape.
	const shown = await overlays();
	await closeTab();
	expect(await overlays()).toEqual([]);
	await openFolder();
	await expect.poll(overlays).toEqual(shown);

	// An obstacle goes with its mesh.
	const readPosition = () => viewport.editor.evaluate(({ layout }) => layout.preview.scene!.getMeshByName("obstacleClone")!.position.x);
	await editor.select("crate");
	await editor.click("Inspector");
	await editor.type("Position x", "9200");
	await expect.poll(readPosition).toBe(9200);
	// Its tab lies behind the inspector now, and is saved all the same.
	await editor.save();
	// Read from the file, where the obstacle's position is kept in the configuration and rounded
	// here against small errors of calculation.
	expect(readStoredPosition()).toEqual([9200, 50, 0]);
	// With the focus still in the field, the undo could be taken for one of its text.
	await editor.page.getByLabel("Position x").blur();
	await editor.keys("Control+z");
	await expect.poll(readPosition).toBe(9000);
	// The rows below are looked up among visible lists, so the tab has to be in front.
	await editor.click("NavMesh Editor");
	// Rows of the lists go with their meshes, and come back with them.
	await editor.select("ramp");
	await editor.keys("Delete");
	await expect.poll(() => row("Static meshes", "ramp").count()).toBe(0);
	await editor.keys("Control+z");
	await row("Static meshes", "ramp").waitFor();

	const rows = editor.page.getByTestId("graph").getByRole("treeitem");
	// The overlays are meshes of the scene, yet the graph must not list them.
	expect(await rows.filter({ hasText: /navmesh|obstacleClone/ }).count()).toBe(0);
	await lookFrom([9000, 4500, -200], [9000, 0, 0]);
	// Frames come some time after a change.
	const look = async () => [
		isMagenta(await viewport.color([9900, 0, -300])),
		isMagenta(await viewport.color([9000, 66, 1200])),
		isMagenta(await viewport.color([8300, 150, -700])),
		isGreen(await viewport.color([9000, 100, 0])),
	];
	// In order: open ground, the ramp, the car's roof and the top of the crate. The ramp is looked
	// at on its surface: its centre is at 60, and half its thickness, tilted, adds about 5. The
	// car is in the list but must show no magenta, and the obstacle shows green.
	await expect.poll(look).toEqual([true, true, false, true]);
	await editor.screenshot("navigation");

	// The ground's doesn't shine through what is low.
	await lookFrom([8300, 500, -500], [8300, 0, 700]);
	// The stage is in neither list, so the court's navigation mesh runs on beneath it at height 0.
	// Its top at 20 must hide that, while the ground at z 400, in front of its edge at 500, stays
	// magenta.
	const lookLow = async () => [isMagenta(await viewport.color([8300, 20, 700])), isMagenta(await viewport.color([8300, 0, 400]))];
	await expect.poll(lookLow).toEqual([false, true]);
	await editor.screenshot("navigation-low");
	await lookFrom([9000, 4500, -200], [9000, 0, 0]);

	// A click goes through it.
	await editor.click(await viewport.toPage([9900, 0, -300]));
	await editor.page.getByTestId("graph").getByRole("treeitem", { name: "court", selected: true }).waitFor();
	await editor.save();
	const files = readdirSync(pathOf("assets/main.scene"), { recursive: true, encoding: "utf8" });
	const texts = files.filter((name) => name.endsWith(".json")).map((name) => readFileSync(pathOf(`assets/main.scene/${name}`), "utf8"));
	// Finding the crate in one file shows that the search works. Without it, the empty result for
	// the overlays would prove little.
	expect(texts.filter((text) => text.includes('"crate"'))).toHaveLength(1);
	expect(texts.filter((text) => /navmesh-debug|obstacleClone/.test(text))).toEqual([]);
	await expect.poll(() => existsSync(pathOf("assets/main.scene/preview.png"))).toBe(true);
	const image = await sharp(pathOf("assets/main.scene/preview.png")).removeAlpha().raw().toBuffer();
	// With alpha removed a pixel takes three bytes, so pixel 2 is made of bytes 6 to 8.
	const pixels = Array.from({ length: image.length / 3 }, (_, index) => [...image.subarray(index * 3, index * 3 + 3)] as Point);
	// The scene's preview image must not show the overlays, though they were on screen during the
	// save.
	expect(pixels.filter((pixel) => isMagenta(pixel) || isGreen(pixel))).toHaveLength(0);

	await lookFrom([9000, 17_000, -8000], [9000, 0, 0]);
	const lookFar = async () => {
		const colors = [];
		// The points are at x 7800, 8400, 9600 and 10200. At z -1200 they lie on bare court, clear
		// of the crate, which ends at -900, and of the car, which ends at -800.
		for (const x of [-1200, -600, 600, 1200]) {
			colors.push(isMagenta(await viewport.color([9000 + x, 0, -1200])));
		}
		return colors;
	};
	await expect.poll(lookFar).toEqual([true, true, true, true]);
	await editor.screenshot("navigation-far");
});

test("what becomes of an obstacle while the tab is closed is unsaved when it opens", async () => {
	// Sets the position directly in the scene, with no inspector and no undo step of the editor's
	// own.
	const move = (x: number) =>
		viewport.editor.evaluate(({ layout }, x) => {
			layout.preview.scene!.getMeshByName("crate")!.position.x = x;
		}, x);
	await closeTab();
	await editor.select("crate");
	await editor.keys("Delete");
	await openFolder();
	// The answer is required here: the question has to appear although nothing was touched in the
	// tab, because opening it found the crate gone.
	await closeTab("Save");
	// The entry of the obstacle stays in the file, without a position.
	expect(readStoredPosition()).toBeUndefined();

	await editor.select("court");
	// Brings the crate back at x 9000, while the file holds no position for it.
	await editor.keys("Control+z");
	// Both rounds differ from what is stored: first nothing against 9300, then 9300 against 9000.
	// The last one also puts the crate back where the script test needs it.
	for (const x of [9300, 9000]) {
		await move(x);
		await openFolder();
		await closeTab("Save");
		expect(readStoredPosition()).toEqual([x, 50, 0]);
	}
	await openFolder();
	// No answer this time. The crate is where the file says, so opening alone must not count as a
	// change.
	await closeTab();
	// The next test begins by closing this tab.
	await openFolder();
});

test("the lists take what is dropped, and are searched, selected and emptied", async () => {
	await closeTab();
	await browser.choose("Add", "Navmesh");
	await openFolder("New NavMesh 1");
	const names = () => list("Static meshes").getByRole("option").allTextContents();
	const chosen = () => list("Static meshes").getByRole("option", { selected: true }).allTextContents();
	const drop = (...dropped: string[]) => editor.drop(list("Static meshes"), "graph/node", ...dropped.map((name) => ids[name]!));
	// There is nothing to build from until a static mesh is listed.
	expect(await rebuild().isEnabled()).toBe(false);
	await drop("Sun", "crate", "court");
	expect(await rebuild().isEnabled()).toBe(true);
	await drop("car", "crate", "ramp");
	// The rows follow the order in which the boxes were built, not that of the drops. "Sun" is no
	// mesh and gets no row, and the crate dropped twice gets one.
	expect(await names()).toEqual(["court", "ramp", "car", "crate"]);

	mkdirSync(pathOf("assets/house.scene"));
	// The copied configuration alone is enough for a scene that can be linked.
	cpSync(pathOf("assets/main.scene/config.json"), pathOf("assets/house.scene/config.json"));
	await viewport.dropAssets([0, 0, 0], pathOf("assets/house.scene"));
	const link = editor.page.getByTestId("graph").getByRole("treeitem", { name: "house.scene", exact: true });
	await link.waitFor();
	// The link was added after `ids` was collected, so its id is asked for here.
	const linkId = await viewport.editor.evaluate(({ layout }) => layout.preview.scene!.getTransformNodeByName("house.scene")!.id);
	await editor.tells("Only the scene's own meshes can be added, none of linked scenes.", () =>
		editor.drop(list("Static meshes"), "graph/node", linkId),
	);
	expect(await names()).toHaveLength(4);
	// The linked scene is taken out again so that the later tests don't find it.
	await link.click();
	await editor.keys("Delete");
	await editor.click("NavMesh Editor");

	await row("Static meshes", "ramp").click();
	// Shift takes the whole range from ramp to crate, with the car between them. Control then
	// takes the car out again.
	await row("Static meshes", "crate").click({ modifiers: ["Shift"] });
	expect(await chosen()).toEqual(["ramp", "car", "crate"]);
	await row("Static meshes", "car").click({ modifiers: ["Control"] });
	expect(await chosen()).toEqual(["ramp", "crate"]);
	// Capitals make no difference to the search.
	await editor.page.getByLabel("Search static meshes").fill("CR");
	expect(await names()).toEqual(["crate"]);
	// The ramp is still selected though the search hides it, so removing takes both and leaves
	// court and car.
	await row("Static meshes", "crate").click({ button: "right" });
	await editor.click("Remove");
	await editor.page.getByLabel("Search static meshes").fill("");
	expect(await names()).toEqual(["court", "car"]);

	await editor.click("Use car");
	const readParameters = () => editor.readJson<{ navMeshParameters: object }>("assets/New NavMesh 1.navmesh/config.json").navMeshParameters;
	await editor.type("Cell Size", "25");
	// Out of range, and expected not to reach the file.
	await editor.type("Walkable Slope Angle", "95");
	await saveNavMesh();
	await expect.poll(readParameters).toMatchObject({ cs: 25 });
	expect(readParameters()).not.toHaveProperty("walkableSlopeAngle");
	await editor.page.getByLabel("Cell Size").blur();
	// A single undo has to reach the cell size. The refused angle was typed later but left no step
	// of its own.
	await editor.keys("Control+z");
	await expect.poll(() => editor.page.getByLabel("Cell Size").inputValue()).toBe("10");
	await saveNavMesh();
	await expect.poll(readParameters).toMatchObject({ cs: 10 });
	// Arrays have to match in length here, so this also shows that ramp and crate are gone from
	// the file. "Use car" switched the car off without removing its entry.
	expect(editor.readJson("assets/New NavMesh 1.navmesh/config.json")).toMatchObject({
		staticMeshes: [
			{ id: ids["court"], enabled: true },
			{ id: ids["car"], enabled: false },
		],
	});

	// Neither Delete nor an undo means the scene.
	await editor.select("car");
	// The car is now selected both in the scene and in the list, so a Delete that went to the
	// wrong place would take the mesh itself.
	await row("Static meshes", "car").click();
	await editor.keys("Delete", "Delete", "Control+z", "Control+z");
	// The undos don't bring the row back either. The graph is counted below and still holds both
	// car and crate.
	await expect.poll(names).toEqual(["court"]);
	await saveNavMesh();
	expect(
		await editor.page
			.getByTestId("graph")
			.getByRole("treeitem", { name: /^(car|crate)$/ })
			.count(),
	).toBe(2);
	await closeTab();
});

test("a script finds its way round the crate, and straight on once that is gone", async () => {
	mkdirSync(pathOf("src"), { recursive: true });
	// The script asks for a way from x 8400 to 9600 at z 0, right through the crate, and answers
	// how far it strays sideways. It asks once with the obstacle and once after removing it.
	writeFileSync(
		pathOf("src/guard.ts"),
		`import { visibleAsAsset, type GameNavigation } from "korvale-editor-tools";
		export default class Guard {
			@visibleAsAsset("navmesh", "Walk") walk: GameNavigation = null!;
			constructor(private readonly crate: { id: string }) {}
			findWay() {
				const { path } = this.walk.navMeshQuery!.computePath({ x: 8400, y: 0, z: 0 }, { x: 9600, y: 0, z: 0 });
				return Math.round(Math.max(...path.map(({ z }) => Math.abs(z))));
			}
			onStart() {
				console.log("round by", this.findWay());
				this.walk.removeObstacle(this.walk.getObstacle(this.crate)!);
				console.log("straight by", this.findWay());
			}
		}`,
	);
	// Writes the script into the crate's metadata as an attached one. The script gets its
	// navigation mesh by the folder's path, and looks up the obstacle by the object handed to its
	// constructor, the crate.
	await viewport.editor.evaluate(({ layout }, value) => {
		const crate = layout.preview.scene!.getMeshByName("crate")!;
		crate.metadata!.scripts = [
			{ _id: "guard", key: "guard.ts", enabled: true, debugOnly: false, values: { walk: { type: "asset", value } } },
		];
	}, folder);
	await editor.save();
	const play = editor.page.getByRole("button", { name: "Play", exact: true }).filter({ hasText: "Play" });
	// The button can stay disabled for a while after saving, hence the longer limit.
	await expect.poll(() => play.isEnabled(), { timeout: 60_000 }).toBe(true);
	await play.click();
	// The crate is 1800 long around z 0, so its ends are at 900 either way, and a way round it
	// passes a little beyond. Straight on means no deviation at all.
	await editor.sees(/round by 9\d\d/);
	await editor.sees("straight by 0");
	// Games load from the public folder, so the saved data has to arrive there with its contents.
	expect(readFileSync(pathOf(`public/scene/${folder}/tilecache.bin`)).length).toBeGreaterThan(1000);
	await editor.click("Stop");
	await play.waitFor();
});

/** Opens another scene of the project in place of the open one. */
async function openScene(name: string) {
	// The assets browser has to be in front and show the folder of the scenes.
	await browser.cell(name).dblclick();
	// Unsaved changes of the open scene are dropped. Callers rely on that to get rid of what they
	// did to it.
	await editor.click("Continue", "Don't Save");
	// The path can be unset, and `toContain` needs a string to look in.
	await expect
		.poll(() => viewport.editor.evaluate(({ layout }) => layout.preview.loadedScenePath ?? ""), { timeout: 60_000 })
		.toContain(name);
}

test("while a large level is built the user goes on working, closes the tab, or opens another scene", async () => {
	await openFolder();
	// Kept to compare sizes near the end of the test.
	const navMesh = readFileSync(pathOf(`${folder}/navmesh.bin`));
	// Two million triangles in place of one box.
	await viewport.editor.evaluate(({ layout }) => {
		const court = layout.preview.scene!.getMeshByName("court") as Mesh;
		const count = 1000;
		// 1001 by 1001 vertices with three numbers apiece. The remainder of `at` picks the axis: 0
		// is x from the column, 2 is z from the row, and 1 is a fixed height of 50. That is the
		// top of the box, which the court's scaling of 0.1 and its position of -5 put at height 0
		// again.
		const positions = Float32Array.from({ length: 3 * (count + 1) ** 2 }, (_, at) => {
			const vertex = Math.floor(at / 3);
			const column = at % 3 === 0 ? vertex % (count + 1) : Math.floor(vertex / (count + 1));
			return at % 3 === 1 ? 50 : (column / count - 0.5) * 100;
		});
		// Two triangles for a cell, from the corner `first`. A row has 1001 vertices for 1000
		// cells, so cell 1000, the first of the second row, starts at vertex 1001.
		const indices = Uint32Array.from({ length: 6 * count ** 2 }, (_, at) => {
			const cell = Math.floor(at / 6);
			const first = Math.floor(cell / count) * (count + 1) + (cell % count);
			return first + [0, 1, count + 1, 1, count + 2, count + 1][at % 6]!;
		});
		court.setVerticesData("position", positions);
		court.setIndices(indices);
	});
	await editor.page.evaluate(() => {
		// Kept on `window`, because a later call into the page reads it. An observer also notes
		// texts that come and go between two polls of the test.
		const seen: string[] = [];
		Object.assign(window, { seenTexts: seen });
		new MutationObserver(() => {
			const text = [...document.querySelectorAll("button")].map((button) => button.textContent).find((text) => /%$/.test(text));
			// Other changes of the page trigger the observer too, so a text is noted once until it
			// changes.
			if (text && text !== seen.at(-1)) {
				seen.push(text);
			}
		}).observe(document.body, { childList: true, characterData: true, subtree: true });
	});
	await rebuild().evaluate((button) => {
		(button as HTMLElement).click();
		// Two more at once, which takes a quicker hand than a test has.
		type Fiber = { stateNode?: { updateNavMesh?(): Promise<void> } | null; return: Fiber } | null;
		// React keeps its fiber on the element under a key with a changing ending. From there the
		// loop climbs to the nearest component that has `updateNavMesh`.
		const key = Object.keys(button).find((name) => name.startsWith("__reactFiber"))!;
		let fiber = (button as unknown as Record<string, Fiber>)[key] ?? null;
		while (fiber && !fiber.stateNode?.updateNavMesh) {
			fiber = fiber.return;
		}
		// Called in the same turn as the click, before the page can handle anything else, so both
		// requests meet a run that has just been asked for.
		void fiber!.stateNode!.updateNavMesh!();
		void fiber!.stateNode!.updateNavMesh!();
	});
	await editor.select("ramp");
	await editor.click("Inspector");
	// The rename has to get through while the build is going on.
	await editor.type(editor.page.getByTestId("inspector").getByLabel("Name", { exact: true }).first(), "slope");
	await editor.page.getByTestId("graph").getByRole("treeitem", { name: "slope", exact: true }).waitFor();
	await editor.click("NavMesh Editor");
	await whenBuilt();
	await expect.poll(overlays).toHaveLength(2);
	const seenTexts = await editor.page.evaluate(() => (window as never as { seenTexts: string[] }).seenTexts);
	const progress = seenTexts.map((text) => Number(/(\d+)%/.exec(text)![1]));
	expect(progress).toContain(100);
	// A beginning is a "Generating" text whose number isn't at least the one before. For 0, 40,
	// 100, 0, 100 that gives the first and the fourth, as the first compares with undefined. Three
	// requests must make two runs: the later two share one.
	const beginnings = seenTexts.filter((text, index) => text.startsWith("Generating") && !(progress[index]! >= progress[index - 1]!));
	expect(beginnings).toHaveLength(2);

	// Closed in the middle of a run. The next one ends later.
	await saveNavMesh();
	await rebuild().click();
	await closeTab();
	await openFolder();
	await choose("Edit", "Update NavMesh");
	await whenBuilt();
	await expect.poll(overlays).toHaveLength(2);

	mkdirSync(pathOf("assets/other.scene"));
	cpSync(pathOf("assets/main.scene/config.json"), pathOf("assets/other.scene/config.json"));
	await editor.click("Assets Browser");
	await browser.cell("other.scene").waitFor();
	// Still running when the scene is replaced. Its result must not show up in the other scene.
	await rebuild().click();
	await openScene("other.scene");
	await whenBuilt();
	expect(await overlays()).toEqual([]);
	// None of the listed meshes exists in this scene, so the lists show no rows, though the
	// entries themselves are kept.
	expect(await list("Static meshes").getByRole("option").count()).toBe(0);
	await rebuild().click();
	await editor.sees("Failed to create NavMesh: none of the static meshes is in this scene and switched on");
	await saveNavMesh();
	const saved = editor.readJson<Record<string, unknown[]>>(`${folder}/config.json`);
	// Saving from the wrong scene must not cost the file its entries, nor the folder its built
	// mesh.
	expect([saved["staticMeshes"]!.length, saved["obstacleMeshes"]!.length]).toEqual([3, 1]);
	expect(readFileSync(pathOf(`${folder}/navmesh.bin`)).length).toBeGreaterThan(navMesh.length / 2);
	await openScene("main.scene");
	await expect.poll(overlays).toHaveLength(2);
	// The scene was left without saving, so the ramp has its old name again.
	expect((await list("Static meshes").getByRole("option").allTextContents()).sort()).toEqual(["car", "court", "ramp"]);
	await closeTab();
	expect(editor.application.output).not.toMatch(/Page error/);
});

test("of a damaged folder the sound part is shown, and the rest is named", async () => {
	// The name of the copy, what is done to its files, and the message that has to appear.
	const damaged: [name: string, damage: (path: string) => void, told: RegExp][] = [
		["empty", (path) => writeFileSync(`${path}/navmesh.bin`, ""), /navmesh\.bin of "empty\.navmesh" is damaged/],
		[
			"half",
			(path) => writeFileSync(`${path}/tilecache.bin`, readFileSync(`${path}/tilecache.bin`).subarray(0, 5000)),
			/tilecache\.bin of "half/,
		],
		["foreign", (path) => cpSync(pathOf("assets/wood.png"), `${path}/navmesh.bin`), /navmesh\.bin of "foreign/],
		[
			"texts",
			(path) => writeFileSync(`${path}/config.json`, '{ "navMeshParameters": { "cs": "big" } }'),
			/can't be used: cs, staticMeshes, obstacleMeshes/,
		],
	];
	for (const [name, damage, told] of damaged) {
		// A copy for each case, so the damage doesn't reach the folder the others start from.
		cpSync(pathOf(folder), pathOf(`assets/${name}.navmesh`), { recursive: true });
		damage(pathOf(`assets/${name}.navmesh`));
		// This waits for the rebuild button, so the tab has to open in spite of the damage.
		await openFolder(name);
		await editor.sees(told);
		// Shows that a rebuild and a save repair a folder. The part after the loop needs this one
		// whole.
		if (name === "half") {
			expect(await overlays()).toEqual([]);
			await rebuild().click();
			await expect.poll(overlays).toHaveLength(2);
			await saveNavMesh();
		}
		// Damage found on opening is no unsaved work, so no question is expected.
		await closeTab();
	}
	await openFolder("half");
	await expect.poll(overlays).toHaveLength(2);
	// As an interrupted copy leaves it.
	const configuration = readFileSync(pathOf("assets/half.navmesh/config.json"), "utf8");
	// Without its last 20 characters the text is no longer complete JSON.
	const tear = () => writeFileSync(pathOf("assets/half.navmesh/config.json"), configuration.slice(0, -20));
	// Torn while the tab is open: the tab reports it but keeps what it had, and so saving restores
	// the file to the letter.
	await editor.tells(/"half\.navmesh", and it can't be shown/, async () => tear());
	await saveNavMesh();
	expect(readFileSync(pathOf("assets/half.navmesh/config.json"), "utf8")).toBe(configuration);
	await closeTab();
	// Torn while the tab is closed, there is nothing to fall back on, and an alert takes the place
	// of the editor.
	tear();
	await browser.cell("half.navmesh").dblclick();
	await editor.page
		.getByRole("alert")
		.filter({ hasText: /can't be edited.*config\.json/ })
		.waitFor();
	// The open tab has to notice the mended file by itself, without being opened again.
	writeFileSync(pathOf("assets/half.navmesh/config.json"), configuration);
	await expect.poll(overlays).toHaveLength(2);
	// Without static meshes there is nothing to walk on, in games either.
	await row("Static meshes", "court").click();
	await row("Static meshes", "car").click({ modifiers: ["Control"] });
	// Control adds to the selection, so one Remove takes the three static meshes together.
	await row("Static meshes", "ramp").click({ modifiers: ["Control"] });
	await row("Static meshes", "ramp").click({ button: "right" });
	await editor.click("Remove");
	await expect.poll(overlays).toEqual([]);
	await saveNavMesh();
	// Saving also deletes the built files, so that no old mesh is left for a game to load.
	expect(readdirSync(pathOf("assets/half.navmesh"))).toEqual(["config.json"]);
	await closeTab();
	expect(editor.application.output).not.toMatch(/Page error/);
});
