/*
 * Works through the cinematic tab of a running editor: tracks, keys, curves, playback with sound,
 * and files. One editor is opened beforehand and its parts are kept in module variables, so the
 * tests run in order on one project and one scene, each with cinematics of its own. They act
 * through the page and compare three things: labels and places on the page, objects in the
 * preview's scene, and the JSON that a save writes. Several tests count undo steps or put the
 * scene back, as later ones use the same objects.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { FreeCamera, PlainRecord } from "korvale";
import type { CinematicTrack } from "korvale-editor-tools";
import type { Locator } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import type { CinematicSession } from "../src/editor/layout/cinematic/session.ts";
import type { SoundNode } from "../src/kinds/sound/sound-node.ts";
import type { AssetsBrowser } from "./support/assets-browser.ts";
import { CinematicEditor } from "./support/cinematic-editor.ts";
import { type Listening, listen, makeTone } from "./support/ears.ts";
import type { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let cinematic: CinematicEditor;
let editor: TestWindow;
let browser: AssetsBrowser;
let viewport: Viewport;
let tab: Locator;
/**
 * Called from the tests, while code that runs inside the page uses the function of the same name
 * on its window.
 */
let hear: Awaited<ReturnType<typeof listen>>;

beforeAll(async () => {
	cinematic = await CinematicEditor.open();
	// The parentheses make this an assignment to the variables above; a line that begins with a
	// brace would be read as a block.
	({ editor, browser, viewport, tab } = cinematic);
	hear = await listen(editor.page);
}, 120_000);

/**
 * Finds the mark of a position key by its label. The match is exact, as "frame 6" would otherwise
 * also find "frame 60". Some tests have a local function of this name that builds a key instead.
 */
const key = (frame: number) => tab.getByRole("grid").getByRole("button", { name: `position, frame ${frame}`, exact: true });

test("a cinematic moves a mesh, and leaves the scene as the user has made it", async () => {
	await browser.browse("assets");
	await browser.choose("Add", "Cinematic");
	await browser.cell("New Cinematic.cinematic").dblclick();
	await tab.getByTitle("Add Track").click();
	await editor.page.getByRole("menuitem", { name: "Property Track" }).click();
	const row = tab.getByRole("row").first();
	await editor.drop(row.getByRole("img"), "graph/node", await cinematic.idOf("Sphere"));
	await row.getByRole("button", { name: "No property" }).click({ force: true });
	await row.getByRole("button", { name: "No property" }).click();
	await editor.page.getByRole("option", { name: "position", exact: true }).click();
	await key(60).waitFor();
	// Read before the cinematic is scrubbed, so this is the scene's own value. The new track has
	// keys on frames 0 and 60, and the first of them keeps this value.
	const rest = await cinematic.positionOf("Sphere");

	// What is set by hand while a frame of the cinematic shows belongs to the scene, and the key takes it.
	await cinematic.scrubTo(60);
	await viewport.editor.evaluate(({ layout: { preview } }) => {
		(preview.scene!.getMeshByName("Sphere") as unknown as { position: { x: number } }).position.x += 100;
	});
	await key(60).click();
	await tab.getByRole("button", { name: "Set current value" }).click();
	// Undo and redo cancel out, so the checks below hold only if the redo brings the value of the
	// key back.
	await editor.keys("Control+z", "Control+y");
	await cinematic.scrubTo(30);
	// Frame 30 is halfway between the key at rest and the one at rest + 100, hence rest + 50.
	await expect.poll(() => cinematic.positionOf("Sphere")).toBeCloseTo(rest + 50, 3);
	await editor.screenshot("cinematic-keys");

	// The pointer has to be over the tab for Space to play the cinematic.
	await tab.hover();
	await editor.keys("Space");
	// Above rest + 95 means past frame 57 of 60, so the playback has really run on from frame 30.
	// The second Space stops it, and the picture of frame 30 has to come back.
	await expect.poll(() => cinematic.positionOf("Sphere")).toBeGreaterThan(rest + 95);
	await editor.keys("Space");
	await expect.poll(() => cinematic.positionOf("Sphere")).toBeCloseTo(rest + 50, 3);

	await tab.getByRole("button", { name: "Curves" }).click();
	await tab.getByTestId("curves").getByRole("button", { name: "x, frame 60" }).waitFor();
	await editor.screenshot("cinematic-curves");
	await tab.getByRole("button", { name: "Keys" }).click();

	await cinematic.save();
	const file = join(editor.projectFolder, "assets/New Cinematic.cinematic");
	const saved = readFileSync(file, "utf8");
	expect(JSON.parse(saved).tracks).toMatchObject([
		{ node: await cinematic.idOf("Sphere"), propertyPath: "position", keyFrameAnimations: [{ frame: 0 }, { frame: 60 }] },
	]);
	// A second save without a change in between has to write the same bytes, so that saving alone
	// doesn't alter a project.
	await cinematic.save();
	expect(readFileSync(file, "utf8")).toBe(saved);

	await editor.select("Sphere");
	await editor.keys("Delete");
	// The track outlives its object and still knows the name. The undo restores the mesh, and the
	// track has to find it again without being touched.
	await row.getByTitle('"Sphere" is no longer in the scene').waitFor();
	await editor.keys("Control+z");
	await row.getByTitle("Sphere", { exact: true }).waitFor();
});

const isEnabled = (name: string) =>
	viewport.editor.evaluate(({ layout: { preview } }, name) => preview.scene!.getNodeByName(name)!.isEnabled(false), name);
const rotationOf = async (name: string) => (await viewport.read(name, "rotation"))[1];
/**
 * The raw text of two mesh files. Comparing text instead of parsed values also notices a changed
 * order or format.
 */
const readScene = () =>
	["box", "sphere"].map((name) => readFileSync(join(editor.projectFolder, `assets/main.scene/meshes/${name}.json`), "utf8"));

