import { cpSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Mesh } from "korvale";
import sharp from "sharp";
import { afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { openExportedGame } from "./support/exported-game.ts";
import { letterAsGlb } from "./support/letter-f.ts";
import { Viewport, withoutToolbar } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let viewport: Viewport;

const panel = () => editor.page.getByTestId("animations");
const row = (track: string) => panel().getByRole("row", { name: track, exact: true });
const key = (track: string, frame: number) => panel().getByRole("button", { name: `${track}, frame ${frame}`, exact: true });

/** A position on the timeline, where one pixel is one frame at first. */
async function positionAt(track: string, pixels: number) {
	const [ruler, box] = [(await panel().getByTestId("ruler").boundingBox())!, (await row(track).boundingBox())!];
	return { x: ruler.x + pixels, y: box.y + box.height / 2 };
}

/** A press below the tracks, where no key is in the way. */
async function setTime(frame: number) {
	const { x } = (await panel().getByTestId("ruler").boundingBox())!;
	const { y, height } = (await panel().getByRole("grid").boundingBox())!;
	// The line of the present time takes no press.
	await editor.click({ x: x + frame + 200, y: y + height - 30 }, { x: x + frame, y: y + height - 30 });
}

/** The box, the time, and what runs on it. */
const read = () =>
	viewport.editor.evaluate(({ layout: { animations, preview } }) => {
		const box = preview.scene!.getMeshByName("New Box");
		return { y: box?.position.y, time: animations.currentTime, playing: animations.state.playing };
	});

const readTracks = () =>
	viewport.editor.evaluate(({ layout: { animations } }) =>
		animations.state.animatable!.animations.map(
			(track) =>
				`${track.targetProperty}: ${track.getKeys().map(({ frame, value }) => (typeof value === "number" ? `${frame}=${value}` : frame))}`,
		),
	);

async function addTrack(path: string) {
	await panel().getByRole("button", { name: "Add Track" }).first().click();
	await editor.page.getByPlaceholder("Search for a property to animate...").fill(path);
	await editor.page.getByRole("option", { name: path, exact: true }).click();
}

async function setExperimental(isOn: boolean) {
	await viewport.editor.evaluate(
		(editor, isOn) =>
			new Promise<void>((resolve) =>
				editor.setState({ enableExperimentalFeatures: isOn }, () => {
					editor.layout.animations.refresh();
					resolve();
				}),
			),
		isOn,
	);
}

beforeAll(async () => {
	editor = await openFixture("every-kind", { trust: true });
	viewport = await Viewport.of(editor);
	await editor.sees("Scene loaded and editor is ready.");
	await editor.click("Animations");
	await editor.sees("Coming Soon");
	await setExperimental(true);
}, 120_000);

const addKeys = () => editor.click(panel().getByRole("menuitem", { name: "Edit" }), "Add Key Frames At Current Time");

/** What the panel shows, also when its row in the tree isn't drawn. */
const show = (name: string) =>
	viewport.editor.evaluate(({ layout: { inspector, preview } }, name) => {
		inspector.setEditedObject(preview.scene!.getNodeByName(name) ?? preview.scene);
	}, name);

/** A box that rises by 100 and sinks again, within a second. */
beforeEach(async () => {
	await editor.click("Add", "Box Mesh");
	await addTrack("position.y");
	await setTime(30);
	// A moment after the time has changed, the inspector is drawn anew.
	const raise = () => editor.type(editor.page.getByTestId("inspector").getByLabel("Position y"), "100");
	await expect.poll(async () => raise().then(read)).toMatchObject({ y: 100 });
	await addKeys();
	await setTime(0);
	expect(await readTracks()).toEqual(["position.y: 0=0,30=100,60=0"]);
});

afterEach(async ({ task }) => {
	if (task.result?.state === "fail") {
		await editor.screenshot(task.name);
	}
	await editor.keys("Escape");
	await viewport.editor.evaluate(({ layout }) => layout.animations.setState({ scale: 1 }));
	if ((await read()).y !== undefined) {
		await editor.select("New Box");
		await editor.keys("Delete");
		await editor.page.getByRole("treeitem", { name: "New Box" }).waitFor({ state: "detached" });
	}
});

test("a box rises and sinks within a second; stopped, box and time are back, and a key takes what the gizmo has done", async () => {
	await editor.click("Play Animations");
	let highest = 0;
	await expect
		.poll(async () => {
			const { y, time } = await read();
			highest = Math.max(highest, y!);
			return time;
		})
		.toBe(60);
	expect(highest).toBeGreaterThan(60);
	expect(await read()).toEqual({ y: 0, time: 60, playing: true });
	await editor.click("Stop Animations");
	expect(await read()).toEqual({ y: 0, time: 0, playing: false });

	// Its cursor can be grabbed where it has come to.
	await editor.click("Play Animations");
	await expect.poll(async () => (await read()).time).toBe(60);
	const { x, y } = await positionAt("position.y", 60);
	await editor.page.mouse.move(x, y - 20);
	await editor.page.mouse.down();
	expect(await read()).toEqual({ y: 0, time: 60, playing: false });
	await editor.page.mouse.move(x - 1, y - 20);
	await editor.page.mouse.move(x - 31, y - 20);
	expect(await read()).toEqual({ y: 100, time: 30, playing: false });
	await editor.page.mouse.up();
	// The keyboard has come along.
	await editor.keys("Space");
	expect(await read()).toMatchObject({ playing: true });
	await editor.keys("Space");
	expect(await read()).toEqual({ y: 100, time: 30, playing: false });

	// Behind the last key it begins anew.
	await setTime(100);
	await editor.click("Play Animations");
	await expect.poll(async () => (await read()).time).toBeLessThan(60);
	await editor.click("Stop Animations");
	expect(await read()).toEqual({ y: 0, time: 100, playing: false });

	await setTime(45);
	await editor.click(editor.page.getByRole("radio", { name: "Toggle position gizmo" }));
	await viewport.drawn();
	const { center } = await viewport.handle("yGizmo");
	await viewport.drag(center, [center[0], center[1] + 60, center[2]]);
	const { y: raised } = await read();
	expect(raised).toBeGreaterThan(90);
	await addKeys();
	await setTime(0);
	expect((await read()).y).toBe(0);
	await setTime(45);
	expect((await read()).y).toBeCloseTo(raised!);
});

test("the time follows the pointer, and Escape takes it back", async () => {
	const { mouse } = editor.page;
	const start = await positionAt("position.y", 10);
	await mouse.move(start.x, start.y + 40);
	await mouse.down();
	expect(await read()).toMatchObject({ time: 10 });
	await mouse.move(start.x + 1, start.y + 40);
	await mouse.move(start.x + 4, start.y + 40);
	expect(await read()).toMatchObject({ time: 10 });
	await mouse.move(start.x + 21, start.y + 40);
	expect(await read()).toEqual({ y: 100, time: 30, playing: false });
	await editor.keys("Escape");
	expect(await read()).toMatchObject({ y: 0, time: 0 });
	await mouse.up();

	await editor.drag(start, { x: start.x + 23, y: start.y });
	expect((await read()).time).toBeGreaterThan(20);
	const { y } = await read();
	await expect.poll(async () => Number(await viewport.field("Position y"))).toBeCloseTo(y!, 1);

	// The cursor follows from the first pixel on, and tells the time, until it is released outside the window.
	await setTime(0);
	const { x, y: top, height } = (await panel().getByRole("grid").boundingBox())!;
	const cursor = { x: (await positionAt("position.y", 0)).x, y: top + 18 };
	await mouse.move(cursor.x, cursor.y);
	await mouse.down();
	await mouse.move(cursor.x + 1, cursor.y);
	await mouse.move(cursor.x + 4, cursor.y);
	expect(await read()).toMatchObject({ time: 3 });
	await mouse.move(cursor.x + 46, cursor.y);
	await editor.page.getByRole("tooltip").getByText("0.8 s").waitFor();
	await mouse.move(x, top + height + 2000);
	await mouse.up();
	await mouse.move(cursor.x + 30, top + 50);
	expect(await read()).toMatchObject({ time: 0 });
});

test("a key that Escape has put back stays closed when the button is let go", async () => {
	const { mouse } = editor.page;
	const [near, far] = [await positionAt("position.y", 62), await positionAt("position.y", 90)];
	const { x, y } = await positionAt("position.y", 60);
	await mouse.move(x, y);
	await mouse.down();
	await mouse.move(far.x, far.y, { steps: 10 });
	await expect.poll(readTracks).not.toEqual(["position.y: 0=0,30=100,60=0"]);
	await editor.keys("Escape");
	await expect.poll(readTracks).toEqual(["position.y: 0=0,30=100,60=0"]);
	await mouse.move(near.x, near.y);
	await mouse.up();
	const fields = panel().getByRole("complementary", { name: "Key" });
	expect(await fields.getByLabel("Frame").count()).toBe(0);
	// The next click is one again.
	await key("position.y", 30).click();
	await fields.getByLabel("Frame").waitFor();
});

test("a press stands for the frame that is seen there, at any scale and wherever the timeline is scrolled", async () => {
	await key("position.y", 60).click();
	await editor.type(panel().getByRole("complementary", { name: "Key" }).getByLabel("Frame"), "2000");
	await setTime(0);
	await viewport.editor.evaluate(({ layout }) => layout.animations.setState({ scale: 2 }));
	await setTime(100);
	expect(await read()).toMatchObject({ time: 50 });
	const grid = panel().getByRole("grid");
	const { x } = await positionAt("position.y", 100);
	const { y, height } = (await grid.boundingBox())!;
	await grid.evaluate((element) => element.scrollTo({ left: 300 }));
	await editor.click({ x, y: y + height - 30 });
	expect(await read()).toMatchObject({ time: 200 });

	const readScale = () => viewport.editor.evaluate(({ layout }) => [layout.animations.state.scale, devicePixelRatio, innerWidth]);
	const [, ...page] = await readScale();
	await editor.page.keyboard.down("Control");
	for (const [distance, scale] of [
		[20_000, 10],
		[-20_000, 0.1],
		[900, 1],
	] as const) {
		await editor.page.mouse.wheel(0, distance);
		await expect.poll(readScale).toEqual([scale, ...page]);
	}
	await editor.page.keyboard.up("Control");
});

test("keys are added, dragged past each other, taken along with Shift, and removed to the last", async () => {
	await editor.choose(await positionAt("position.y", 45), "Add Key Here");
	await expect.poll(readTracks).toEqual(["position.y: 0=0,30=100,45=0,60=0"]);
	await setTime(15);
	await editor.choose(await positionAt("position.y", 80), "Add Key at Tracker Position");
	await expect.poll(readTracks).toEqual(["position.y: 0=0,15=50,30=100,45=0,60=0"]);
	await editor.keys("Control+Z");
	await setTime(0);
	await editor.drag(key("position.y", 45), await positionAt("position.y", 80));
	await expect.poll(async () => (await readTracks())[0]).toMatch(/0=0,30=100,60=0,\d+=0$/);
	await editor.keys("Control+Z");
	await expect.poll(readTracks).toEqual(["position.y: 0=0,30=100,45=0,60=0"]);

	await addTrack("position.x");
	await editor.page.keyboard.down("Shift");
	await editor.drag(key("position.y", 30), await positionAt("position.y", 100));
	await editor.page.keyboard.up("Shift");
	await expect.poll(async () => (await readTracks())[1]).not.toBe("position.x: 0=0,60=0");
	const moved = (await readTracks()).map((track) => track.match(/\d+(?==)/g)!.map(Number));
	expect([moved[0]![3]! - moved[0]![1]!, moved[0]![3]]).toEqual([30, moved[1]![1]]);
	await editor.keys("Control+Z");
	await expect.poll(readTracks).toEqual(["position.y: 0=0,30=100,45=0,60=0", "position.x: 0=0,60=0"]);

	for (const frame of [0, 30, 45, 60]) {
		await editor.choose(key("position.y", frame), "Remove");
		await key("position.y", frame).waitFor({ state: "detached" });
	}
	await setTime(20);
	await editor.keys("Space");
	expect(await read()).toMatchObject({ playing: true });
	await editor.keys("Space");
	expect(await read()).toMatchObject({ playing: false, time: 20 });
	// The keys of the panel are not those of the scene.
	await editor.keys("Control+c", "Control+v", "Delete");
	await editor.keys("Control+Z");
	expect((await read()).y).toBeDefined();
	// The step before was the last key's removal, and no paste.
	await expect.poll(async () => (await readTracks())[0]).toBe("position.y: 60=0");
});

test("the prompt takes the keyboard and typed paths, and says why it refuses one", async () => {
	const add = () => panel().getByRole("button", { name: "Add Track" }).first().click();
	const search = editor.page.getByPlaceholder("Search for a property to animate...");
	const dialog = editor.page.getByRole("alertdialog");
	const readPaths = async () => (await readTracks()).map((track) => track.split(":")[0]);
	await add();
	await editor.page.keyboard.type("pos");
	expect((await editor.page.getByRole("option").allInnerTexts()).slice(0, 4)).toEqual([
		"position",
		"position.x",
		"position.y",
		"position.z",
	]);
	await editor.keys("ArrowDown", "Enter");
	await expect.poll(readPaths).toEqual(["position.y", "position.x"]);
	const give = async (path: string) => {
		await add();
		await search.fill(path);
		await dialog.getByRole("button", { name: "Continue" }).click();
	};
	await give("scaling.z");
	await expect.poll(readPaths).toEqual(["position.y", "position.x", "scaling.z"]);

	const refused: [path: string, title: string, text: string][] = [
		["material.alpha", "Property not found", 'The property to animate "material.alpha" was not found on the object.'],
		["constructor.name", "Property not found", 'The property to animate "constructor.name" was not found on the object.'],
		["position.y", "Property already animated", 'The property "position.y" is already animated and cannot be animated twice.'],
		["isVisible", "Invalid property", "Only the following types are supported:"],
		["uniqueId", "Invalid property", 'The property "uniqueId" is not animatable.'],
	];
	for (const [path, title, text] of refused) {
		await give(path);
		const alert = editor.page.getByRole("alertdialog", { name: title });
		await alert.getByText(text).waitFor();
		await alert.getByRole("button", { name: "Continue" }).click();
		await dialog.waitFor({ state: "detached" });
	}
	await give("");
	await add();
	await search.fill("scaling.x");
	await dialog.getByRole("button", { name: "Cancel" }).click();
	await dialog.waitFor({ state: "detached" });
	expect(await readPaths()).toEqual(["position.y", "position.x", "scaling.z"]);

	await row("position.x").getByText("position.x").hover();
	await row("position.x").getByRole("button", { name: "Remove Track" }).click();
	await expect.poll(readPaths).toEqual(["position.y", "scaling.z"]);
	await editor.keys("Control+Z");
	await expect.poll(readPaths).toEqual(["position.y", "position.x", "scaling.z"]);
});

test("a key opens with its fields, and each edit shows at once", async () => {
	await setTime(10);
	expect((await read()).y).toBeCloseTo(33.3, 1);
	await key("position.y", 30).click();
	const fields = panel().getByRole("complementary", { name: "Key" });
	await editor.type(fields.getByLabel("Value"), "60");
	await expect.poll(async () => (await read()).y).toBeCloseTo(20);
	await fields.getByRole("switch", { name: "In Tangents" }).click();
	await expect.poll(async () => (await read()).y).not.toBeCloseTo(20);
	await editor.keys("Control+Z");
	await expect.poll(async () => (await read()).y).toBeCloseTo(20);
	await editor.type(fields.getByLabel("Frame"), "-1");
	expect((await readTracks())[0]).toContain("30=60");
	await editor.type(fields.getByLabel("Frame"), "72.5");
	await expect.poll(readTracks).toEqual(["position.y: 0=0,60=0,72.5=60"]);
	await editor.keys("Control+Z", "Control+Z");
	await expect.poll(readTracks).toEqual(["position.y: 0=0,30=100,60=0"]);
	await setTime(100);
	await expect.poll(() => fields.getByLabel("Frame").count()).toBe(0);

	// Two clicks go to its frame, also where the fields slide in between them.
	const { width } = (await panel().getByRole("grid").boundingBox())!;
	const scale = Math.floor((width - 300) / 60);
	await panel().getByRole("slider", { name: "Zoom" }).fill(String(scale));
	const last = await positionAt("position.y", scale * 60);
	await editor.doubleClick(last);
	expect((await read()).time).toBe(60);
	// They are still sliding out.
	await setTime(100);
	await editor.doubleClick(last);
	expect((await read()).time).toBe(60);
});

test("the keys stay in view when one zooms with the time far behind them", async () => {
	const grid = panel().getByRole("grid");
	await setTime(400);
	await panel().getByRole("slider", { name: "Zoom" }).fill("5");
	const left = async (frame: number) => (await key("position.y", frame).boundingBox())!.x;
	await expect.poll(async () => (await left(60)) - (await left(0))).toBeCloseTo(300, 0);
	expect(await grid.evaluate((element) => element.scrollLeft)).toBe(0);
	await setTime(60);
});

/** What is moved, and by what it is changed half way. */
const moved: [object: string, path: string, change: number | Record<string, number>][] = [
	["New Box", "position", { x: 100 }],
	["New Box", "visibility", 0],
	["New Box", "material.windDirection", { x: 1, y: 0 }],
	["letter", "rotationQuaternion", { y: 1, w: 0 }],
	["Sun", "diffuse", { r: 0, g: 0 }],
	["Scene", "clearColor", { r: 1, g: 0, b: 0 }],
];

test("every type of value moves the picture, and an imported sail turns by a full circle", async () => {
	const { projectFolder, page } = editor;
	const red = await sharp({ create: { width: 8, height: 8, channels: 3, background: "red" } })
		.png()
		.toBuffer();
	writeFileSync(join(projectFolder, "assets/letter.glb"), letterAsGlb(red));
	await viewport.dropAssets([150, 0, 0], join(projectFolder, "assets/letter.glb"));
	await editor.page.getByRole("treeitem", { name: "letter.glb", exact: true, selected: true }).waitFor();
	await show("New Box");
	await editor.click("Create Material");
	await page.getByRole("menuitem", { name: "Materials Library" }).click();
	await editor.click("Water Material");
	// Neither gizmo nor outline. The water doesn't move.
	await viewport.editor.evaluate(({ layout: { graph, preview } }) => {
		graph.setSelectedNode(preview.scene!);
		preview.gizmo.setAttachedObject(null);
		Object.assign(preview.scene!.getMeshByName("New Box")!.material!, { waveHeight: 2, waveCount: 4, waveSpeed: 0, windForce: 0 });
	});

	const look = async () => {
		await viewport.drawn();
		const picture = await page.getByTestId("preview").locator("canvas").first().screenshot(withoutToolbar);
		return sharp(picture).removeAlpha().resize(160, 100, { fit: "fill" }).raw().toBuffer();
	};
	const compare = (one: Buffer, other: Buffer) => one.reduce((most, value, index) => Math.max(most, Math.abs(value - other[index]!)), 0);
	/** Frames come some time after a change. Answers how much the last one differs from an earlier one. */
	const compareWhen = async (previous: Buffer, isDone: (difference: number) => boolean) => {
		const end = Date.now() + 30_000;
		let difference: number;
		do {
			difference = compare(previous, await look());
		} while (!isDone(difference) && Date.now() < end);
		return difference;
	};
	const still: string[] = [];
	for (const [object, path, change] of moved) {
		if (object !== "New Box") {
			// On a slow machine its water mirrors what has changed some time later.
			await viewport.editor.evaluate(({ layout: { preview } }) => {
				preview.scene!.getMeshByName("New Box")!.isVisible = false;
			});
		}
		await show(object);
		await addTrack(path);
		await setTime(30);
		await viewport.editor.evaluate(
			({ layout: { animations } }, [path, change]) => {
				const names = (path as string).split(".");
				const name = names.pop()!;
				const owner = names.reduce(
					(owner, name) => owner[name] as never,
					animations.state.animatable as unknown as Record<string, unknown>,
				);
				typeof change === "number" ? (owner[name] = change) : Object.assign(owner[name] as object, change);
			},
			[path, change] as const,
		);
		await addKeys();
		await setTime(0);
		let first = await look();
		while ((await compareWhen(first, () => true)) > 5) {
			first = await look();
		}
		await setTime(30);
		const half = await compareWhen(first, (difference) => difference >= 15);
		await setTime(0);
		const again = await compareWhen(first, (difference) => difference <= 5);
		if (half < 15 || again > 5) {
			still.push(`${path}: ${half} half way, ${again} back at the start`);
		}
	}
	expect(still).toEqual([]);

	await show("letter");
	await addTrack("rotation.y");
	await key("rotation.y", 60).click();
	const value = panel().getByRole("complementary", { name: "Key" }).getByLabel("Value");
	await editor.type(value, String(Number(await value.inputValue()) + 360));
	const readSide = () =>
		viewport.editor.evaluate(({ layout: { animations } }) => {
			const { m } = (animations.state.animatable as unknown as Mesh).computeWorldMatrix(true);
			const length = Math.hypot(m[0]!, m[2]!);
			return [m[0]! / length, m[2]! / length] as const;
		});
	await setTime(0);
	const [x, z] = await readSide();
	const angles: number[] = [];
	for (const frame of [15, 30, 45, 60]) {
		await setTime(frame);
		const side = await readSide();
		angles.push(Math.round(x * side[0] + z * side[1]), Math.round(x * side[1] - z * side[0]));
	}
	expect(angles.map(Math.abs)).toEqual([0, 1, 1, 0, 0, 1, 1, 0]);
	expect([angles[2], angles[6]]).toEqual([-1, 1]);
	expect(angles[1]).toBe(-angles[5]!);
});

test("tracks of locked objects and of linked scenes are shown and played, and the panel says why they stay as they are", async () => {
	const seesPlaying = async (notice: string) => {
		await panel().getByText(notice).waitFor();
		expect(await panel().getByRole("button", { name: "Add Track" }).isDisabled()).toBe(true);
		const readHeight = () =>
			viewport.editor.evaluate(({ layout: { animations } }) => (animations.state.animatable as unknown as Mesh).position.y);
		// It is up for less than a second, which a busy machine misses from outside.
		const rises = viewport.editor.evaluate(
			({ layout: { animations, preview } }) =>
				new Promise<void>((resolve) => {
					const { position } = animations.state.animatable as unknown as Mesh;
					const { onEndFrameObservable } = preview.engine!;
					const observer = onEndFrameObservable.add(() => {
						if (position.y > 10) {
							onEndFrameObservable.remove(observer);
							resolve();
						}
					});
				}),
		);
		await editor.click("Play Animations");
		await rises;
		await editor.click("Stop Animations");
		expect(await readHeight()).toBe(0);
	};
	await editor.saveWithGame();
	const scene = join(editor.projectFolder, "assets/main.scene");
	const part = join(editor.projectFolder, "assets/part.scene");
	cpSync(scene, part, { recursive: true });
	const box = editor.page.getByRole("treeitem", { name: "New Box", exact: true });
	await editor.choose(box, "Locked");
	await seesPlaying("Object is locked and cannot be edited.");
	await editor.choose(box, "Locked");

	await viewport.dropAssets([0, 0, 0], part);
	const link = editor.page.getByRole("treeitem", { name: "part.scene", exact: true });
	// It is selected once all of it is there.
	await editor.page.getByRole("treeitem", { name: "part.scene", exact: true, selected: true }).waitFor();
	await viewport.editor.evaluate(({ layout: { inspector, preview } }) => {
		inspector.setEditedObject(preview.scene!.meshes.findLast(({ name }) => name === "New Box"));
	});
	await seesPlaying("Object belongs to a linked scene and cannot be edited here.");
	await link.click();
	await editor.keys("Delete");
	await link.waitFor({ state: "detached" });
});

test("whatever interrupts a playback finds the box in its place", async () => {
	const interruptions: Record<string, () => Promise<unknown>> = {
		"another selection": () => editor.select("Scene"),
		"experimental features": async () => {
			await setExperimental(false);
			await setExperimental(true);
		},
		removal: async () => {
			await editor.click(editor.page.getByRole("treeitem", { name: "New Box" }));
			await editor.keys("Delete");
			await expect.poll(async () => (await read()).y).toBeUndefined();
			await editor.keys("Control+Z");
		},
		save: () => editor.save(),
	};
	for (const [name, interrupt] of Object.entries(interruptions)) {
		await editor.select("New Box");
		await setTime(15);
		await editor.click("Play Animations");
		await expect.poll(async () => (await read()).time).toBeGreaterThan(20);
		await interrupt();
		expect([name, await read()]).toEqual([name, expect.objectContaining({ y: 50, playing: false })]);
	}
	const folder = join(editor.projectFolder, "assets/main.scene/meshes");
	const saved = readdirSync(folder).map((file) => JSON.parse(readFileSync(join(folder, file), "utf8")).meshes[0]);
	expect(saved.find(({ name }) => name === "New Box")).toMatchObject({
		position: [0, 50, 0],
		animations: [{ targetProperty: "position.y" }],
	});
});

test("tracks go into a file and onto another mesh; a bad file adds nothing", async () => {
	const { dialogs } = editor.application;
	const file = join(editor.projectFolder, "rise.animations");
	const save = async (path: string) => {
		const asked = dialogs.answerNext(path);
		await editor.click(panel().getByRole("menuitem", { name: "File" }), "Save Animations As...");
		await asked;
	};
	const load = async (path: string) => {
		const asked = dialogs.answerNext(path);
		await editor.click(panel().getByRole("menuitem", { name: "File" }), "Load Animations From...");
		await asked;
	};
	await save(file);
	await editor.sees("Animations exported successfully.");
	const text = readFileSync(file, "utf8");
	expect(text).toMatch(/^\[\n {4}\{\n {8}"name": "position.y"/);

	await load(file);
	await expect.poll(async () => (await readTracks()).length).toBe(2);
	await show("Sphere");
	await load(file);
	await expect.poll(async () => (await readTracks()).length).toBe(1);
	await setTime(30);
	expect((await viewport.read("Sphere", "position"))[1]).toBe(100);
	await setTime(0);
	await show("New Box");
	// Nobody may write there.
	await save("/proc/rise.animations");
	await editor.page.locator("[data-sonner-toast]").getByText("were not exported").first().waitFor();

	const bad = join(editor.projectFolder, "bad.animations");
	for (const content of ["{", "{}", JSON.stringify([JSON.parse(text)[0], { ...JSON.parse(text)[0], keys: [{ frame: 0, value: [1] }] }])]) {
		writeFileSync(bad, content);
		await load(bad);
		await editor.page.locator("[data-sonner-toast]").getByText("were not imported").first().waitFor();
		expect(await readTracks()).toHaveLength(2);
	}
});

/** The box rotates by one radian a frame, and says again and again how far it has come in a second. */
const script = `
import type { Mesh } from "@korvale/core";
export default class {
	constructor(private readonly box: Mesh) {}
	private start: { time: number; turn: number } | null = null;
	onStart() { this.box.getScene().beginAnimation(this.box, 0, 60, true); }
	onUpdate() {
		const now = { time: performance.now(), turn: this.box.rotation.y };
		if (now.turn === 0) {
			return; // the game waits for its first frame
		}
		this.start ??= now;
		const seconds = (now.time - this.start.time) / 1000;
		if (seconds > 2) {
			console.log("pace", Math.round((now.turn - this.start.turn) / seconds));
			this.start = now;
		}
	}
}`;

test("a script plays the same in a game, where tracks are shown and played, and none can be added", async () => {
	await addTrack("rotation.y");
	await key("rotation.y", 60).click();
	// Long enough for a machine that draws a frame now and then.
	const fields = panel().getByRole("complementary", { name: "Key" });
	await editor.type(fields.getByLabel("Value"), String((600 * 180) / Math.PI));
	await editor.type(fields.getByLabel("Frame"), "600");
	await setTime(0);
	const path = join(editor.projectFolder, "src/rise.ts");
	mkdirSync(dirname(path), { recursive: true });
	writeFileSync(path, script);
	await editor.drop("Drag'n'drop a script here", "assets", path);
	const play = editor.page.getByRole("button", { name: "Play", exact: true }).filter({ hasText: "Play" });
	await expect.poll(() => play.isEnabled(), { timeout: 60_000 }).toBe(true);

	const pace = await viewport.editor.evaluate(
		({ layout: { animations } }) =>
			new Promise<number>((resolve) => {
				const seen: { now: number; time: number }[] = [];
				const observer = animations.onTimeChanged.add((time) => {
					seen.push({ now: performance.now(), time });
					if (time > 120) {
						animations.onTimeChanged.remove(observer);
						const [first, last] = [seen[0]!, seen.at(-1)!];
						resolve(((last.time - first.time) / (last.now - first.now)) * 1000);
					}
				});
				animations.play();
			}),
	);
	expect([pace > 45, pace < 75]).toEqual([true, true]);
	await editor.keys("Control+B");
	await editor.page.getByTestId("play-cover").waitFor({ timeout: 60_000 });
	await editor.page.getByTestId("play-cover").waitFor({ state: "detached", timeout: 60_000 });
	const readGame = () => viewport.editor.evaluate(({ layout }) => layout.preview.play!.scene!.getMeshByName("New Box")!.position.y);
	await expect.poll(readGame).toBeGreaterThan(50);
	await expect.poll(readGame).toBeLessThan(50);
	// A frame that comes late spoils a measurement, never all of them.
	const keepsPace = (lines: string) => [...lines.matchAll(/pace (\d+)/g)].some(([, pace]) => Math.abs(Number(pace) - 60) < 15);
	const console = editor.page.getByTestId("console");
	await expect.poll(async () => keepsPace((await console.textContent())!)).toBe(true);

	// The console has come to the front, and the tree is back at its first rows.
	await editor.click("Animations");
	await viewport.editor.evaluate(({ layout: { inspector, preview } }) => {
		inspector.setEditedObject(preview.play!.scene!.getMeshByName("New Box"));
	});
	await row("position.y").waitFor();
	expect(await panel().getByRole("button", { name: "Add Track" }).isDisabled()).toBe(true);
	await setTime(30);
	await expect.poll(readGame).toBe(100);
	await editor.click("Play Animations");
	await expect.poll(readGame).toBeLessThan(50);
	const stop = editor.page.getByTestId("preview-toolbar").getByRole("button", { name: "Stop", exact: true });
	await editor.click(stop);
	await stop.waitFor({ state: "detached" });
	await expect.poll(read).toMatchObject({ y: 0, playing: false });
	await row("position.y").waitFor();
	expect(await panel().getByRole("button", { name: "Add Track" }).isDisabled()).toBe(false);

	const game = await openExportedGame(editor, { width: 320, height: 200 });
	try {
		await expect.poll(() => keepsPace(game.said.join("\n"))).toBe(true);
	} finally {
		await game.close();
	}
});

test("another scene ends what plays, and nothing has failed unseen", async () => {
	await key("position.y", 30).click();
	const fields = panel().getByRole("complementary", { name: "Key" }).getByLabel("Frame");
	await fields.waitFor();
	await editor.click("Play Animations");
	await expect.poll(async () => (await read()).time).toBeGreaterThan(5);
	await viewport.reset();
	await expect.poll(async () => (await read()).playing).toBe(false);
	await panel().getByText("No object selected.").waitFor();
	await expect.poll(() => fields.count()).toBe(0);
	await viewport.drawn();
	expect(editor.application.output).not.toContain("Page error");
});
