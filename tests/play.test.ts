/*
 * Plays games inside the editor and checks what they show, reach and leave behind. One window
 * serves the tests: the sphere of its scene carries "src/first.ts", and a test writes that script,
 * starts the game, watches console, inspector or engine, and ends it. The tests run in order on
 * the same project, so many of them undo their edits or write files back. A game has its own page
 * in an iframe but draws with the editor's engine, which is why scenes, views and render loops are
 * compared before and after. The last test closes the window.
 */
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { dirname, join } from "node:path";
import type { ArcRotateCamera, PlainRecord } from "korvale";
import sharp from "sharp";
import { afterEach, beforeAll, expect, onTestFinished, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import { openExportedGame } from "./support/exported-game.ts";
import { Viewport, withoutToolbar } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let viewport: Viewport;

/**
 * The folder is looked up at each call, since the editor is opened only after this line has run.
 */
const pathOf = (name: string) => join(editor.projectFolder, name);

/**
 * Missing folders are made on the way. The full path comes back, so that a call can be handed
 * straight to a drop.
 */
function write(name: string, content: string): string {
	mkdirSync(dirname(pathOf(name)), { recursive: true });
	writeFileSync(pathOf(name), content);
	return pathOf(name);
}

/** What the files of the scene hold, by their names. Its preview image is written anew by each save. */
function digestScene(): Record<string, string> {
	const entries = readdirSync(pathOf("assets/main.scene"), { recursive: true, withFileTypes: true });
	// The keys are full paths, so a file that was added or has gone makes two digests differ just
	// as changed content does.
	const files = entries
		.filter((entry) => entry.isFile() && entry.name !== "preview.png")
		.map(({ parentPath, name }) => join(parentPath, name));
	return Object.fromEntries(files.map((file) => [file, createHash("md5").update(readFileSync(file)).digest("hex")]));
}

/** That of the toolbar: those in the list of animation groups show only an icon. */
const play = () => editor.page.getByRole("button", { name: "Play", exact: true }).filter({ hasText: "Play" });
/** Those of animation groups, which the inspector may list, come after it. */
const stop = () => editor.page.getByRole("button", { name: "Stop", exact: true }).first();

/** The page of the game, over the viewport. */
const inGame = () => editor.page.frameLocator('[data-testid="preview"] iframe');

/** Waits until the game can be seen. */
async function seesGame() {
	await stop().waitFor();
	await editor.page.getByTestId("play-cover").waitFor({ state: "detached", timeout: 60_000 });
	// A game that fails while it loads also loses its cover. Asking for the button a second time
	// tells such an end from a game that runs.
	await stop().waitFor();
}

const inspector = () => editor.page.getByTestId("inspector");

async function giveBody(name: string) {
	await editor.select(name);
	// The inspector may still show the previous object for a moment. Waiting for the name in its
	// field keeps the switch of that one from being turned.
	await inspector().locator(`input[aria-label="Name"][value="${name}"]`).waitFor();
	const section = editor.page.locator("section").filter({ has: editor.page.getByRole("button", { name: "Physics", exact: true }) });
	await section.getByRole("switch", { name: "Enabled" }).setChecked(true);
}

/**
 * The text is logged when the game starts, the height once, in frame 90. Rounding hides the small
 * differences that physics leaves when a body comes to rest.
 */
const game = (message: string) => `
import type { Mesh } from "@korvale/core";
export default class {
	constructor(private readonly mesh: Mesh) {}
	frames = 0;
	onStart() { console.log("${message}"); }
	onUpdate() {
		this.frames++;
		if (this.frames === 90) console.log("height", Math.round(this.mesh.getAbsolutePosition().y));
	}
}`;

/** A sphere that falls onto the ground, with the script "src/first.ts". Each test writes that script anew. */
beforeAll(async () => {
	editor = await openFixture("every-kind", { trust: true });
	viewport = await Viewport.of(editor);
	await editor.sees("Scene loaded and editor is ready.");
	await giveBody("Ground");
	// The ground would otherwise be moved by gravity like the sphere, and nothing would be there
	// to land on.
	await editor.click(inspector().getByLabel("Motion Type"));
	await editor.click(editor.page.getByRole("option", { name: "Static", exact: true }));
	await giveBody("Sphere");
	// An empty file is enough to attach the script. Later tests change its content and leave the
	// attachment as it is.
	await editor.drop("Drag'n'drop a script here", "assets", write("src/first.ts", ""));
	await editor.save();
	// With the project's packages.
	await play().and(editor.page.locator(":enabled")).waitFor({ timeout: 60_000 });
}, 120_000);

/** The game of a test that fails would go on into the next one. */
afterEach(async () => {
	// The last test closes the window itself, and a closed page can't be asked for anything.
	// Otherwise the stop is sent whether or not a game is running.
	if (!editor.page.isClosed()) {
		await viewport.editor.evaluate(({ layout }) => layout.preview.play!.stop());
	}
});

const lines = (text: string | RegExp) => editor.page.getByTestId("console").getByText(text);

/**
 * The button stays disabled until the project can be played, hence the long wait before the click.
 * Tests whose game ends at once can't use this helper, as it waits for a game that stays.
 */
async function startGame() {
	await expect.poll(() => play().isEnabled(), { timeout: 60_000 }).toBe(true);
	await play().click();
	await seesGame();
}

async function endGame() {
	await stop().click();
	await play().waitFor();
	// A frame later the panels have back what was in them before.
	await viewport.drawn(1);
}

/** An image in a few colours, for a comparison that no single pixel decides. */
const blur = async (picture: Buffer, width = 16, height = 8) => [
	...(await sharp(picture).removeAlpha().resize(width, height, { fit: "fill" }).raw().toBuffer()),
];

test("a game looks as its scene does in the editor, from the same camera", async () => {
	const canvas = editor.page.getByTestId("preview").locator("canvas").first();
	const look = async () => blur(await canvas.screenshot(withoutToolbar), 64, 32);
	// The largest difference of a single colour value decides: for 10, 20 and 12, 90 it is 70. One
	// wrong patch can't be hidden by the rest of the picture, as it would be in an average.
	const compare = (one: number[], other: number[]) => Math.max(...one.map((value, index) => Math.abs(value - other[index]!)));
	/** Frames come some time after a change. */
	const lookWhenStill = async (previous?: number[]) => {
		// The view counts as still when two looks, ten frames apart, differ by less than 2. With a
		// previous picture given, it must also differ from that one by more than 50 somewhere, or
		// the old view, still standing just after a change, would be taken for the new one.
		let last: number[] | undefined;
		const isStill = async () => {
			await viewport.drawn(10);
			const now = await look();
			const isSame = last !== undefined && compare(now, last) < 2;
			last = now;
			return isSame && (!previous || compare(now, previous) > 50);
		};
		await expect.poll(isStill).toBe(true);
		return last!; // looked at least twice
	};
	// Without what lies over the view while a scene is edited, and what moves by itself. Games begin below the toolbar.
	const style = await editor.page.addStyleTag({
		content: `[data-testid=preview] > :not(:has(canvas)) { display: none !important; }
			[data-testid=preview] iframe { top: 0; height: 100%; }`,
	});
	// Switches the scene between two states: still and seen through "Orbit" from a distance of 900
	// for the comparison, or as the following tests need it. What moves by itself would make the
	// two pictures differ by chance.
	const prepare = (isCompared: boolean) =>
		viewport.editor.evaluate(({ layout: { preview } }, isCompared) => {
			const scene = preview.scene!;
			const camera = scene.getCameraByName("Orbit") as ArcRotateCamera;
			for (const { name, physicsAggregate } of scene.meshes) {
				physicsAggregate?.body.setMotionType(isCompared || name === "Ground" ? 0 : 2); // static, or dynamic
			}
			// The mark is read when the scene is written for the game. It keeps the fire out of
			// the game while the pictures are compared, and is taken back with the rest.
			scene.getNodeByName("Campfire")!.metadata = { doNotSerialize: isCompared };
			for (const system of scene.particleSystems) {
				system.stop();
				system.reset();
			}
			camera.radius = isCompared ? 900 : 300;
			// Games begin with the last one of the scene.
			preview.switchToCamera(isCompared ? camera : scene.getCameraByName("Camera")!);
			// The way back goes by "Camera", so that this one and not "Orbit" is what the next
			// game begins with; then the editor's own camera takes the view again.
			if (!isCompared) {
				preview.switchToCamera(preview.camera!);
			}
			isCompared ? preview.axis!.stop() : void preview.axis!.start();
		}, isCompared);
	await editor.select("Scene");
	await prepare(false);
	const before = await lookWhenStill();
	await prepare(true);
	// The window is shared, so the end of the game, the old state of the scene and the removal of
	// the added style have to happen even if the comparison fails.
	try {
		const edited = await lookWhenStill(before);
		await startGame();
		// The game is drawn anew, so a small difference is allowed. The limit of 12 is far below
		// the 50 by which two different views are told apart.
		await expect.poll(async () => compare(await look(), edited)).toBeLessThan(12);
	} finally {
		await viewport.editor.evaluate(({ layout }) => layout.preview.play!.stop());
		await prepare(false);
		await style.evaluate((element) => (element as Element).remove());
	}
});

test("a first game is played and stopped, and leaves the scene as it was", async () => {
	write("src/first.ts", game("hello"));
	await editor.save();
	const saved = digestScene();
	await editor.select("Sphere");
	await editor.type(inspector().getByLabel("Position y"), "300"); // not saved, but in the game

	await startGame();
	await editor.sees("[LOG] hello");
	await editor.sees(/\[LOG\] height/);
	// From a height of 300 the sphere has come to rest at 50 within 90 frames. Reading the text
	// demands a single such line, so a script that ran twice would fail here.
	expect(await lines("[LOG] height").textContent()).toBe("[LOG] height 50");
	const warning = inspector().getByText("changes are not saved and will be lost on stop");
	await warning.waitFor();
	await endGame();
	await warning.waitFor({ state: "detached" });
	// The height of 300 was in the game but not in the files: playing a scene doesn't save it.
	expect(digestScene()).toEqual(saved);
	await expect.poll(() => inspector().getByLabel("Position y").inputValue()).toBe("300");
	// The step made before the game is still the last one to undo, and goes from 300 back to 0.
	// Saving after it must write the same bytes as before.
	await editor.keys("Control+Z");
	await expect.poll(() => inspector().getByLabel("Position y").inputValue()).toBe("0");
	await editor.save();
	expect(digestScene()).toEqual(saved);
});

test("what is looked up while a game runs is the game's, and the work of before is at hand afterwards", async () => {
	const { page } = editor;
	const warning = inspector().getByText("changes are not saved and will be lost on stop");
	const isEdited = (name: string) => inspector().locator(`input[aria-label="Name"][value="${name}"]`).waitFor();
	write(
		"src/first.ts",
		`import { visibleAsNumber } from "korvale-editor-tools";
		export default class { @visibleAsNumber("Speed") speed = 3; }`,
	);
	await editor.select("Sphere");
	const speed = inspector().getByLabel("Speed");
	// A disabled field refuses the focus. Asking for the active element right after therefore
	// tells whether the field takes input, first in the edited scene and later in the game.
	const takesKeys = () =>
		speed.evaluate((field) => {
			(field as HTMLElement).focus();
			return field === document.activeElement;
		});
	expect(await takesKeys()).toBe(true);
	await editor.save();
	const saved = digestScene();
	// Looking at this camera opens a small preview of what it sees. The same preview has to be
	// back once the game has ended.
	await editor.select("Orbit");
	await page.getByTestId("camera-preview").waitFor();
	await startGame();

	await editor.keys("Control+P");
	await page.getByPlaceholder("Type a command or search...").fill("Sphere");
	await page.getByRole("option", { name: "Sphere", exact: true }).click();
	await isEdited("Sphere");
	await warning.waitFor();
	// This goes to the sphere of the game. The digest at the end shows that the 77 hasn't reached
	// the edited one, although a save follows.
	await editor.type(inspector().getByLabel("Position x"), "77");
	await inspector().getByText("The game read its scripts and their values").waitFor();
	expect(await takesKeys()).toBe(false);
	await editor.click("Preview", "Edit Camera");
	await isEdited("Camera");
	await warning.waitFor();
	await editor.select("Orbit");
	await endGame();
	await page.getByTestId("camera-preview").waitFor();
	await editor.save();
	expect(digestScene()).toEqual(saved);
});

test("what is being typed or dragged when a game begins or ends is a step of the scene, or none", async () => {
	const x = inspector().getByLabel("Position x");
	// Each value stands for exactly one undo. Called with "11" and the first value, it asks that
	// two steps lead back, in this order.
	const undoTo = async (...expected: string[]) => {
		for (const value of expected) {
			await editor.keys("Control+Z");
			await expect.poll(() => x.inputValue()).toBe(value);
		}
	};
	await editor.select("Sphere");
	const before = await x.inputValue();
	await editor.type(x, "11");
	await play().click();
	// Filling a field doesn't finish the input, so 22 is still being typed when the game takes
	// over the inspector. It has to come back when the game ends, while the 33 typed into the
	// game's sphere has to vanish.
	await x.fill("22"); // while the game is prepared
	await seesGame();
	await editor.select("Sphere");
	await inspector().getByText("changes are not saved and will be lost on stop").waitFor();
	await x.fill("33");
	await viewport.editor.evaluate(({ layout }) => layout.preview.play!.stop()); // an agent does, or a mistake of the game
	await expect.poll(() => x.inputValue()).toBe("22");
	await editor.select("Sphere"); // out of the field
	// The steps were first value, 11, 22. Undoing gives 11 and then the first value; a step left
	// by the game would appear in between.
	await undoTo("11", before);

	const { mouse } = editor.page;
	const field = (await x.boundingBox())!;
	await mouse.move(field.x + 9, field.y + 9);
	// The button is pressed before the game begins and let go while it runs. The drag must neither
	// be lost nor leave more than one step, so a single undo has to restore the first value.
	await mouse.down();
	await mouse.move(field.x + 99, field.y + 9, { steps: 9 });
	await viewport.editor.evaluate(({ layout }) => layout.preview.play!.play());
	await seesGame();
	await mouse.up();
	await endGame();
	expect(await x.inputValue()).not.toBe(before);
	await undoTo(before);
});

test("users keep the keyboard while their agent starts a game; when they start it themselves, the game gets it", async () => {
	const { page } = editor;
	const search = page.getByTestId("graph").getByPlaceholder("Search...");
	const isInGame = () => page.evaluate(() => document.activeElement?.matches('[data-testid="preview"] iframe'));
	await search.focus();
	// A start by a call mustn't take the focus away: what is typed next has to land in the search
	// field, not in the game.
	await viewport.editor.evaluate(({ layout }) => layout.preview.play!.play()); // as the agent's tool does
	await seesGame();
	await page.keyboard.insertText("wood");
	await expect.poll(() => search.inputValue()).toBe("wood");
	const browser = new AssetsBrowser(editor);
	await editor.click("Assets Browser");
	await browser.browse("assets");
	await browser.cell("wood.png").click();
	// The shortcut is pressed by the user, so this time the focus has to end in the iframe of the
	// game.
	await editor.keys("Control+B");
	await seesGame();
	await expect.poll(isInGame).toBe(true);
	await editor.keys("Control+P");
	await page.getByPlaceholder("Type a command or search...").waitFor();
	// The palette takes the focus while it is open. Closing it has to hand the keyboard back to
	// the game and not to the editor's page.
	await editor.keys("Escape");
	await expect.poll(isInGame).toBe(true);
	await page.waitForFunction(() => document.documentElement.hasAttribute("data-keys-mean-scene"));
	await endGame();
	await search.fill("");
});

/** As shooters do, which move their player themselves. */
const ownKeys = `
import type { Mesh } from "@korvale/core";
export function onStart(mesh: Mesh) {
	mesh.getScene().activeCamera!.inputs.clear();
	addEventListener("keydown", ({ key }) => console.log("pressed", key));
	addEventListener("keyup", ({ key }) => console.log("released", key));
}`;

test("a game whose camera takes no keys gets them without a click, also when it begins anew", async () => {
	write("src/first.ts", ownKeys);
	await startGame();
	await editor.keys("w");
	await editor.sees("[LOG] pressed w");
	await editor.click("Restart");
	await seesGame();
	await editor.page.keyboard.down("x");
	await editor.sees("[LOG] pressed x");
	// The click moves the focus out of the game while x is held down, so the key is released in
	// the editor's page. The game has to hear of it all the same, or a player who was walking
	// would walk on for ever.
	await editor.page.getByLabel("Search properties").click();
	await editor.page.keyboard.up("x");
	await editor.sees("[LOG] released x");
	await endGame();
});

/**
 * The script changes scenes by itself: a frame after the start it draws a second scene and
 * disposes the one it belongs to. The new loop comes first, so that the game doesn't stand without
 * anything to draw.
 */
const secondLevel = `
import { FreeCamera, type Mesh, MeshBuilder, Scene, Vector3 } from "@korvale/core";
export default class {
	constructor(private readonly mesh: Mesh) {}
	onStart() {
		const first = this.mesh.getScene();
		const engine = first.getEngine();
		requestAnimationFrame(() => {
			const second = new Scene(engine);
			new FreeCamera("Lookout", new Vector3(0, 0, -500), second);
			MeshBuilder.CreateBox("Treasure", { size: 100 }, second);
			engine.runRenderLoop(() => second.render());
			first.dispose();
			console.log("second level");
		});
	}
}`;

test("tree and inspector follow a game into its next scene, and it begins anew also under another name", async () => {
	write("src/first.ts", secondLevel);
	await startGame();
	await editor.select("Treasure");
	// The picture is read before the save, which happens while "Treasure" is on show. It must be
	// the same bytes afterwards, under the new name of the scene too.
	const preview = readFileSync(pathOf("assets/main.scene/preview.png"));
	await editor.save();
	const browser = new AssetsBrowser(editor);
	await editor.click("Assets Browser");
	await browser.browse("assets");
	await browser.rename("main.scene", "harbour.scene");
	await browser.cell("harbour.scene").waitFor();
	// The renaming has been carried through once the exported file with the old name is gone. A
	// restart before that could still find it.
	await expect.poll(() => existsSync(pathOf("public/scene/main.korvale"))).toBe(false);
	await editor.click("Restart");
	await expect.poll(() => lines("[LOG] second level").count()).toBe(2);
	await editor.select("Treasure");
	// It goes on showing the edited scene.
	expect(preview.equals(readFileSync(pathOf("assets/harbour.scene/preview.png")))).toBe(true);
	await endGame();
	await editor.click("Assets Browser");
	// The name is given back because later tests read the files of "main.scene".
	await browser.rename("harbour.scene", "main.scene");
	await browser.cell("main.scene").waitFor();
	await editor.save();
});

/** Boxes one behind the other, the last one in front. Each is black until its large green texture has come. */
const textured = `
import { type Mesh, MeshBuilder, RawTexture, StandardMaterial } from "@korvale/core";
const green = new Uint8Array(2048 * 2048 * 4).map((_, index) => (index % 2 ? 255 : 0));
export default class {
	constructor(private readonly mesh: Mesh) {}
	onStart() {
		const scene = this.mesh.getScene();
		const camera = scene.activeCamera!;
		for (let distance = 120; distance > 40; distance -= 10) {
			const box = MeshBuilder.CreateBox("box", { size: 40 }, scene);
			box.position = camera.globalPosition.add(camera.getForwardRay().direction.scale(distance));
			const material = new StandardMaterial("green", scene);
			material.disableLighting = true;
			material.diffuseColor.set(0, 0, 0);
			material.emissiveTexture = new RawTexture(green, 2048, 2048, scene);
			box.material = material;
		}
	}
}`;

test("a game's cover stays until the game is seen with all its textures", async () => {
	write("src/first.ts", textured);
	// This runs beside the start of the game and isn't awaited here, since it has to be watching
	// before the cover appears. It ends with the colour of the middle pixel at the moment when the
	// cover goes.
	const middle = viewport.editor.evaluate(
		({ layout: { preview } }) =>
			new Promise<number[]>((resolve) => {
				const engine = preview.engine!;
				// Another view is drawn in the same frames.
				const { target } = engine.registerView(document.createElement("canvas"), preview.camera);
				const copy = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true })!;
				let { frameCount } = engine.renderer!;
				let isCovered = false;
				// The canvas can only be read in the frame that draws it.
				const observer = engine.onEndFrameObservable.add(({ renderer }) => {
					// The end of a frame is reported also when nothing new was drawn. The canvas
					// would then be read empty, so the pixel is copied only if the renderer's
					// count has moved.
					if (renderer!.frameCount !== frameCount) {
						frameCount = renderer!.frameCount;
						const canvas = engine.getRenderingCanvas()!; // the game's
						const { width, height } = canvas;
						// One pixel from the middle goes into a canvas of a single pixel, which
						// can be read at any later time.
						copy.drawImage(canvas, width / 2, height / 2, 1, 1, 0, 0, 1, 1);
					}
				});
				const changes = new MutationObserver(() => {
					// There is no cover at first, so its absence alone means nothing. What counts
					// is the change from covered to uncovered; the observers and the extra view
					// are then removed, so that the shared engine is left as it was.
					const wasCovered = isCovered;
					isCovered = document.querySelector('[data-testid="play-cover"]') !== null;
					if (wasCovered && !isCovered) {
						changes.disconnect();
						engine.onEndFrameObservable.remove(observer);
						engine.unregisterView(target);
						resolve([...copy.getImageData(0, 0, 1, 1).data]);
					}
				});
				changes.observe(document.body, { childList: true, subtree: true });
			}),
	);
	await startGame();
	const [red, green] = await middle;
	// In the texture every odd byte is 255 and every even one 0, so a pixel is 0, 255, 0, 255:
	// opaque green, with a difference of 255. A box that is still black gives 0.
	expect(green! - red!).toBeGreaterThan(200);
	await endGame();
});