test("keys of all kinds are added, dragged and edited, and the scene stays the user's", async () => {
	await cinematic.closeCinematic();
	// The user goes on where they have opened it.
	await editor.page.getByTestId("assets-browser").waitFor();
	// Writes the scene before its files are read, so that a later difference can only stem from
	// what the test does in between.
	await editor.save();
	const [before, rest] = [readScene(), await cinematic.positionOf("Sphere")];
	// Builds a key without tangents, and hides the outer function of the same name within this
	// test.
	const key = (frame: number, x: number) => ({ type: "key", frame, value: [x, 0, 0] });
	await cinematic.openCinematic("Harbour", [
		{ node: await cinematic.idOf("Sphere"), propertyPath: "position", keyFrameAnimations: [key(0, 0), key(60, 60), key(120, 60)] },
		{ animationGroup: "Walk/run", animationGroups: [] },
		{ keyFrameEvents: [{ type: "event", frame: 30 }] },
	]);
	const rows = tab.getByRole("row");
	// Labels of the marks in a row, in the order of the page. Each holds the frame, so one
	// comparison covers both number and places of the keys.
	const names = (row: number) =>
		rows
			.nth(row)
			.locator("[data-key]")
			.evaluateAll((keys) => keys.map((key) => key.ariaLabel));
	// The point on the page for a frame of a row. Frame 0 is at the ruler's left edge and a frame
	// is one pixel wide, so this holds at zoom 1 only. The boxes are read anew each time, as the
	// layout may have moved.
	const at = async (row: number, frame: number) => {
		const [{ x }, { y, height }] = [(await tab.getByTestId("ruler").boundingBox())!, (await rows.nth(row).boundingBox())!];
		return { x: x + frame, y: y + height / 2 };
	};

	await editor.press(await at(1, 40), { button: "right" });
	await editor.click("Add Group Here");
	await expect.poll(() => names(1)).toEqual(["Walk/run, frame 40"]);

	// With Shift all later keys of all tracks go along. The first of ten steps is where the drag begins.
	await editor.page.keyboard.down("Shift");
	await editor.drag(await at(1, 42), await at(1, 62));
	await editor.page.keyboard.up("Shift");
	// The drag covers 20 pixels in ten steps, of which nine count, so keys move by 18: 40 to 58,
	// 60 to 78 and 120 to 138. The key on frame 0 and the event on frame 30 lie before the dragged
	// one and stay.
	await expect.poll(() => names(0)).toEqual(["position, frame 0", "position, frame 78", "position, frame 138"]);
	expect([await names(1), await names(2)]).toEqual([["Walk/run, frame 58"], ["Key, frame 30"]]);
	// A single undo has to take back the keys of all the tracks that moved together.
	await editor.keys("Control+z");
	await expect.poll(() => names(0)).toEqual(["position, frame 0", "position, frame 60", "position, frame 120"]);

	// A track says what its group is called by now.
	await editor.select("Scene");
	const groups = editor.page.getByRole("listbox", { name: "Animation Groups" });
	// A double click on the name starts the renaming. It is undone further down, because the saved
	// file is later expected to say "Walk/run".
	await groups.getByRole("option", { name: "Walk/run" }).first().dblclick();
	await editor.page.keyboard.type("Stroll");
	await editor.keys("Enter");
	await rows.nth(1).getByText("Stroll").waitFor();
	await editor.keys("Control+z");
	await rows.nth(1).getByText("Walk/run").waitFor();

	const fields = tab.getByRole("complementary", { name: "Key" });
	// The group's bar starts on frame 40, so a press at 45 still hits it. Repeating once means
	// that its 60 frames are played twice.
	await editor.press(await at(1, 45));
	await editor.type(fields.getByLabel("Repeat Count"), "1");
	await editor.screenshot("cinematic-group-key");
	await editor.press(await at(2, 30));
	await fields.getByLabel("Event Type").click();
	await editor.page.getByRole("option", { name: "Set Enabled" }).click();
	await fields.getByRole("switch", { name: "Enabled" }).click();
	await editor.drop(fields.getByLabel("Node"), "graph/node", await cinematic.idOf("Box"));
	// Read before the scrub, while the box still stands as the scene has it. It is compared again
	// once the tab is closed.
	const rotation = await rotationOf("Box");
	await cinematic.scrubTo(70);
	// Between the keys on 60 and 120, which both have x 60, the sphere rests.
	await expect.poll(() => cinematic.positionOf("Sphere")).toBeCloseTo(60, 3);
	// The group turns the box by 3 in 60 frames. It starts on frame 40, so frame 70 is 30 frames
	// in, at 1.5.
	expect(await rotationOf("Box")).toBeCloseTo(1.5, 3);
	// The event on frame 30 is already past at 70, so scrubbing over it has to apply it as playing
	// would.
	expect(await isEnabled("Box")).toBe(false);
	await editor.screenshot("cinematic-event-key");

	// Neither a save of the project nor the end of the tab makes the cinematic's preview part of the scene.
	await editor.save();
	// The preview shows a moved sphere and a box that is turned and disabled, yet the files must
	// hold the values from before.
	expect(readScene()).toEqual(before);
	// The cinematic in front is saved with it.
	const readGroups = () => editor.readJson<{ tracks: CinematicTrack[] }>("assets/Harbour.cinematic").tracks[1]!.animationGroups;
	await expect.poll(readGroups).toMatchObject([{ frame: 40, repeatCount: 1 }]);
	await expect.poll(() => cinematic.positionOf("Sphere")).toBeCloseTo(60, 3);
	await editor.press(await at(0, 60));
	await editor.type(fields.getByLabel("x").first(), "90");
	// With x now 90 on frame 60 and still 60 on frame 120, an even way gives 85 at frame 70.
	// Anything above 61 shows that the edit has reached the preview.
	await expect.poll(() => cinematic.positionOf("Sphere")).toBeGreaterThan(61);
	// Delete must not remove the key being edited: the file read below still has frame 60, with x
	// 90.
	await editor.keys("Delete");
	await cinematic.save();
	await cinematic.closeCinematic();
	// With the tab closed, this undo must leave both the values read from the scene and the saved
	// tracks alone.
	await editor.keys("Control+z");
	expect([await cinematic.positionOf("Sphere"), await rotationOf("Box"), await isEnabled("Box")]).toEqual([rest, rotation, true]);
	expect(editor.readJson<{ tracks: object[] }>("assets/Harbour.cinematic").tracks).toMatchObject([
		{ keyFrameAnimations: [{ frame: 0 }, { frame: 60, value: [90, 0, 0] }, { frame: 120 }] },
		{ animationGroup: "Walk/run", animationGroups: [{ frame: 40, startFrame: 0, endFrame: 60, repeatCount: 1 }] },
		{ keyFrameEvents: [{ frame: 30, data: { type: "set-enabled", value: false, node: await cinematic.idOf("Box") } }] },
	]);
});

/** Gives the sound of the scene a file. It is heard everywhere. */
async function loadSound(tone: Parameters<typeof makeTone>[0]): Promise<void> {
	// Each call overwrites the same file and waits until the node has taken it, so a test hears
	// its own tone and not the one before.
	const path = join(editor.projectFolder, "assets/music.wav");
	writeFileSync(path, makeTone(tone));
	await viewport.editor.evaluate(async ({ layout: { preview } }, path) => {
		const wind = preview.scene!.getNodeByName("Wind") as unknown as SoundNode;
		await wind.setSoundAbsolutePath(path);
		wind.isSpatial = false;
	}, path);
}

/**
 * A key with the same slope on both sides, in units per frame. If the slope equals the rise
 * between two keys, the curve is a line: from z -300 on frame 0 to -210 on frame 90 it is 90 / 90
 * = 1.
 */
const straight = (frame: number, value: unknown, slope: unknown) => ({ type: "key", frame, value, inTangent: slope, outTangent: slope });

test("camera, cut, door, lamp and music play together, and all of it ends with Stop", async () => {
	// Five seconds of tone outlast the 240 frames, or four seconds, of the sound key. When it gets
	// quieter, that is the volume track and not the end of the file.
	await loadSound({ to: 5 });
	await cinematic.openCinematic("First film", [
		{
			node: await cinematic.idOf("Camera"),
			propertyPath: "position",
			keyFrameAnimations: [
				straight(0, [0, 100, -300], [0, 0, 1]),
				{ type: "cut", key1: { frame: 90, value: [0, 100, -210], inTangent: [0, 0, 1] }, key2: { frame: 90, value: [0, 300, -800] } },
				{ type: "key", frame: 240, value: [0, 300, -800] },
			],
		},
		{ animationGroup: "Walk/run", animationGroups: [{ type: "group", frame: 30, speed: 1, startFrame: 0, endFrame: 60 }] },
		{ keyFrameEvents: [{ type: "event", frame: 120, data: { type: "set-enabled", value: false, node: await cinematic.idOf("Lamp") } }] },
		{
			sound: await cinematic.idOf("Wind"),
			sounds: [{ type: "sound", frame: 0, speed: 1, startFrame: 0, endFrame: 240 }],
			soundVolume: [straight(0, 1, 0), straight(180, 0, 0)],
		},
	]);
	// The preview is switched to the animated camera, so the pictures are seen through it,
	// including the cut.
	await editor.page.getByRole("combobox", { name: "Camera" }).click();
	await editor.page.getByRole("option", { name: "Camera", exact: true }).click();
	// The values that the cinematic touches, read once before and once after playing. The
	// comparison is exact, so Stop has to restore them and not merely come close.
	const look = () =>
		viewport.editor.evaluate(({ layout: { preview } }) => {
			const scene = preview.scene!;
			const camera = scene.getCameraByName("Camera") as unknown as FreeCamera;
			const { rotation } = scene.getMeshByName("Box")!;
			const volume = (scene.getNodeByName("Wind") as unknown as SoundNode).volume;
			return { camera: camera.position.asArray(), rotation: rotation.y, isLit: scene.getLightByName("Lamp")!.isEnabled(false), volume };
		});
	const rest = await look();
	await tab.hover();
	await editor.keys("Space");
	// The sampling runs inside the page, because a round trip from the test for each value would
	// miss frames and mix values of different ones.
	const moments = await viewport.editor.evaluate(async ({ layout: { preview } }) => {
		const scene = preview.scene!;
		const camera = scene.getCameraByName("Camera") as unknown as FreeCamera;
		// The browser moves the cursor by itself; what it follows is exact.
		const cursor = document.querySelector("[data-testid=cinematic-time]")!;
		// React keeps its record of an element under a property with a random ending, so it is
		// looked up by its beginning. The component above holds the session in its props. This
		// breaks if the element is wrapped in another component.
		const fiber = Reflect.get(cursor, Object.keys(cursor).find((key) => key.startsWith("__reactFiber"))!);
		let time = 0;
		(fiber.return.memoizedProps.session as CinematicSession).onTimeChanged.add((frame) => void (time = frame));
		const moments: { time: number; height: number; z: number; rotation: number; isLit: boolean; loudness: number }[] = [];
		// Bounds the wait to 30 seconds. If playback never reaches frame 200, the loop still ends,
		// and the check of the last moment fails instead of the page hanging.
		const end = performance.now() + 30_000;
		while (time < 200 && performance.now() < end) {
			// Sampling at the end of a frame reads camera, door and lamp after they have been set
			// for the same picture.
			await new Promise((resolve) => preview.engine!.onEndFrameObservable.addOnce(resolve));
			moments.push({
				time,
				height: camera.position.y,
				z: camera.position.z,
				rotation: scene.getMeshByName("Box")!.rotation.y,
				isLit: scene.getLightByName("Lamp")!.isEnabled(false),
				loudness: (window as unknown as Listening).hear()[0],
			});
		}
		return moments;
	});
	await editor.screenshot("cinematic-first-film");
	expect(moments.at(-1)!.time).toBeGreaterThanOrEqual(200);
	for (const { time, height, z, rotation, isLit } of moments) {
		const isCut = time >= 90;
		// Before the cut the height is 100 and z grows by 1 per frame: -255 at frame 45. From
		// frame 90 on, the second half of the cut holds, and the key on 240 has the same value, so
		// nothing moves.
		expect([height, z], `at ${time}`).toEqual((isCut ? [300, -800] : [100, time - 300]).map((value) => expect.closeTo(value, 1)));
		expect(isLit, `lamp at ${time}`).toBe(time < 120);
		// The group plays from frame 30 to 90. Inside, the angle is 3 times the share that has
		// passed, 1.5 at frame 60. The moments at its ends and outside are left out.
		if (time > 30 && time < 90) {
			expect(rotation, `door at ${time}`).toBeCloseTo(((time - 30) / 60) * 3, 2);
		}
	}
	// Mean loudness from one frame up to, but without, another. If no moment falls into the range,
	// the result is NaN and the comparisons below fail.
	const loudnessAt = (from: number, to: number) => {
		const heard = moments.filter(({ time }) => time >= from && time < to).map(({ loudness }) => loudness);
		return heard.reduce((sum, value) => sum + value, 0) / heard.length;
	};
	expect(loudnessAt(15, 60)).toBeGreaterThan(0.1);
	// The volume falls from 1 to 0 by frame 180, level at both ends. On such a curve it is about
	// 0.74 at frame 60 and 0.26 at frame 120, so a factor of 0.6 leaves room for an uneven
	// measurement.
	expect(loudnessAt(120, 200)).toBeLessThan(loudnessAt(15, 60) * 0.6);
	await editor.keys("Space");
	expect(await look()).toEqual(rest);
	await expect.poll(async () => (await hear())[0]).toBeLessThan(0.001);
});