test("the game begins anew with each change of its code, and goes on after a mistake", async () => {
	write("src/first.ts", game("first version"));
	await startGame();
	write("src/first.ts", game("second version"));
	await editor.sees("[LOG] second version");
	// The change is noticed once, although writing a file may be reported by the system more than
	// once.
	expect(await lines(/^Detected change in .*first\.ts, restarting play/).count()).toBe(1);

	// The class is never closed, so the code can't be built. The error is shown, but the version
	// that runs goes on until there is one that can take its place.
	write("src/first.ts", "export default class {");
	await editor.sees(/first\.ts:1:\d+: ERROR/);
	expect(await stop().isVisible()).toBe(true);

	// Neither a save nor an export disturbs it.
	await editor.save();
	await editor.keys("Control+G");
	// The script imports none of these four. They come at the same time as a real change, and the
	// counts below ask that the third version begins exactly once and the second never again.
	for (const name of ["a", "b", "c", "d"]) {
		write(`src/${name}.ts`, "");
	}
	write("src/first.ts", game("third version"));
	await editor.sees("[LOG] third version");
	expect(await lines("[LOG] third version").count()).toBe(1);
	expect(await lines("[LOG] second version").count()).toBe(1);
	await endGame();
});

test("a game that begins anew is the scene of the editor also after a build, which knows only what is saved", async () => {
	write("src/first.ts", game("as edited"));
	await editor.save();
	const path = pathOf("public/scene/main.korvale");
	// The position is set on the mesh directly, past the inspector, so it is no step that could be
	// undone. The test moves the sphere back itself at the end.
	const move = (x: number) =>
		viewport.editor.evaluate(({ layout }, x) => void (layout.preview.scene!.getMeshByName("Sphere")!.position.x = x), x);
	const findSphere = () => JSON.parse(readFileSync(path, "utf8")).meshes.find(({ name }: PlainRecord) => name === "Sphere").position[0];
	await move(77);
	await startGame();
	const played = readFileSync(path, "utf8");
	expect(findSphere()).toBe(77);
	// Plays the part of a build that writes the scene in another state, 78 in place of 77. A
	// restart has to write the edited scene again instead of using what it finds.
	write("public/scene/main.korvale", played.replace("77", "78"));
	await editor.click("Restart");
	await expect.poll(() => lines("[LOG] as edited").count()).toBe(2);
	expect(findSphere()).toBe(77);
	// It also gets the assets that were saved meanwhile.
	write("assets/late.cinematic", "{}");
	await editor.save();
	// While a game runs, a save doesn't bring new assets to it. They come with the next restart,
	// as the following lines show.
	expect(existsSync(pathOf("public/scene/assets/late.cinematic"))).toBe(false);
	await editor.click("Restart");
	await expect.poll(() => existsSync(pathOf("public/scene/assets/late.cinematic"))).toBe(true);
	for (const name of ["assets/late.cinematic", "public/scene/assets/late.cinematic"]) {
		rmSync(pathOf(name));
	}
	await endGame();
	await move(0);
});

/**
 * The particle systems are walked in a copy of the list, so that none is skipped if the scene's
 * own list grows shorter with each disposal. Other tests use this script too, when they need a
 * game that does nothing.
 */
const calm = `
import type { Mesh } from "@korvale/core";
export default class {
	constructor(private readonly mesh: Mesh) {}
	onStart() {
		const scene = this.mesh.getScene();
		scene.stopAllAnimations();
		for (const system of scene.particleSystems.slice()) system.dispose();
		this.mesh.physicsAggregate!.body.setMotionType(0); // static: it would fall for ever
	}
}`;

test("a game in which nothing happens has all its frames", async () => {
	write("src/first.ts", calm);
	await startGame();
	const countFrames = () => viewport.editor.evaluate(({ layout }) => layout.preview.engine!.renderer!.frameCount);
	// Waits until the picture is at rest, which is when the renderer's count stays the same over a
	// wait of thirty frames. No count is -1, so the loop runs at least once.
	for (let frames = -1; frames !== (await countFrames()); ) {
		frames = await countFrames();
		await viewport.countFrames(30);
	}
	// The renderer has nothing to draw by now, and still more than 26 of 30 frames have to be
	// counted, or timers and input of a quiet game would falter.
	expect(await viewport.countFrames(30)).toBeGreaterThan(26);
	await endGame();
});

/**
 * Each thing that goes on by itself adds to a counter on the editor's window, which outlives the
 * page of the game. They are begun twice, at once in the start and again 30 ms later, since what
 * is begun after a wait has to be ended as well. The script also empties the engine's list of
 * observers and replaces its render loop, which are shared with the editor.
 */
const rude = `
import { type Mesh, Scene, TextureParsing } from "@korvale/core";
const beats = ((window.parent as never as { beats: Record<string, number> }).beats = {} as Record<string, number>);
const beat = (name: string) => { beats[name] = (beats[name] ?? 0) + 1; };
export default class {
	constructor(private readonly mesh: Mesh) {}
	begin(when: string) {
		const engine = this.mesh.getScene().getEngine();
		setInterval(beat, 10, "interval " + when);
		const tick = () => { beat("frame " + when); requestAnimationFrame(tick); };
		tick();
		const wait = () => { beat("timeout " + when); setTimeout(wait, 10); };
		wait();
		for (const target of [window, document, document.body, engine.inputElement!]) {
			target.addEventListener("pointermove", () => beat("pointer " + when));
		}
		engine.onBeginFrameObservable.add(() => beat("engine " + when));
		const worker = new Worker(URL.createObjectURL(new Blob(["setInterval(postMessage, 10, 0)"])));
		worker.onmessage = () => beat("worker " + when);
		(window.parent as never as { music: AudioContext }).music = new AudioContext();
	}
	async onStart() {
		const engine = this.mesh.getScene().getEngine();
		this.begin("now");
		await new Promise((resolve) => setTimeout(resolve, 30));
		this.begin("later");
		window.onpointermove = () => beat("handler");
		engine.onEndFrameObservable.clear();
		engine.stopRenderLoop();
		engine.runRenderLoop(() => beat("loop"));
		TextureParsing.parser = () => null;
		new Scene(engine);
		document.body.append(Object.assign(document.createElement("b"), { textContent: "Press any key" }));
		console.log("rude", this.mesh, 12n, "<i>text</i>", "x".repeat(3), { long: "y".repeat(5000) });
	}
}`;

/** What the last game still does. */
const readBeats = () => editor.page.evaluate(() => Object.keys((window as never as { beats: object }).beats).sort());

/**
 * Another place at each call, so that the pointer really moves and its listeners have something to
 * hear.
 */
const wander = () => editor.page.mouse.move(500 + Math.random() * 100, 300);