test("after twenty seconds at ten frames a second, picture and sound are still in step", async () => {
	// Silence for 20 seconds, then half a second of tone. At 60 frames a second the tone begins on
	// frame 1200 and ends on 1230, where both tracks end. The sphere moves by 1 per frame, so its
	// x tells the frame shown.
	await loadSound({ from: 20, to: 20.5 });
	await cinematic.openCinematic("Slow", [
		{
			node: await cinematic.idOf("Sphere"),
			propertyPath: "position",
			keyFrameAnimations: [straight(0, [0, 0, 0], [1, 0, 0]), straight(1230, [1230, 0, 0], [1, 0, 0])],
		},
		{ sound: await cinematic.idOf("Wind"), sounds: [{ type: "sound", frame: 0, speed: 1, startFrame: 0, endFrame: 1230 }] },
	]);
	await tab.getByTitle("Play").click();
	// Returns where the sphere was when the tone was first heard. In perfect step that is 1200.
	const { position, longest } = await viewport.editor.evaluate(async ({ layout: { preview } }) => {
		const engine = preview.engine!;
		engine.maxFPS = 10;
		let last = performance.now();
		let longest = 0;
		const observer = engine.onBeginFrameObservable.add(() => {
			const now = performance.now();
			// Older frames fade: a stall of 500 ms counts for 54 ten frames later, less than a
			// usual frame of 100. The tolerance below grows by 0.06 frames per millisecond, so 100
			// ms gives 9 + 6 = 15 frames.
			longest = Math.max(longest * 0.8, now - last); // of the last frames
			last = now;
		});
		const end = performance.now() + 30_000;
		while ((window as unknown as Listening).hear()[0] < 0.01 && performance.now() < end) {
			// Asks every few milliseconds instead of once per drawn frame, since at ten frames a
			// second that alone would add up to 100 ms of error.
			await new Promise((resolve) => setTimeout(resolve, 5));
		}
		engine.onBeginFrameObservable.remove(observer);
		return { position: preview.scene!.getMeshByName("Sphere")!.position.x, longest };
	});
	await tab.getByTitle("Stop").click();
	// A shown frame lasts six of the cinematic's, on a busy machine more, and the loudspeakers are some later.
	expect(Math.abs(position - 1200)).toBeLessThan(9 + Math.max(100, longest) * 0.06);
});

test("all kinds of tracks are added, each as one step, and take only what they can animate", async () => {
	await editor.select("Scene");
	const inspector = editor.page.getByTestId("inspector");
	// Finds the section by the button with its exact name, then takes its first switch of the
	// given name. A switch that is already on stays on.
	const switchOn = (section: string, name: string) =>
		inspector
			.locator("section")
			.filter({ has: editor.page.getByRole("button", { name: section, exact: true }) })
			.getByRole("switch", { name })
			.first()
			.setChecked(true);
	// The tracks added below animate properties of these two effects, so the effects are switched
	// on first.
	await switchOn("Rendering Pipeline", "Enabled");
	await switchOn("Volumetric Light Scattering", "Enabled");
	await switchOn("Volumetric Light Scattering", "Use Custom Mesh Position");
	// Starts with one event track, which is why the counts below are ahead of the number of
	// entries added.
	await cinematic.openCinematic("Tracks", [{ keyFrameEvents: [] }]);
	// Each entry is a path through the menu, with one or two names. There are 4 + 4 + 3 + 5 = 16
	// of them.
	const entries = [
		...["Property Track", "Animation Group Track", "Sound Track", "Event Track"].map((name) => [name]),
		...["Exposure", "Contrast", "Depth-of-field Focus Distance", "Depth-of-field F-Stop"].map((name) => [
			"Default Rendering Pipeline",
			name,
		]),
		...["Depth-of-field Lens Size", "Depth-of-field Focal Length", "Custom"].map((name) => ["Default Rendering Pipeline", name]),
		...["Exposure", "Weight", "Decay", "Density", "Custom Mesh Position"].map((name) => ["Volumetric Light Scattering", name]),
	];
	for (const [index, names] of entries.entries()) {
		await tab.getByTitle("Add Track").click();
		for (const name of names) {
			await editor.page.getByRole("menuitem", { name, exact: true }).click();
		}
		// Waits for each track before the next is added. After the first entry there are 2 tracks,
		// after the last 17.
		await tab.getByText(`${index + 2} tracks`).waitFor();
	}
	// Only rows in view are drawn.
	expect(await tab.getByRole("row").last().getAttribute("data-track")).toBe(String(entries.length));
	await editor.screenshot("cinematic-tracks");
	await cinematic.save();
	type Track = { propertyPath?: string; keyFrameAnimations?: { frame: number }[] };
	const { tracks } = editor.readJson<{ tracks: Track[] }>("assets/Tracks.cinematic");
	// Tracks without a property are left out, among them the empty property track and the one
	// added as "Custom". The other 11 have to come with two keys each.
	expect(
		tracks.flatMap(({ propertyPath, keyFrameAnimations }) => (propertyPath ? [[propertyPath, keyFrameAnimations?.length]] : [])),
	).toEqual(
		[
			"imageProcessing.exposure",
			"imageProcessing.contrast",
			...["focusDistance", "fStop", "lensSize", "focalLength"].map((name) => `depthOfField.${name}`),
			...["exposure", "weight", "decay", "density", "customMeshPosition"],
		].map((path) => [path, 2]),
	);

	const rows = tab.getByRole("row");
	// Tracks 1 and 3 are the property and the sound track added first. Rows out of view don't
	// exist on the page, so the grid has to be scrolled to the top before anything is dropped on
	// them.
	await tab.getByRole("grid").evaluate((element) => element.scrollTo(0, 0));
	const [property, sound] = [tab.locator("[data-track='1']"), tab.locator("[data-track='3']")];
	await editor.drop(property.getByRole("img"), "assets", join(editor.projectFolder, "assets/wood.png"));
	await editor.drop(property.getByRole("img"), "graph/node", "nobody");
	await editor.drop(sound.getByRole("img"), "graph/node", await cinematic.idOf("Sphere"));
	// None of the three drops may be taken: an asset, an id that no node has, and a mesh on a
	// sound track. Both tracks still show that they are empty.
	expect([
		await property.getByRole("img", { name: "Drop an object here" }).count(),
		await sound.getByRole("button", { name: "No sound" }).count(),
	]).toEqual([1, 1]);
	await editor.drop(sound.getByRole("img"), "graph/node", await cinematic.idOf("Wind"));
	await sound.getByRole("button", { name: "Wind" }).waitFor();
	// A light, a camera and a mesh are taken in turn, each replacing the one before. The sphere
	// comes last, as its position is chosen below.
	for (const name of ["Lamp", "Camera", "Sphere"]) {
		await editor.drop(property.getByRole("img"), "graph/node", await cinematic.idOf(name));
		await property.getByRole("img", { name }).waitFor();
	}
	const choose = async (row: Locator, current: string, path: string) => {
		await row.getByRole("img").click();
		await row.getByRole("button", { name: current }).click();
		await editor.page.getByPlaceholder("Search for a property to animate...").fill(path);
		await editor.keys("Enter");
	};
	await choose(property, "No property", "position.nothing");
	await editor.sees('The property to animate "position.nothing" was not found on the object.');
	await editor.page.getByRole("alertdialog").getByRole("button").click();
	await choose(property, "No property", "position.x");
	await property.getByRole("button", { name: "x", exact: true }).waitFor();
	// Brings track 11 into view, the one added as "Custom". Track 5 already animates the exposure
	// that is asked for here, so the choice has to be refused.
	await tab.getByRole("grid").evaluate((element) => element.scrollTo(0, 400));
	await choose(tab.locator("[data-track='11']"), "No property", "imageProcessing.exposure");
	await editor.sees('The property "imageProcessing.exposure" is already animated and cannot be animated twice.');
	await editor.page.getByRole("alertdialog").getByRole("button").click();

	await tab.getByPlaceholder("Filter...").fill("exposure");
	// Both effects have an exposure, so two rows remain. The filter just hides rows: the count of
	// tracks stays at 17.
	await expect.poll(() => rows.count()).toBe(2);
	await tab.getByText("17 tracks").waitFor();
	await tab.getByPlaceholder("Filter...").fill("");
	// A click outside the filter field takes the focus from it, so that the undo keys reach the
	// cinematic and not the text.
	await tab.getByText("17 tracks").click();
	// The 21 steps are 16 added tracks, one sound, three objects and one property. Refused drops
	// and choices must not have left a step, or more than the first track would remain.
	await editor.keys(...Array.from({ length: 21 }, () => "Control+z"));
	await tab.getByText("1 track", { exact: true }).waitFor();

	// Of the effect that is there the preview shows the cinematic's values.
	const keys = [0.2, 1].map((value, index) => ({ type: "key", frame: index * 60, value }));
	await cinematic.openCinematic("Bright", [
		{ defaultRenderingPipeline: true, propertyPath: "imageProcessing.exposure", keyFrameAnimations: keys },
	]);
	// Sum of the colour channels read from the viewport once the frame has been drawn. The keys
	// set the exposure to 0.2 on frame 0 and to 1 on frame 60.
	const brightness = async (frame: number) => {
		await cinematic.scrubTo(frame);
		await viewport.drawn();
		return (await viewport.color([0, 0, 0])).reduce((sum, value) => sum + value);
	};
	expect(await brightness(60)).toBeGreaterThan((await brightness(0)) * 1.5);
});

/** Keys of a sphere's position, each with tangents. */
const path = async (...positions: [frame: number, x: number][]) => ({
	node: await cinematic.idOf("Sphere"),
	propertyPath: "position",
	keyFrameAnimations: positions.map(([frame, x]) => straight(frame, [x, 0, 0], [0, 0, 0])),
});
/**
 * Saves the cinematic in front and reads its tracks back. The name only picks the file to read, so
 * it has to be the open one. Within a poll, each attempt saves again.
 */
const saveCinematic = async (name: string) => {
	await cinematic.save();
	return editor.readJson<{ tracks: PlainRecord[] }>(`assets/${name}.cinematic`).tracks;
};
/**
 * The box is null for an element that isn't visible, so callers need to have the target on the
 * page and in view.
 */
const centerOf = async (target: Locator) => {
	const { x, y, width, height } = (await target.boundingBox())!;
	return { x: x + width / 2, y: y + height / 2 };
};