test("nothing of a game without manners outlives it, and all of the editor does", async () => {
	write("src/first.ts", rude);
	// This observer belongs to the editor and sits in the very list that the script clears. It has
	// to be counting again after the game.
	const scenes = await viewport.editor.evaluate(({ layout: { preview } }) => {
		const counts = Object.assign(window, { editorFrames: 0 });
		preview.engine!.onEndFrameObservable.add(() => counts.editorFrames++);
		return preview.engine!.scenes.length;
	});
	await startGame();
	await inGame().getByText("Press any key").waitFor();
	await wander();
	// Six names with two endings each give twelve, "handler" and "loop" make fourteen. Both sides
	// are sorted, so the order in which the counters first appear doesn't matter.
	const all = ["interval", "frame", "timeout", "pointer", "engine", "worker"].flatMap((name) => [`${name} later`, `${name} now`]);
	await expect.poll(readBeats).toEqual([...all, "handler", "loop"].sort());
	// Values are written as text: the big number without its suffix, the markup as it stands, and
	// the long object cut off with an ellipsis after at least 1900 of its 5000 letters.
	expect(await lines("[LOG] rude").textContent()).toMatch(/^\[LOG\] rude \[Mesh "Sphere"\] 12 <i>text<\/i> xxx \{"long":"y{1900,}…$/);

	// With the first start that makes six games, so what a restart fails to end would pile up
	// here.
	for (let round = 0; round < 5; round++) {
		await viewport.editor.evaluate(({ layout }) => layout.preview.play!.restart());
	}
	await endGame();
	// The old counters are removed, so a name that is found later belongs to something still
	// alive. The source of setTimeout tells whether the editor's window has its native function.
	const left = await editor.page.evaluate(async () => {
		const page = window as never as { beats: Record<string, number>; editorFrames: number };
		for (const name of Object.keys(page.beats)) {
			delete page.beats[name];
		}
		page.editorFrames = 0;
		return setTimeout.toString();
	});
	expect(left).toContain("native code");
	expect(await viewport.editor.evaluate(({ layout }) => layout.preview.engine!.scenes.length)).toBe(scenes);
	// The variable holds the context that was made last. Closing takes a moment, hence the poll.
	await expect.poll(() => editor.page.evaluate(() => (window as never as { music: AudioContext }).music.state)).toBe("closed");
	await wander();
	await viewport.drawn(5);
	expect(await readBeats()).toEqual([]);
	expect(await editor.page.getByText("Press any key").count()).toBe(0);
	expect(await editor.page.evaluate(() => (window as never as { editorFrames: number }).editorFrames)).toBeGreaterThan(3);
});

/**
 * Uses the storage to tell its two runs apart. With nothing stored the number is 0, so the first
 * run is round 1: it stores that and reloads. The second is round 2: it removes each key it can
 * see, asks for another page and closes the window. Before that, both change the frame limit, the
 * resolution, the cursor and the title.
 */
const master = `
import type { Mesh } from "@korvale/core";
export default class {
	constructor(private readonly mesh: Mesh) {}
	onStart() {
		const engine = this.mesh.getScene().getEngine();
		engine.maxFPS = 20;
		engine.hardwareScalingLevel = 8;
		engine.resize();
		document.body.style.cursor = engine.getRenderingCanvas()!.style.cursor = "none";
		document.title = "My game";
		const round = Number(localStorage.getItem("round")) + 1;
		console.log("round", round);
		if (round < 2) {
			localStorage.setItem("round", String(round));
			location.reload();
		} else {
			for (const key of Object.keys(localStorage)) {
				localStorage.removeItem(key);
			}
			location.href = "credits.html";
			window.close();
		}
	}
}`;

test("a game that treats the window as its own begins anew and ends in it, and leaves work, look and settings alone", async () => {
	write("src/first.ts", master);
	await editor.select("Sphere");
	await editor.type(inspector().getByLabel("Position y"), "300");
	await expect.poll(() => editor.page.title()).toMatch(/^●/);
	// Collects what the script tries to change. The names of the stored settings are included,
	// because the game removes the keys it finds and the editor's must not be among them.
	const read = () =>
		viewport.editor.evaluate(({ layout: { preview } }) => ({
			title: document.title,
			cursors: [document.body, preview.canvas!].map((element) => getComputedStyle(element).cursor),
			settings: Object.keys(localStorage).sort(),
			resolution: preview.engine!.hardwareScalingLevel,
			limit: preview.engine!.maxFPS,
		}));
	const before = await read();
	// The usual helper isn't used, since this game reloads and closes by itself and may be over
	// before it could be seen.
	await play().click();
	await editor.sees("[LOG] round 1");
	await editor.sees("[LOG] round 2");
	await editor.sees(/The game tried to open .*credits\.html/);
	await play().waitFor();
	expect(await read()).toEqual(before);
	await editor.keys("Control+Z");
	await expect.poll(() => inspector().getByLabel("Position y").inputValue()).toBe("0");
});

/**
 * The script holds its second scene back until a promise on the editor's window is settled. The
 * test does that after the game has ended, so the lines that take over the render loop are reached
 * too late.
 */
const hasty = `
import { type Mesh, Scene } from "@korvale/core";
export default class {
	constructor(private readonly mesh: Mesh) {}
	async onStart() {
		const engine = this.mesh.getScene().getEngine();
		const next = new Scene(engine);
		console.log("next level");
		await (window.parent as never as { level: Promise<void> }).level;
		engine.stopRenderLoop();
		engine.runRenderLoop(() => next.render());
	}
}`;

/**
 * The title fills the page and puts its button in the upper right corner, close to the controls of
 * the editor. A black sheet over the editor's own page would cover those, and the game couldn't be
 * ended.
 */
const titled = `
export default class {
	onStart() {
		const title = document.createElement("div");
		title.innerHTML = "<button>Begin</button>";
		title.style.cssText = "position: fixed; inset: 0; z-index: 1000; display: grid; place-items: start end; background: black";
		document.body.appendChild(title);
		title.querySelector("button").onclick = () => {
			document.body.removeChild(title);
			console.log("begun");
		};
	}
}`;

test("a button in the corner of a game's title screen can be pressed, and so can the one above it that ends the game", async () => {
	write("src/first.ts", titled);
	await startGame();
	await inGame().getByRole("button", { name: "Begin" }).click();
	await editor.sees("[LOG] begun");
	await editor.click("Restart");
	// The button was removed from the page of the first run. That it is back shows that the
	// restart brings a new page.
	await inGame().getByRole("button", { name: "Begin" }).waitFor();
	await endGame();
	expect(await inGame().getByRole("button", { name: "Begin" }).count()).toBe(0);
});

/**
 * The body is emptied and written anew, and each button leaves the page in another way: by
 * reloading its own window, by reloading the topmost one, which is the editor's, and by closing.
 */
const menu = `
export default class {
	onStart() {
		document.body.textContent = "";
		document.body.innerHTML = \`
			<div style="position: absolute; width: 100vw; height: 100vh; display: grid; place-items: center">
				<a href="credits.html">Credits</a>
				<button>Again</button>
				<button>From the start</button>
				<button>Quit</button>
			</div>\`;
		const [again, start, quit] = document.querySelectorAll("button");
		again.addEventListener("click", () => location.reload());
		start.addEventListener("click", () => top.location.reload());
		quit.addEventListener("click", () => window.close());
		console.log("menu");
	}
}`;

test("a game may write its page as HTML, with links and buttons that leave it, and the editor stays", async () => {
	write("src/first.ts", menu);
	// A handle keeps hold of this very element. Asking later whether it is still connected tells
	// it from a new canvas that only looks the same.
	const canvas = await editor.page.evaluateHandle(() => document.querySelector("[data-testid=preview] canvas")!);
	await startGame();
	await inGame().getByRole("link", { name: "Credits" }).click();
	// The link is reported and not followed, so the menu is still there for the next click.
	await editor.sees(/The game tried to open .*credits\.html/);
	await inGame().getByRole("button", { name: "Again" }).click();
	await expect.poll(() => lines("[LOG] menu").count()).toBe(2);
	await inGame().getByRole("button", { name: "From the start" }).click();
	// Reloading the topmost window has to restart the game as a plain reload does: the third
	// "menu" comes from a third run, in an editor that was never left.
	await expect.poll(() => lines("[LOG] menu").count()).toBe(3);
	await inGame().getByRole("button", { name: "Quit" }).click();
	await play().waitFor();
	expect(await editor.page.getByRole("button", { name: "Quit" }).count()).toBe(0);
	expect(await canvas.evaluate((element) => element.isConnected)).toBe(true);
});

/** Each would note on the editor's page that it has run. */
const strangers = (script: string) => {
	// The topmost window is the editor's, and its list is made by the game's script. Whatever runs
	// adds its own name there, so the list tells afterwards what has run.
	const note = (name: string) => `top.reached.push('${name}')`;
	const inFrame = (html: string) => `<iframe srcdoc="${html}"></iframe>`;
	return [
		`<img src="nothing" onerror="${note("image")}">`,
		inFrame(`<script>${note("frame")}</script>`),
		inFrame(`<script src='${script}'></script>`),
		inFrame(`<script type='module' src='${script}'></script>`),
		inFrame("<script src='own.js'></script>"),
		`<iframe src="javascript:${note("address")}"></iframe>`,
		`<iframe src="data:text/html,<script>parent.postMessage(0, '*')</script>"></iframe>`,
		`<a href="javascript:${note("link")}">Free coins</a>`,
		...["one", "two", "three"].map((name) => `<button onclick="buy('${name}')">${name}</button>`),
	];
};

test("a stranger's text in a game can't run, also from a file of the disk; the game's own scripts and workers do", async () => {
	// This file lies outside the project, in the folder of the application. It would add its name
	// if one of the frames could load it.
	const script = join(editor.application.folder, "Downloads/tool.js");
	mkdirSync(dirname(script));
	writeFileSync(script, "top.reached.push('file of the disk')");
	write("public/own.js", "top.reached.push('own script')");
	write("public/module.js", "top.reached.push('own module')");
	write("public/worker.js", "postMessage('file')");
	write(
		"src/first.ts",
		`export async function onStart() {
			const reached = ((window.top as never as { reached: string[] }).reached = []) as string[];
			addEventListener("message", () => reached.push("data"));
			const chat = document.createElement("div");
			chat.innerHTML = ${JSON.stringify(strangers(script).join(""))};
			document.body.append(chat);
			chat.querySelector("a")!.click();
			await navigator.serviceWorker.register("/worker.js").catch(() => reached.push("no service worker"));
			const text = URL.createObjectURL(new Blob(["postMessage('text')"]));
			for (const url of ["worker.js", text])
				await new Promise<void>((resolve) => { new Worker(url).onmessage = ({ data }) => { reached.push(data); resolve(); }; });
			await new Promise((resolve) => { document.head.append(Object.assign(document.createElement("script"), { src: "own.js", onload: resolve })); });
			await import(new URL("module.js", document.baseURI).href);
			await import(URL.createObjectURL(new Blob(["top.reached.push('module of text')"], { type: "text/javascript" })));
			reached.push((await import("@korvale/core")).Scene.name);
			console.log("all read");
		}`,
	);
	await startGame();
	await editor.sees("[LOG] all read");
	// The list holds what the game's script does itself, in the order in which it waits for it.
	// The names "image", "frame", "file of the disk", "data", "address" and "link" are missing,
	// and the refused service worker is noted by the script's own catch.
	expect(await editor.page.evaluate(() => (window as never as { reached: string[] }).reached)).toEqual([
		"no service worker",
		"file",
		"text",
		"own script",
		"own module",
		"module of text",
		"Scene",
	]);
	expect(await lines(/a stranger's: top\.reached\.push\('image'\)\. Use addEventListener/).count()).toBe(1);
	// The three buttons call the same function with different words, yet the console explains it
	// once and not for each of them.
	expect(await lines(/a stranger's: buy/).count()).toBe(1);
	await endGame();
});

/** Ordinary lines of games, each of which was written for a page that is the game's alone. */
const takeovers = [
	"for (const child of [...document.body.children]) child.remove();",
	"while (document.body.firstChild) document.body.firstChild.remove();",
	'document.body.replaceWith(document.createElement("body"));',
	'document.body.outerHTML = "<body>Game over</body>";',
	'document.documentElement.innerHTML = "<body>Game over</body>";',
	'document.write("Game over");',
	`const title = document.createElement("div");
	title.style.cssText = "position: fixed; inset: 0; z-index: 9999; background: black";
	document.body.insertBefore(title, document.body.firstChild);`,
	'document.head.insertAdjacentHTML("beforeend", "<style>button { display: none }</style>");',
	'document.documentElement.className = "light";',
	`const canvas = document.querySelector("canvas")!;
	new ResizeObserver(() => { canvas.style.height = canvas.clientWidth * 9 / 16 + "px"; }).observe(document.body);`,
	'history.pushState(null, "", "/level/2");',
	'customElements.define("health-bar", class extends HTMLElement {});',
];

test("a game has its page for itself: the editor stays as it is, with all unsaved work, and so does its viewport", async () => {
	const { page } = editor;
	// Takes what the listed lines could disturb if they reached the editor's page: classes and
	// styles, the address, the focus, the place of canvas and toolbar, and how many buttons can be
	// seen.
	const read = () =>
		page.evaluate(() => {
			const { body, documentElement, styleSheets, activeElement } = document;
			const boxes = ["[data-testid=preview] canvas", "[data-testid=preview-toolbar]"].map((name) =>
				JSON.stringify(document.querySelector(name)!.getBoundingClientRect()),
			);
			const look = [documentElement.className, body.style.cssText, styleSheets.length, location.href, activeElement?.tagName];
			return [...look, ...boxes, [...document.querySelectorAll("button")].filter((button) => button.checkVisibility()).length];
		});
	await editor.select("Sphere");
	await editor.type(inspector().getByLabel("Position y"), "300");
	await expect.poll(() => page.title()).toMatch(/^●/);
	write("src/first.ts", "export default class {}");
	await startGame();
	const before = await read();
	// The last entry runs twice. A page accepts the name of an element a single time, so the
	// second definition succeeds only if each run has a new page. With twelve entries that makes
	// the indexes 0 to 12.
	for (const [index, code] of [...takeovers, takeovers.at(-1)!].entries()) {
		// Writing the file restarts the running game, so no start is needed in the loop. The line
		// runs half a second after the start, and the message behind it comes only if it hasn't
		// thrown.
		write("src/first.ts", `export default class { onStart() { setTimeout(() => { ${code} console.log("takeover ${index}"); }, 500); } }`);
		await editor.sees(`[LOG] takeover ${index}`);
		await seesGame();
		expect(await read(), code).toEqual(before);
	}
	write("src/first.ts", `export default class { onStart() { document.write("Press a key"); } }`);
	await inGame().getByText("Press a key").click();
	// The focus is in a page whose document the game has written anew. The shortcut still has to
	// reach the editor, and the mark of unsaved work in the title goes.
	await page.keyboard.press("Control+S");
	await expect.poll(() => page.title()).not.toMatch(/^●/);
	await endGame();
	await editor.keys("Control+Z");
	await expect.poll(() => inspector().getByLabel("Position y").inputValue()).toBe("0");
	// The shortcut has saved the height of 300, so the undone state has to be saved again for the
	// tests that follow.
	await editor.save();
});

/**
 * Both are put into the handler of a button, where "engine" is known. The second walks a copy, as
 * disposing a scene changes the list.
 */
const quits = ["engine.dispose();", "for (const scene of [...engine.scenes]) scene.dispose();"];

test("a button that quits a game ends it like Stop, and leaves the edited scene and its view alone", async () => {
	// Views are told by their target: each has to belong to the editor's document, with the canvas
	// of the preview among them. The script below takes that very view away and adds one of its
	// own.
	const read = () =>
		viewport.editor.evaluate(({ layout: { preview } }) => {
			const { scenes, views, renderEvenInBackground } = preview.engine!;
			const targets = views.map(({ target }) => target);
			const areOurs = targets.every(({ ownerDocument }) => ownerDocument === document);
			return [scenes.length, areOurs && targets.includes(preview.canvas!), renderEvenInBackground];
		});
	const before = await read();
	for (const code of quits) {
		write(
			"src/first.ts",
			`import type { Mesh } from "@korvale/core";
			export default class {
				constructor(private readonly mesh: Mesh) {}
				onStart() {
					const engine = this.mesh.getScene().getEngine();
					engine.registerView(document.createElement("canvas"));
					engine.unregisterView(engine.getRenderingCanvas()!);
					engine.renderEvenInBackground = false;
					engine.onBeginFrameObservable.add(() => document.title);
					document.body.append(Object.assign(document.createElement("button"), { textContent: "Quit", onclick() { ${code} } }));
				}
			}`,
		);
		await startGame();
		await inGame().getByRole("button", { name: "Quit" }).click();
		await play().waitFor();
		await expect.poll(read).toEqual(before);
		// After the button has gone with its page, the focus has to be on a canvas of the editor,
		// not nowhere.
		expect(await editor.page.evaluate(() => document.activeElement?.tagName)).toBe("CANVAS");
	}
});

/**
 * The rejected promise comes first and doesn't end the game. Only a press of the pointer makes the
 * next frame throw, so the test decides when the game fails.
 */
const failing = `
let isHit = false;
export function onStart() {
	Promise.reject(new Error("no map"));
	addEventListener("pointerdown", () => { isHit = true; });
}
export function onUpdate() { if (isHit) throw new Error("no road"); }`;

/**
 * Changes the classes of the engine in four ways: a new method, a replaced one, a property on the
 * class itself and a getter. The check at the end of the test looks for each of them in the
 * editor.
 */
const inventive = `
import { Mesh, Scene } from "@korvale/core";
Object.assign(Mesh.prototype, { hit() {}, getClassName: () => "Tank" });
Object.assign(Scene, { levels: [{ name: "Harbour" }] });
Object.defineProperty(Scene.prototype, "score", { configurable: true, get: () => 7 });
export function onStart() {}`;

test("nothing keeps the page of an ended game in memory, whatever its user has done last", async () => {
	const { page } = editor;
	const search = inspector().getByLabel("Search properties");
	const row = page.getByTestId("graph").getByRole("treeitem", { name: "Sphere", exact: true });
	/** As a game does that ends by itself. */
	const quit = async () => {
		await viewport.editor.evaluate(({ layout }) => layout.preview.play!.stop());
		await play().waitFor();
	};
	// Each deed leaves the editor with something of the game in hand: a drag, a copy, an open menu
	// or a search result. Some end the game in the middle of it, when the reference is most easily
	// kept. The names also pick the script below; a deed without one plays the quiet game.
	const deeds: Record<string, () => Promise<unknown>> = {
		"looked on": async () => {},
		"searched for a property and dragged its number": async () => {
			await editor.select("Sphere");
			await search.fill("position");
			const { x, y } = (await inspector().getByLabel("Position x").boundingBox())!;
			await page.mouse.move(x + 9, y + 9);
			await page.mouse.down();
			await page.mouse.move(x + 99, y + 9, { steps: 9 });
			await quit();
			await page.mouse.up();
		},
		"copied an object": async () => {
			await editor.select("Sphere");
			await editor.keys("Control+C");
		},
		"opened a menu": async () => {
			await editor.press(row, { button: "right" });
			await page.getByRole("menu").waitFor();
			await quit();
		},
		"found an object": async () => {
			await editor.keys("Control+P");
			await page.getByPlaceholder("Type a command or search...").fill("Sphere");
			await page.getByRole("option", { name: "Sphere", exact: true }).click();
		},
		"found an object too late": async () => {
			await editor.keys("Control+P");
			await page.getByPlaceholder("Type a command or search...").fill("Sphere");
			await viewport.editor.evaluate(({ layout }) => layout.preview.play!.stop());
			await page.getByRole("option", { name: "Sphere", exact: true }).click();
		},
		"reached the next level": () => editor.select("Treasure"),
		"played with new abilities of the engine": async () => {},
		"met an error": async () => {
			await inGame().locator("canvas").click();
			await play().waitFor();
		},
	};
	const scripts: Record<string, string> = {
		"reached the next level": secondLevel,
		"met an error": failing,
		"played with new abilities of the engine": inventive,
	};
	const session = await page.context().newCDPSession(page);
	// The pages are held by weak references inside the browser, so the test itself doesn't keep
	// alive what it wants to see released.
	const pages = await page.evaluateHandle(() => [] as WeakRef<Document>[]);
	const countPages = async () => {
		// A weak reference is emptied only when garbage is collected, so a collection is forced
		// before each count.
		await session.send("HeapProfiler.collectGarbage");
		return pages.evaluate((pages) => pages.filter((page) => page.deref()).length);
	};
	for (const [name, act] of Object.entries(deeds)) {
		write("src/first.ts", scripts[name] ?? calm);
		await startGame();
		await pages.evaluate((pages) => pages.push(new WeakRef(document.querySelector("iframe")!.contentDocument!)));
		await act();
		// Several deeds have ended the game already, and then there is no Stop to click.
		if (await stop().isVisible()) {
			await endGame();
		}
		// Some references go only a few moments later, hence the poll. The message names the deed
		// whose page has stayed.
		await expect.poll(countPages, { message: name }).toBe(0);
	}
	const abilities = await viewport.editor.evaluate(({ layout: { preview } }) => {
		const scene = preview.scene!;
		const mesh = scene.getMeshByName("Sphere")!;
		return [mesh.getClassName(), "hit" in mesh, "levels" in scene.constructor, "score" in scene];
	});
	// The name is the original one, and the three additions can't be found on the editor's mesh,
	// class or scene.
	expect(abilities).toEqual(["Mesh", false, false, false]);
	await search.fill("");
	await session.detach();
});

/**
 * The count belongs to the module and not to the object, so it survives the change of scenes. It
 * goes 1, 2, 3, and each frame below 3 asks for the next level again without waiting; these
 * repeated calls mustn't open more than one each.
 */
const levels = `
import type { Mesh } from "@korvale/core";
import { openScene } from "korvale-editor-tools";
let level = 0;
export default class {
	constructor(private readonly mesh: Mesh) {}
	onStart() {
		console.log("level", ++level);
	}
	onUpdate() {
		if (level < 3) {
			void openScene(this.mesh.getScene(), "main");
		}
	}
}`;

test("a script opens the next level by its name, and the one before ends", async () => {
	write("src/first.ts", levels);
	await startGame();
	await editor.sees("[LOG] level 3");
	const count = () => viewport.editor.evaluate(({ layout }) => layout.preview.engine!.scenes.length);
	// A single scene is left in the engine, so the two levels before have been disposed. The
	// edited scene isn't counted while a game runs.
	await expect.poll(count).toBe(1);
	expect(await lines(/LOG. level/).count()).toBe(3);
	await endGame();
});

test("a game that ends while it loads its next level doesn't show it in place of the edited scene", async () => {
	write("src/first.ts", hasty);
	// Functions can't be handed from the page to the test, so the loops are compared by their
	// source text.
	const readLoops = () => viewport.editor.evaluate(({ layout }) => layout.preview.engine!.activeRenderLoops.map(String));
	const loops = await readLoops();
	// The window gets a promise and the function that settles it. The handle lets the test call
	// that function later, at a moment of its choice.
	const load = await editor.page.evaluateHandle(() => {
		const page = Object.assign(window, { finishLevel() {} });
		const level = new Promise<void>((resolve) => {
			page.finishLevel = resolve;
		});
		return Object.assign(page, { level });
	});
	await startGame();
	await editor.sees("[LOG] next level");
	await endGame();
	await load.evaluate((page) => page.finishLevel());
	expect(await readLoops()).toEqual(loops);
});

/**
 * Each entry pairs a script with what the console has to say. The place is that of the source: two
 * empty lines before the throw make it first.ts:3, and in the script of the next level the throw
 * stands in its seventh line.
 */
const failures: Record<string, [code: string, message: RegExp]> = {
	"a constructor": [
		`export default class { constructor() { throw new Error("no wheels"); } }`,
		/"first\.ts" of "Sphere" has failed: no wheels \(src\/first\.ts:1\)/,
	],
	"a start": [`export function onStart() { throw new Error("no fuel"); }`, /"first\.ts" of "Sphere" has failed: no fuel/],
	"a frame": [`export function onUpdate() { throw new Error("no road"); }`, /"first\.ts" of "Sphere" has failed: no road/],
	"a module": [`\n\nthrow new Error("no garage");`, /Failed to load scene: no garage \(src\/first\.ts:3\)/],
	"a frame of the next level": [
		`import { FreeCamera, Scene, Vector3 } from "@korvale/core";
		export function onStart(mesh) {
			const engine = mesh.getScene().getEngine();
			const next = new Scene(engine);
			new FreeCamera("Lookout", Vector3.Zero(), next);
			engine.stopRenderLoop();
			engine.runRenderLoop(() => { next.render(); throw new Error("no bridge"); });
		}`,
		/Error while playing the scene: no bridge \(src\/first\.ts:7\)/,
	],
	"the compiler": ["const = 3;", /first\.ts:1:\d+: ERROR/],
};

test("a game that fails says why, and ends in the edited scene", async () => {
	for (const [code, message] of Object.values(failures)) {
		write("src/first.ts", code);
		// Another tab is brought to the front first. That the console can be seen afterwards shows
		// that the failure has opened it.
		await editor.click("Assets Browser");
		// The wait of the usual start would fail here, since these games end instead of being
		// seen.
		await play().click();
		await editor.sees(message);
		await editor.page.getByTestId("console").waitFor();
		await play().waitFor();
		expect(await editor.page.getByTestId("play-cover").count()).toBe(0);
	}
	// An edit and its undo after the last failure show that the inspector works on the edited
	// scene again.
	await editor.select("Sphere");
	await editor.type(inspector().getByLabel("Position y"), "20");
	await editor.keys("Control+Z");
	await expect.poll(() => inspector().getByLabel("Position y").inputValue()).toBe("0");
});

test("a game can be stopped and begun anew at any moment", async () => {
	write("src/first.ts", game("at last"));
	const countScenes = () => viewport.editor.evaluate(({ layout }) => layout.preview.engine!.scenes.length);
	const scenes = await countScenes();
	// The waits put the stop into different parts of the start, from its very beginning to a time
	// when the game may already run.
	for (const delay of [0, 20, 100, 300, 600, 1000]) {
		// Comes back only when the start has come to its end.
		await viewport.editor.evaluate(async ({ layout: { preview } }, delay) => {
			const start = preview.play!.play();
			await new Promise((resolve) => setTimeout(resolve, delay));
			preview.play!.stop();
			await start;
		}, delay);
	}
	expect(await countScenes()).toBe(scenes);
	expect(await editor.page.evaluate(() => console.log.toString())).toContain("native code");

	await viewport.editor.evaluate(async ({ layout: { preview } }) => {
		const game = preview.play!;
		// More requests arrive while the first start is still loading: two restarts and the
		// command that the button uses. They have to settle into one running game, which the count
		// of a single scene below confirms.
		const starts = [game.play()];
		while (!game.state.loading) {
			await new Promise((resolve) => setTimeout(resolve, 5));
		}
		starts.push(game.restart(), game.restart());
		game.triggerPlayScene();
		await Promise.all(starts);
	});
	await seesGame();
	expect(await countScenes()).toBe(1); // its own
	await endGame();
	expect(await countScenes()).toBe(scenes);

	// Another scene in place of the one that is played: no panel gets an object of the previous one back.
	write(
		"src/first.ts",
		`import { visibleAsEntity } from "korvale-editor-tools";
		export default class { @visibleAsEntity("animationGroup", "Dance") dance = null; }`,
	);
	// The inspector shows the "Dance" field before the game, so it has something to restore
	// afterwards. Opening the scene anew replaces its objects, and the old ones mustn't return to
	// the panel.
	await editor.select("Sphere");
	await inspector().getByText("Dance").waitFor();
	await startGame();
	const browser = new AssetsBrowser(editor);
	await editor.click("Assets Browser");
	await browser.browse("assets");
	await browser.cell("main.scene").dblclick();
	await editor.click("Continue", "Save");
	await play().waitFor({ timeout: 60_000 });
	await inspector().getByText("Environment Texture").waitFor();
	expect(await countScenes()).toBe(scenes);
});

test("the scene is exported with all that its game needs, and nothing else", async () => {
	// No mesh refers to this file, so the export has to remove it from the folder, which otherwise
	// would grow with each deleted mesh.
	write("public/scene/main/old.korvalebinarymeshdata", "of a mesh that is gone");
	write("assets/maze.navmesh/tiles.bin", "tiles");
	write("assets/notes.txt", "not for players");
	await editor.keys("Control+G");
	await expect.poll(() => existsSync(pathOf("public/scene/main/old.korvalebinarymeshdata"))).toBe(false);
	await expect.poll(() => existsSync(pathOf("public/scene/assets/maze.navmesh/tiles.bin"))).toBe(true);
	const scene = editor.readJson<PlainRecord>("public/scene/main.korvale");
	// Meshes without a file of their own are left out, and a set counts a file that several share
	// once. The folder must then hold exactly these names.
	const named = new Set(scene.meshes.map(({ delayLoadingFile }: PlainRecord) => delayLoadingFile).filter(Boolean));
	expect(
		readdirSync(pathOf("public/scene/main"))
			.map((name) => `main/${name}`)
			.sort(),
	).toEqual([...named].sort());
	// The notes are an asset of the project but of no use to a game, so they don't appear, while
	// the tiles do.
	expect(readdirSync(pathOf("public/scene/assets")).sort()).toEqual(["editor-generated_extracted-textures", "maze.navmesh", "wood.png"]);
	// The one in small letters is the editor's own camera; that of the scene is written "Camera".
	expect(scene.cameras.map(({ name }: PlainRecord) => name)).not.toContain("camera");
});

test("a game reaches the project's files, loads no picture that the editor has loaded, and is heard from its own camera", async () => {
	write("public/levels.json", JSON.stringify({ level: 7 }));
	write("assets/more.json", JSON.stringify({ level: 8 }));
	// The name contains characters that have a meaning in addresses. The engine's loader is given
	// it plainly and has to take it whole, whereas the "?new" after an existing name is a query.
	write("public/levels 100% #1?.json", "whole name");
	write("public/ui/heart.svg", '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="9"/>');
	write(
		"src/first.ts",
		`import { getAudioOutput, LoadFile, type Mesh, Texture } from "@korvale/core";
		export async function onStart(mesh: Mesh) {
			const output = getAudioOutput(mesh.getScene().getEngine());
			Object.assign(window.parent, { hearingCamera: () => output?.listener.node?.name });
			const read = async (address: string) => (await (await fetch(address)).json()).level;
			for (const name of ["levels.json?new", "levels 100% #1?.json"])
				console.log("file", new TextDecoder().decode(await LoadFile("/" + name)));
			const levels = ["levels.json", "/levels.json", "scene/levels.json", "scene/assets/more.json", "/scene/assets/more.json?new"];
			console.log("levels", ...(await Promise.all(levels.map(read))));
			const heart = Object.assign(new Image(), { src: "ui/heart.svg" });
			await heart.decode();
			console.log("heart", heart.width, new Audio("/ui/heart.svg").src === heart.src);
			const bar = document.createElement("div");
			bar.innerHTML = '<img src="ui/heart.svg"><img src="/ui/heart.svg?new">';
			document.body.append(bar);
			await Promise.all([...bar.querySelectorAll("img")].map((image) => image.decode()));
			console.log("hearts", ...[...bar.querySelectorAll("img")].map(({ width }) => width));
			addEventListener("unhandledrejection", ({ reason }) => console.log("heard", reason.message), { once: true });
			Promise.reject(new Error("late")); Promise.reject(new Error("late"));
			Promise.reject(new DOMException("no click yet", "NotAllowedError"));
			fetch("missing.json").then((answer) => answer.json());
			class OwnError extends Error {}
			await LoadFile("missing.bin").catch((error) => console.log("missing", error instanceof Error, error instanceof OwnError));
			console.log("picture", (await mesh.getScene().getEngine().readCanvas()) instanceof Blob);
			const texture = new Texture("assets/wood.png", mesh.getScene());
			while (!texture.isReady()) await new Promise((resolve) => setTimeout(resolve, 10));
			console.log("width", texture.getBaseSize().width);
		}`,
	);
	// The listener is added before the start. The editor has loaded this picture already, so the
	// game's texture has to come without any request for it.
	const requests: string[] = [];
	editor.page.on("request", (request) => request.url().includes("wood.png") && requests.push(request.url()));
	await startGame();
	// The first three addresses lead to the file in "public", with and without a slash and also
	// below "scene", and give 7. The last two lead to the asset, which gives 8.
	await editor.sees("[LOG] levels 7 7 7 8 8");
	await editor.sees('[LOG] file {"level":7}');
	await editor.sees("[LOG] file whole name");
	await editor.sees("[LOG] heart 7 true");
	await editor.sees("[LOG] hearts 7 7");
	await editor.sees("[LOG] heard late");
	// The error has to count as one of the game's own Error class, so that its catch blocks
	// recognise it, but not as one of a subclass that the script has made.
	await editor.sees("[LOG] missing true false");
	await editor.sees("[LOG] picture true");
	await editor.sees(/\[UNCAUGHT ERROR\] Unhandled promise rejection: SyntaxError/);
	await editor.sees(/no click yet/);
	// Two promises are rejected with the same text, and the console shows it once.
	expect(await editor.page.getByTestId("console").getByText("Error: late").count()).toBe(1);
	await editor.sees(/\[LOG\] width [1-9]/);
	expect(requests).toEqual([]);
	const hearingCamera = () => editor.page.evaluate(() => (window as never as { hearingCamera(): string }).hearingCamera());
	await expect.poll(hearingCamera).toBe("Camera");
	await endGame();
	// The function stays on the editor's window after the game. It now names the editor's camera,
	// so sound is heard from there again.
	expect(await hearingCamera()).toBe("camera");
});

test("a game shows a picture as a paint program has left it, and so does the edited scene then", async () => {
	const path = pathOf("assets/wood.png");
	const wood = readFileSync(path);
	// The file is overwritten directly on the disk, as another program would do it. Red is a
	// colour that tells the new picture from the wood by three numbers.
	writeFileSync(
		path,
		await sharp({ create: { width: 4, height: 4, channels: 3, background: "#ff0000" } })
			.png()
			.toBuffer(),
	);
	// Reads the first pixel of the texture from the graphics card, without its alpha, either in
	// the game's scene or in the edited one.
	const readColor = (isGame: boolean) =>
		viewport.editor.evaluate(async ({ layout: { preview } }, isGame) => {
			const { textures } = (isGame ? preview.play!.scene : preview.scene)!;
			const texture = textures.find(({ name }) => name.endsWith("wood.png"))!;
			return [...((await texture.readPixels()) as Uint8Array).subarray(0, 3)];
		}, isGame);
	await startGame();
	expect(await readColor(true)).toEqual([255, 0, 0]);
	await endGame();
	expect(await readColor(false)).toEqual([255, 0, 0]);
	writeFileSync(path, wood);
});

test("who plays a scene that a pull has changed hears that the game shows it as it was; a renamed image is no such change", async () => {
	const path = pathOf("assets/main.scene/config.json");
	const before = readFileSync(path);
	const notice = editor.page.getByText("Others have changed this scene");
	const browser = new AssetsBrowser(editor);
	await editor.click("Assets Browser");
	await browser.browse("assets");
	await browser.rename("wood.png", "oak.png");
	// The new name has to be in the file of the mesh before the game starts. This is a change by
	// the editor itself, which mustn't be taken for one by others.
	await expect.poll(() => readFileSync(pathOf("assets/main.scene/meshes/box.json"), "utf8")).toContain("oak.png");
	await startGame();
	expect(await notice.count()).toBe(0);
	await endGame();
	// One more property is enough to make the file differ from what the editor has read. The bytes
	// of before are written back at the end.
	writeFileSync(path, JSON.stringify({ ...JSON.parse(String(before)), pulled: true }));
	await startGame();
	await notice.first().waitFor();
	await endGame();
	writeFileSync(path, before);
});

test("a GUI is switched off and on in a running game as in the edited scene", async () => {
	const root = { className: "Container", name: "root", width: "100%", height: "100%", children: [] };
	const content = { name: "Menu", uniqueId: 4711, guiType: "fullscreen", content: { root } };
	await viewport.dropAssets([0, 0, 0], write("assets/menu.gui", JSON.stringify(content)));
	const row = editor.page.getByTestId("graph").getByRole("treeitem", { name: "Menu", exact: true });
	await row.waitFor();
	await startGame();
	await row.getByRole("button", { name: "Disable" }).click();
	await row.getByRole("button", { name: "Enable" }).click();
	// The button offers what it would do next, so "Disable" means that the menu is on again.
	await row.getByRole("button", { name: "Disable" }).waitFor();
	await endGame();
	// One undo removes the dropped menu. Had the switching in the game been recorded, it would be
	// undone first and the row would stay.
	await editor.keys("Control+Z");
	await row.waitFor({ state: "detached" });
});

test("a script hears the button of the menu that it names", async () => {
	// The button fills the whole view, so that a click in the middle of the canvas is sure to hit
	// it.
	const button = { className: "Button", name: "Go", width: "100%", height: "100%" };
	const root = { className: "Container", name: "root", width: "100%", height: "100%", children: [button] };
	const menu = write("assets/start.gui", JSON.stringify({ name: "Start", uniqueId: 4712, guiType: "fullscreen", content: { root } }));
	write(
		"src/first.ts",
		`import { visibleAsAsset } from "korvale-editor-tools";
		import { AdvancedDynamicTexture, Button } from "@korvale/gui";
		export default class {
			@visibleAsAsset("gui", "Menu") menu: AdvancedDynamicTexture = null!;
			onStart() {
				for (const control of this.menu.root.walk())
					if (control instanceof Button) control.onClickObservable.add(() => console.log("heard", control.name));
			}
		}`,
	);
	await editor.select("Ground", "Sphere");
	await editor.select("Sphere");
	await editor.drop(inspector().getByLabel("Menu", { exact: true }), "assets", menu);
	await startGame();
	const { x, y, width, height } = (await editor.page.getByTestId("preview").locator("canvas").first().boundingBox())!;
	await editor.click({ x: x + width / 2, y: y + height / 2 });
	await editor.sees("[LOG] heard Go");
	await endGame();
});

test("a script plays a cinematic, and every object stands where the editor shows it", async () => {
	const key = (frame: number, x: number) => ({ type: "key", frame, value: [x, 0, 0] });
	// The twin has a key at each frame that is compared, so its x should be 50, 90 and -40 there.
	// The other two tracks run an animation group at a fifth of its speed and send an event at
	// frame 100.
	const tracks = [
		{ node: "twin", propertyPath: "position", keyFrameAnimations: [key(0, 0), key(60, 50), key(150, 90), key(299, -40), key(330, 0)] },
		{ animationGroup: "Walk/run", animationGroups: [{ type: "group", frame: 30, speed: 0.2, startFrame: 0, endFrame: 60 }] },
		{ keyFrameEvents: [{ type: "event", frame: 100, data: { type: "event", eventName: "my-event" } }] },
	];
	const cinematic = write(
		"assets/Intro.cinematic",
		JSON.stringify({ name: "Intro", framesPerSecond: 60, outputFramesPerSecond: 60, tracks }),
	);
	write(
		"src/first.ts",
		`import { type Cinematic, generateCinematicAnimationGroup, visibleAsAsset } from "korvale-editor-tools";
		import type { Mesh } from "@korvale/core";
		export default class {
			@visibleAsAsset("cinematic", "Film") film: Cinematic = null!;
			constructor(private readonly mesh: Mesh) {}
			onStart() {
				const scene = this.mesh.getScene();
				const film = generateCinematicAnimationGroup(this.film, scene);
				film.onEventObservable.add((name) => console.log("event", name));
				film.play();
				// Each frame is a sixtieth of a second later, so that they can be compared.
				scene.useConstantAnimationDeltaTime = true;
				let frame = -1;
				scene.onBeforeAnimationsObservable.add(() => {
					const [twin, box] = ["Twin", "Box"].map((name) => scene.getMeshByName(name)!);
					if ([60, 150, 299].includes(frame)) console.log("film", frame, twin.position.x.toFixed(3), box.rotation.y.toFixed(3));
					frame++;
				});
			}
		}`,
	);
	const browser = new AssetsBrowser(editor);
	await editor.click("Assets Browser");
	await browser.browse("assets");
	await browser.cell("Intro.cinematic").dblclick();
	const tab = editor.page.getByTestId("cinematic");
	const expected: string[] = [];
	// Double-clicking a key brings the editor to its frame, where both values are read. Written
	// with three decimals, they form the very lines that the script has to log, so editor and game
	// are compared as text.
	for (const frame of [60, 150, 299]) {
		await tab.getByRole("button", { name: `position, frame ${frame}`, exact: true }).dblclick();
		const [[x], [, turn]] = [await viewport.read("Twin", "position"), await viewport.read("Box", "rotation")];
		expected.push(`[LOG] film ${frame} ${x.toFixed(3)} ${turn.toFixed(3)}`);
	}
	await editor.select("Ground", "Sphere");
	await editor.select("Sphere");
	await editor.drop(inspector().getByLabel("Film", { exact: true }), "assets", cinematic);
	await expect.poll(() => play().isEnabled(), { timeout: 60_000 }).toBe(true);
	await editor.keys("Control+b");
	await seesGame();
	await editor.sees("[LOG] event my-event");
	for (const line of expected) {
		await editor.sees(line);
	}
	await endGame();
	// The tab is closed so that the tests after this one find the panels as they were.
	const tabButton = editor.page.locator(".flexlayout__tab_button").filter({ hasText: "Cinematic Editor" });
	await tabButton.click();
	await tabButton.getByTitle("Close").click();
});

test("the project's dialog keeps what each tool for compressed textures needs", async () => {
	const { dialogs } = editor.application;
	const dialog = editor.page.getByRole("dialog");
	const path = dialog.getByRole("button", { name: "PVRTexTool CLI path" });
	const choose = async (program: string) => {
		await dialog.getByRole("combobox", { name: "Compressed textures" }).click();
		await editor.page.getByRole("option", { name: program }).click();
	};
	await editor.click("Edit", "Project...");
	// Null is the answer of a user who cancels the file dialog. The path chosen in the first round
	// has to stay then.
	for (const answer of ["/tools/PVRTexToolCLI", null]) {
		const asked = dialogs.answerNext(answer);
		await path.click();
		expect(await asked).toContain("Select PVRTexTool CLI executable");
		await expect.poll(() => path.textContent()).toBe("/tools/PVRTexToolCLI");
	}
	expect(await dialog.getByRole("switch").count()).toBe(1);
	await dialog.getByRole("switch", { name: "Enabled", exact: true }).click();
	await dialog.getByRole("switch", { name: "ETC2 Enabled" }).click();
	await choose("Khronos KTX-Software");
	await expect.poll(() => dialog.getByRole("switch").count()).toBe(2);
	await editor.screenshot("project-dialog");
	await choose("PVRTexTool");
	// The choice was made before the other tool was looked at. Going there and back mustn't lose
	// it.
	expect(await dialog.getByRole("switch", { name: "ETC2 Enabled" }).getAttribute("aria-checked")).toBe("true");
	await dialog.getByRole("button", { name: "Save" }).click();
	await editor.sees("Project preferences saved");
	expect(editor.readJson("project.kvleditor")).toMatchObject({ compressedTexturesEnabled: true, compressedEtc2Enabled: true });

	// What is only tried out doesn't stay, nor come into the next save.
	for (const leave of [() => editor.click("Cancel"), () => editor.keys("Escape")]) {
		await editor.click("Edit", "Project...");
		const enabled = dialog.getByRole("switch", { name: "Enabled", exact: true });
		// In the second round this also shows that the cancelled change of the first one is gone.
		// Whether the Escape of the second round left anything is seen by the save after the loop.
		expect(await enabled.getAttribute("aria-checked")).toBe("true");
		await enabled.click();
		await leave();
		await dialog.waitFor({ state: "detached" });
	}
	await editor.save();
	expect(editor.readJson("project.kvleditor")).toMatchObject({ compressedTexturesEnabled: true });
});

/**
 * The second worker is made from the source text of "greet" alone. That function has to work
 * without anything defined around it, as a helper elsewhere in the bundle doesn't exist in the
 * worker; it then posts "Greeter".
 */
const delegating = `
async function greet() { function Greeter() {} postMessage(await Greeter.name); }
export function onStart() {
	const listen = (worker: Worker) => {
		worker.addEventListener("message", ({ data }) => console.log("worker", data));
		worker.addEventListener("error", () => console.log("worker has failed"));
	};
	listen(new Worker(new URL("./scout.worker.ts", import.meta.url), { type: "module" }));
	listen(new Worker(URL.createObjectURL(new Blob(["(" + greet + ")()"]))));
}`;

/**
 * The warning carries functions, which can't be sent from a worker by message, and still has to
 * arrive with the rest of its values. Answering before it throws lets the test see both the result
 * and the error.
 */
const scout = (url: string) => `
import { steps } from "./steps";
const look = async (): Promise<never> => {
	console.warn("looking %s", "around", { steps }, () => {}, Object.create(null, { look: { value: look, enumerable: true } }));
	postMessage([await (await fetch("${url}")).text(), steps]);
	throw new Error("no way");
};
void look();`;

test("workers of a game run as in a browser, begin anew with each change, and tell their errors", async () => {
	// The server has another origin than the game, so the worker may read its answer only with
	// this header.
	const server = createServer((_, response) => response.setHeader("access-control-allow-origin", "*").end("far away"));
	await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
	onTestFinished(() => void server.close());
	write("src/steps.ts", "export const steps: number = 3;");
	write("src/scout.worker.ts", scout(`http://127.0.0.1:${(server.address() as AddressInfo).port}`));
	write("src/first.ts", delegating);
	await startGame();
	await editor.sees("[LOG] worker Greeter");
	await editor.sees('[LOG] worker ["far away",3]');
	// The template begins with an empty line, so the throw is in the sixth line of the worker's
	// file. The message has to point there and not into the bundle.
	await editor.sees(/\[UNCAUGHT ERROR\] Unhandled promise rejection: Error: no way\s+at look \(src\/scout\.worker\.ts:6\)/);
	await editor.sees('[WARN] looking around {"steps":3}');
	// In a browser, only the console tells of a rejected promise.
	expect(await lines("[LOG] worker has failed").count()).toBe(0);
	// Only the worker imports this file, not the script itself. The change still has to restart
	// the game, and the new worker answers with 4.
	write("src/steps.ts", "export const steps: number = 4;");
	await editor.sees('[LOG] worker ["far away",4]');
	await endGame();
});

/** As some packages do it: other functions than async ones are handed what they have to call in the end. */
const taskPackage = `exports.run = (task, done) => (task[Symbol.toStringTag] === "AsyncFunction" ? task().then(done) : task(done));`;

/** The right half of the page shows what another camera sees. */
const secondView = `
import { FreeCamera, type Scene, Vector3 } from "@korvale/core";
import { run } from "tasks";
export function show(scene: Scene) {
	run(async () => "task done", console.log);
	const camera = new FreeCamera("above", new Vector3(0, 400, -400), scene);
	camera.setTarget(Vector3.Zero());
	const canvas = document.createElement("canvas");
	canvas.style.cssText = "position: fixed; left: 50%; top: 0; width: 50%; height: 100%";
	document.body.append(canvas);
	scene.getEngine().registerView(canvas, camera);
}`;

test("the game is the same in a page of its own, with the project's packages and an ordinary bundler", async () => {
	// The package decides by the type of the function it is given. If the async function became an
	// ordinary one on the way, it would be called differently and "task done" would never be
	// logged.
	write("node_modules/tasks/index.js", taskPackage);
	write("node_modules/tasks/index.d.ts", "export function run(task: () => Promise<string>, done: (result: string) => void): void;");
	write("src/second-view.ts", secondView);
	write(
		"src/first.ts",
		`import { show } from "./second-view";${game("at home").replace("onStart() {", "onStart() { show(this.mesh.getScene());")}`,
	);
	await editor.select("Sphere");
	await editor.type(inspector().getByLabel("Position y"), "300");
	// Earlier games have left the same line in the console, so the number of before is kept and
	// one more is waited for.
	const landings = await lines("[LOG] height 50").count();
	await startGame();
	await editor.sees("[LOG] at home");
	await editor.sees("[LOG] task done");
	const frame = editor.page.getByTestId("preview").locator("iframe");
	const size = (await frame.boundingBox())!;
	await expect.poll(() => lines("[LOG] height 50").count()).toBeGreaterThan(landings);
	// Frames come some time after what they show.
	await viewport.drawn();
	const expected = await blur(await frame.screenshot());
	await endGame();

	// The page gets the size of the game's frame in the editor, since another shape would show a
	// different part of the scene.
	const { page, said, close } = await openExportedGame(editor, { width: Math.round(size.width), height: Math.round(size.height) });
	try {
		await expect.poll(() => said.join("\n"), { timeout: 25_000 }).toMatch(/height 50$/m);
		expect(said).toEqual(expect.arrayContaining(["at home", "task done"]));
		const difference = async () => {
			// Here the average over the blurred values decides: differences of 2, 4 and 0 give 2.
			// The two pages draw at different moments, so single values may be further apart.
			const differences = (await blur(await page.screenshot())).map((value, index) => Math.abs(value - expected[index]!));
			return differences.reduce((sum, value) => sum + value) / differences.length;
		};
		await expect.poll(difference).toBeLessThan(3);
	} finally {
		await close();
	}
});

test("the project's own server is started once, its page opened, and both end with the window, after the last save has reached the game", async () => {
	const opened = pathOf("opened.txt");
	// Each opened address is appended as a line of its own, so the file shows how often a page was
	// opened.
	writeFileSync(join(editor.application.dialogs.programs, "xdg-open"), `#!/bin/sh\necho "$1" >> "${opened}"\n`, { mode: 0o755 });
	const server = `
		const say = (text) => process.stdout.write(text);
		say("\\x1b[32mready\\x1b[39m in 300 ms\\nLocal: http://local");
		setTimeout(() => say("host:51"), 50);
		setTimeout(() => say("73/\\n"), 100);
		require("node:fs").writeFileSync("server.pid", String(process.pid));
		setInterval(() => {}, 1000);`;
	// This first server ends at once with a status, which has to be reported instead of waiting
	// for an address.
	write("server.cjs", "process.exit(3)");
	const manifest = editor.readJson("package.json");
	write("package.json", JSON.stringify({ ...manifest, scripts: { dev: "node server.cjs" } }));
	await editor.click("File", "Run Project...");
	await editor.sees(/has ended with status \d+ before it was ready/);

	write("server.cjs", server);
	await editor.click("File", "Run Project...");
	await editor.sees("Game / application is ready at");
	const urls = () => (existsSync(opened) ? readFileSync(opened, "utf8").trim().split("\n") : []);
	await expect.poll(urls).toEqual(["http://localhost:5173/"]);
	// The page is opened again, hence the second line in the file, while the server that runs is
	// used as it is.
	await editor.click("File", "Run Project...");
	await expect.poll(urls).toEqual(["http://localhost:5173/", "http://localhost:5173/"]);

	await editor.select("Ground");
	await editor.type(inspector().getByLabel("Name", { exact: true }).first(), "Last ground");
	await editor.keys("Control+S");
	// The number is read before the window closes, because the process should be gone afterwards.
	const pid = Number(readFileSync(pathOf("server.pid"), "utf8"));
	await editor.close();
	// On Linux this folder exists as long as the process does, so its absence means that the
	// server has ended with the window.
	await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);
	// The window was closed right after the shortcut. The exported scene must still have the new
	// name, so closing has to wait for the save and its export.
	const { meshes } = editor.readJson<PlainRecord>("public/scene/main.korvale");
	expect(meshes.map(({ name }: PlainRecord) => name)).toContain("Last ground");
});