test("points and handles of curves are dragged, and the view is moved, zoomed and remembered", async () => {
	await cinematic.openCinematic("Curves", [await path([0, 0], [60, 60], [120, 0])]);
	await cinematic.scrubTo(60);
	await tab.getByRole("button", { name: "Curves" }).click();
	const curves = tab.getByTestId("curves");
	const point = (frame: number) => curves.getByRole("button", { name: `x, frame ${frame}`, exact: true });
	// Kept for the whole test: the place of the untouched point is where the zoom is centred
	// later, and what the view's shift is measured from.
	const { x, y } = await centerOf(point(60));
	// The first of ten steps is where the drag begins.
	await editor.drag({ x, y }, { x: x + 20, y: y - 50 });
	// The drag goes 20 pixels to the right, of which nine tenths count, so the point lands on
	// frame 78.
	await point(78).waitFor();
	await expect.poll(() => point(78).getAttribute("stroke")).toBe("orange");
	await expect.poll(async () => (await saveCinematic("Curves"))[0]!.keyFrameAnimations[1].value[0]).toBeGreaterThan(70);
	await expect.poll(() => cinematic.positionOf("Sphere")).toBeGreaterThan(61);
	await editor.screenshot("cinematic-curve-dragged");
	await editor.keys("Control+z");
	await point(60).waitFor();
	await expect.poll(() => cinematic.positionOf("Sphere")).toBeCloseTo(60, 3);

	await point(60).click();
	// The handles belong to the selected point, hence the click before. Dragging this one straight
	// up makes its slope, 0 until now, positive.
	const handle = await centerOf(curves.getByRole("button", { name: "Out tangent, frame 60" }).first());
	await editor.drag(handle, { x: handle.x, y: handle.y - 60 });
	await expect.poll(async () => (await saveCinematic("Curves"))[0]!.keyFrameAnimations[1].outTangent[0]).toBeGreaterThan(0.5);
	await editor.keys("Control+z");
	// Exactly 0, not close to it: the undo has to bring back the stored tangent.
	await expect.poll(async () => (await saveCinematic("Curves"))[0]!.keyFrameAnimations[1].outTangent[0]).toBe(0);

	const { mouse } = editor.page;
	await mouse.move(x, y);
	// Four turns one way and one back. The pointer rests on the point, so if zooming is centred on
	// the pointer, the point stays where it was.
	for (const delta of [-100, -100, -100, 100, -100]) {
		await mouse.wheel(0, delta);
	}
	// The browser's layout has fractions of pixels, so a distance of up to 1.5 counts as the same
	// place.
	const isAt = async (position: { x: number; y: number }) => {
		const now = await centerOf(point(60));
		return Math.hypot(now.x - position.x, now.y - position.y) < 1.5;
	};
	await expect.poll(() => isAt({ x, y })).toBe(true);
	await editor.page.keyboard.down("Alt");
	await editor.drag({ x: x + 50, y: y + 60 }, { x: x + 20, y: y + 40 }, { steps: 10 });
	await editor.page.keyboard.up("Alt");
	// With Alt, the drag moves the view by -30 and -20. Nine of its ten steps count, which makes
	// -27 and -18.
	await expect.poll(() => isAt({ x: x - 27, y: y - 18 })).toBe(true);
	await editor.screenshot("cinematic-curves-zoomed");
	await curves.getByRole("switch", { name: "x" }).click();
	await point(60).waitFor({ state: "detached" });
	await tab.getByRole("button", { name: "Keys" }).click();
	await tab.getByRole("button", { name: "Curves" }).click();
	// The x curve was switched off before the curves were left. This click shows it again only if
	// that was remembered too; had the switch been reset, the click would hide the curve and the
	// point would not be found.
	await curves.getByRole("switch", { name: "x" }).click();
	await expect.poll(() => isAt({ x: x - 27, y: y - 18 })).toBe(true);
	await tab.getByRole("button", { name: "Keys" }).click();
});

test("at every scale marks stand on their frames and bars have their length; the pointer may leave the window", async () => {
	// Ten frames at half speed last 20, and one repeat makes 40. The negative speed plays them
	// backwards, and the bar must still extend to the right from frame 20.
	const group = { type: "group", frame: 20, speed: -0.5, startFrame: 10, endFrame: 20, repeatCount: 1 };
	const many = Array.from({ length: 200 }, () => ({ keyFrameEvents: [{ type: "event", frame: 7 }] }));
	// A key this far out makes the timelines wide enough to scroll to 6000 pixels at zoom 3.
	const last = { keyFrameEvents: [{ type: "event", frame: 4000 }] };
	await cinematic.openCinematic("Scales", [
		await path([0, 0], [12, 0], [40, 40]),
		{ animationGroup: "Walk/run", animationGroups: [group] },
		last,
		...many,
	]);
	const zoom = tab.getByLabel("Zoom");
	for (const scale of [0.1, 1, 5]) {
		await zoom.fill(String(scale));
		const { x: start } = (await tab.getByTestId("ruler").boundingBox())!;
		for (const frame of [0, 12, 40]) {
			// A mark's centre has to be within half a pixel of its frame. At zoom 0.1, frame 12 is
			// just 1.2 pixels from the start.
			expect((await centerOf(key(frame))).x, `frame ${frame} at ${scale}`).toBeCloseTo(start + frame * scale, 0);
		}
		const bar = (await tab.getByRole("button", { name: "Walk/run, frame 20" }).boundingBox())!;
		expect([bar.x, bar.width]).toEqual([expect.closeTo(start + 20 * scale, 0), expect.closeTo(40 * scale, 0)]);
	}
	await editor.screenshot("cinematic-scale");
	const { x, y } = (await tab.getByTestId("ruler").boundingBox())!;
	const { mouse } = editor.page;
	await mouse.move(x + 100, y + 5);
	await mouse.down();
	// The zoom is still 5 from the loop, and time() counts in pixels: 100 is frame 20. At 104
	// pixels, or 20.8 frames, it is still frame 20, and 122 pixels give frame 24, at 120.
	expect(await cinematic.time()).toBe(100);
	await mouse.move(x + 102, y + 5);
	await mouse.move(x + 104, y + 5);
	expect(await cinematic.time()).toBe(100);
	await mouse.move(x + 122, y + 5);
	expect(await cinematic.time()).toBe(120);
	// The button is still held, and the pointer leaves the window to the left. The drag goes on,
	// but the time stops at 0.
	await mouse.move(-200, 2000, { steps: 3 });
	expect(await cinematic.time()).toBe(0);
	await mouse.up();
	await zoom.fill("1");

	// The present frame stays where one sees it; out of view, the middle does.
	const grid = tab.getByRole("grid");
	await cinematic.scrubTo(100);
	const { x: seen } = (await tab.getByTestId("cinematic-time").first().boundingBox())!;
	await zoom.fill("3");
	// The same frame 100, now three pixels wide per frame. Its place on the screen must not
	// change, so the grid has to scroll along.
	await expect.poll(() => cinematic.time()).toBe(300);
	expect((await tab.getByTestId("cinematic-time").first().boundingBox())!.x).toBeCloseTo(seen, 0);
	const beside = 319; // names of tracks, and the margin before frame 0
	// The frame in the middle of the visible timelines. With a scroll of 6000, a grid 1319 pixels
	// wide and zoom 3, it is (6000 + 500) / 3, or about 2167.
	const readMiddle = (scale: number) =>
		grid.evaluate((element, [scale, beside]) => (element.scrollLeft + (element.clientWidth - beside) / 2) / scale, [
			scale,
			beside,
		] as const);
	// The listener is added before the scrolling, so the event can't be missed, and the middle is
	// read only after the grid has reported it. Frame 100, at 300 pixels, is then out of view.
	await grid.evaluate(
		(element) =>
			new Promise((resolve) => {
				element.addEventListener("scroll", resolve, { once: true });
				element.scrollTo({ left: 6000 });
			}),
	);
	const middle = await readMiddle(3);
	await zoom.fill("1");
	await expect.poll(() => cinematic.time()).toBe(100);
	expect(Math.abs((await readMiddle(1)) - middle)).toBeLessThan(1.5);
	await grid.evaluate((element) => element.scrollTo({ left: 0 }));

	// A tenth of the rows is there, wherever one scrolls.
	await grid.evaluate((element) => element.scrollTo(0, 4000));
	// Rows are replaced after the scroll, so this waits until the first one on the page is no
	// longer track 0. There are 203 tracks in all.
	await expect.poll(() => tab.getByRole("row").first().getAttribute("data-track")).not.toBe("0");
	expect(await tab.getByRole("row").count()).toBeLessThan(40);
	const row = tab.getByRole("row").nth(8);
	const [names, mark] = [
		await centerOf(row.getByRole("button", { name: "Events" })),
		await centerOf(row.getByRole("button", { name: "Key, frame 7" })),
	];
	// The names and the timelines have to line up, also for a row that was drawn after scrolling.
	expect(mark.y).toBeCloseTo(names.y, 0);
});

test("keys are added where one points and at the cursor, turned into cuts and back, and never two on one frame", async () => {
	await cinematic.openCinematic("Keys", [await path([0, 0], [60, 60])]);
	const row = tab.getByRole("row").first();
	const { x } = (await tab.getByTestId("ruler").boundingBox())!;
	const { y } = await centerOf(row);
	// The frame is the last word of a mark's label, such as "position, frame 60".
	const names = () => row.locator("[data-key]").evaluateAll((keys) => keys.map((key) => Number(key.ariaLabel!.split(" ").at(-1))));
	// Right-clicks the row at a frame, one pixel each, and picks an entry of the menu. Whether the
	// entry uses that frame or the cursor's is its own affair.
	const at = async (frame: number, entry: string) => {
		await editor.press({ x: x + frame, y }, { button: "right" });
		await editor.click(entry);
	};
	await cinematic.scrubTo(90);
	await at(30, "Add Key Here");
	// The pointer is at 120, but both entries go by the cursor, at 90. The first puts a cut there;
	// the second finds the frame taken and adds nothing.
	await at(120, "Add Key Cut at Tracker Position");
	await at(120, "Add Key at Tracker Position");
	await expect.poll(names).toEqual([0, 30, 60, 90]);
	await at(60, "Transform as Cut Key");
	// The key on 60 has become a cut and turns back, with the value and tangents that it had. The
	// one on 90 was added as a cut and becomes simple for the first time.
	await at(60, "Transform as Simple Key");
	await at(90, "Transform as Simple Key");
	const [{ keyFrameAnimations }] = (await saveCinematic("Keys")) as [PlainRecord];
	expect(keyFrameAnimations).toMatchObject([
		{ frame: 0 },
		{ type: "key", frame: 30 },
		straight(60, [60, 0, 0], [0, 0, 0]),
		{ type: "key", frame: 90 },
	]);
	// Past its neighbour; the one on frame 0 stays.
	await editor.drag({ x: x + 30, y }, { x: x + 80, y });
	// A drag of 50 pixels moves the key by 45, from 30 to 75. It passes the key on 60, and the
	// order of the keys follows.
	await expect.poll(names).toEqual([0, 60, 75, 90]);
	await editor.drag({ x, y }, { x: x + 50, y });
	await at(60, "Remove");
	await expect.poll(names).toEqual([0, 75, 90]);
	// Seven steps: two keys added, three conversions, one drag and one removal. The second key on
	// 90 and the drag of frame 0 changed nothing and must not count.
	await editor.keys(...Array.from({ length: 7 }, () => "Control+z"));
	await expect.poll(names).toEqual([0, 60]);
});

test("a press right after an undo takes the key that is seen, not the one in its place", async () => {
	await cinematic.openCinematic("Undone", [await path([0, 0], [60, 60], [120, 0])]);
	const { x } = (await tab.getByTestId("ruler").boundingBox())!;
	await editor.press({ x: x + 30, y: (await centerOf(key(60))).y }, { button: "right" });
	await editor.click("Add Key Here");
	await key(30).waitFor();
	// Nothing is drawn between the two.
	await key(60).evaluate((mark) => {
		// Both events come in one go, before the page can redraw. The undo removes the key on 30,
		// which moves the key on 60 from the third place to the second. Whoever went by the old
		// place would select frame 120.
		mark.dispatchEvent(new KeyboardEvent("keydown", { key: "z", code: "KeyZ", ctrlKey: true, bubbles: true, cancelable: true }));
		(mark as HTMLElement).click();
	});
	await key(30).waitFor({ state: "detached" });
	expect(await tab.getByRole("complementary", { name: "Key" }).getByLabel("Frame").inputValue()).toBe("60");
});

test("the curves leave the timelines where one has scrolled them", async () => {
	await cinematic.openCinematic("Scrolled", [await path([0, 0], [4000, 0])]);
	const grid = tab.getByRole("grid");
	await grid.evaluate((element) => element.scrollTo({ left: 1000 }));
	// The mark of frame 0 goes once it is out of view, which shows that the grid has dealt with
	// the scroll before the tabs are switched.
	await key(0).waitFor({ state: "detached" });
	await tab.getByRole("button", { name: "Curves" }).click();
	await tab.getByRole("button", { name: "Keys" }).click();
	expect(await grid.evaluate((element) => element.scrollLeft)).toBe(1000);
});

test("a click on a key selects its track, which the curves name; in a narrow tab, the fields of a key can be closed", async () => {
	const node = await cinematic.idOf("Sphere");
	// Plain numbers instead of vectors, as the properties are single components. Two tracks of the
	// same node share these frames, so only the name of the property tells their marks apart.
	const keyFrameAnimations = [0, 60].map((frame) => ({ type: "key", frame, value: 0 }));
	const tracks = ["position.y", "rotation.y"].map((propertyPath) => ({ node, propertyPath, keyFrameAnimations }));
	await cinematic.openCinematic("turn", tracks);
	await tab.getByRole("grid").getByRole("button", { name: "rotation.y, frame 60" }).click();
	await tab.getByRole("button", { name: "Curves" }).click();
	const curves = tab.getByTestId("curves");
	await curves.getByText("Sphere.rotation.y", { exact: true }).waitFor();
	await tab.getByRole("button", { name: "Keys" }).click();
	const fields = tab.getByRole("complementary", { name: "Key" });
	// All values were 0. The next time, there is room for those that they have by then.
	await editor.type(fields.getByLabel("Value", { exact: true }), "720");
	await tab.getByRole("button", { name: "Curves" }).click();
	const [{ y, height }, point] = [(await curves.boundingBox())!, await centerOf(curves.getByRole("button", { name: "value, frame 60" }))];
	// The values now run from 0 to 720 and take up the middle half of the height, so the highest
	// point is a quarter from the top. With the range from when all were 0, it would be far
	// outside.
	expect((point.y - y) / height).toBeCloseTo(0.25, 1);
	await tab.getByRole("button", { name: "Keys" }).click();

	const size = await editor.page.evaluate(() => ({ width: innerWidth, height: innerHeight }));
	await editor.page.setViewportSize({ ...size, width: 960 });
	// At this width the fields can be closed. Closing also drops the selection: when the tab is
	// wide again, the fields are back and ask for an object.
	await fields.getByRole("button", { name: "Close" }).click();
	await fields.waitFor({ state: "hidden" });
	await editor.page.setViewportSize({ ...size, width: 1440 });
	await fields.getByText("Select an object to edit").waitFor();
	await editor.page.setViewportSize(size);
});

test("a damaged file says what is wrong with it, and one of another program keeps every byte", async () => {
	// Three kinds of damage: text that isn't JSON, tracks that aren't a list, and a key of unknown
	// type. The first is matched by its beginning, because the rest is the parser's own wording.
	for (const [name, text, reason] of [
		["Torn", "{", /This file can't be edited: /],
		["Listless", `{ "tracks": {} }`, "This file can't be edited: It has no list of tracks."],
		["Future", `{ "tracks": [{ "soundVolume": [{ "type": "curve" }] }] }`, "This file can't be edited: Unknown key frame type: curve"],
	] as const) {
		await cinematic.openFile(name, text);
		await editor.sees(reason);
	}
	// A file with the marks of an unresolved merge isn't JSON either, but gets a message of its
	// own.
	await cinematic.openFile("Merged", `{ "tracks": [\n<<<<<<< HEAD\n=======\n{}\n>>>>>>> main\n] }`);
	await editor.sees(/Merged\.cinematic" holds two versions/);
	// Spacing, order and the unknown "author" differ from what the editor would write itself.
	// Neither a plain save nor Save As to the same file may change a byte of it.
	const text = `{ "tracks": [ { "keyFrameEvents": [] } ], "name": "Foreign", "author": "somebody" }`;
	await cinematic.openFile("Foreign", text);
	await tab.getByRole("row").first().waitFor();
	await saveCinematic("Foreign");
	const file = join(editor.projectFolder, "assets/Foreign.cinematic");
	const asked = editor.application.dialogs.answerNext(file);
	await editor.tells("Cinematic file saved.", () => editor.click(tab.getByRole("menuitem", { name: "File" }), "Save As..."));
	await asked;
	expect(readFileSync(file, "utf8")).toBe(text);
});

test("another scene shows what it can of a cinematic, and takes nothing out of it", async () => {
	await cinematic.closeCinematic();
	// What is on disk is what the scene is reopened from at the end, so the sphere's place has to
	// be in it.
	await editor.save();
	const rest = await cinematic.positionOf("Sphere");
	await cinematic.openCinematic("Elsewhere", [await path([0, 0], [60, 90])]);
	const file = join(editor.projectFolder, "assets/Elsewhere.cinematic");
	const saved = readFileSync(file, "utf8");
	// The sphere now shows the cinematic's x of 90. Leaving the scene in this state must not carry
	// the value along.
	await cinematic.scrubTo(60);
	await cinematic.showAssets();
	await browser.choose("Add", "Scene");
	await editor.page.getByPlaceholder("Value...").waitFor();
	await editor.click("Continue", "Continue", "Don't Save");
	// The old scene is gone once its sphere has left the graph. Until then, the cinematic could
	// still find its node.
	await editor.page.getByRole("treeitem", { name: "Sphere", exact: true }).waitFor({ state: "detached" });
	await cinematic.showCinematic();
	await editor.screenshot("cinematic-elsewhere");
	await saveCinematic("Elsewhere");
	// The track's node isn't in this scene, yet a save has to keep the track and its id unchanged.
	expect(readFileSync(file, "utf8")).toBe(saved);
	await cinematic.showAssets();
	await browser.cell("main.scene").dblclick();
	await editor.click("Continue", "Don't Save");
	await editor.page.getByRole("treeitem", { name: "Sphere", exact: true }).waitFor();
	// Exactly the former place, although the sphere was at 90 when its scene was left.
	expect(await cinematic.positionOf("Sphere")).toBe(rest);
	await cinematic.showCinematic();
	await cinematic.scrubTo(60);
	// The track finds the sphere of the reopened scene by its id, with nothing to be assigned
	// again.
	await expect.poll(() => cinematic.positionOf("Sphere")).toBeCloseTo(90, 3);
});
