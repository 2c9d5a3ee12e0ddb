// Interfaces for `images.page.test.ts`: each case shows one, changes one value, and shows it again.

import { FreeCamera, Layer, MeshBuilder, RawTexture, Scene, StandardMaterial, Vector3 } from "korvale";
import { compareImages, openTestEngine, type TestEngine } from "../../korvale/src/draw/testEngine.page.ts";
import { AdvancedDynamicTexture, Button, Column, type Container, type Control, Image, Row, Text } from "./index.ts";

const [width, height] = [160, 96];
/** Vertical stripes, red and blue in turn. */
async function makeStripes(count: number, width: number): Promise<string> {
	const context = new OffscreenCanvas(count * width, 20).getContext("2d")!;
	for (let index = 0; index < count; index++) {
		context.fillStyle = index % 2 ? "blue" : "red";
		context.fillRect(index * width, 0, width, 20);
	}
	const bytes = new Uint8Array(await (await context.canvas.convertToBlob()).arrayBuffer());
	// Without a type, convertToBlob makes a PNG, which matches the prefix. Each byte becomes one
	// argument of fromCharCode, so the file has to stay small.
	return `data:image/png;base64,${btoa(String.fromCharCode(...bytes))}`;
}

/**
 * Awaited while the module loads, so the cases below can use it without waiting.
 */
const imageUrl = await makeStripes(2, 20);

let testEngine: TestEngine;
const read = (scene: Scene) => testEngine.read(scene);

export async function open(webgpu: boolean): Promise<boolean> {
	const opened = await openTestEngine(webgpu, width, height);
	testEngine = opened ?? testEngine;
	return opened !== null;
}

function makeScene(): Scene {
	const scene = new Scene(testEngine.engine);
	new FreeCamera("camera", new Vector3(0, 0, -5), scene);
	const material = new StandardMaterial("green", scene);
	material.diffuseColor.set(0, 0, 0);
	// Without lighting, the box shows its emissive colour alone, so a pixel on it can be compared
	// with exact green.
	material.emissiveColor.set(0, 1, 0);
	material.disableLighting = true;
	MeshBuilder.CreateBox("box", { size: 1 }, scene).material = material;
	return scene;
}

const text = () => new Text("text", "Play the game");
const filled = <T extends Container>(container: T): T => {
	container.background = "#ff8800";
	container.add(text()).fontSize = 12;
	container.add(new Button("button")).add(new Text("", "!")).fontSize = 12;
	return container;
};

/**
 * Each key is the field that its case changes, and make sets up what the change needs to be
 * visible. A text box as wide as its content would hide textAlignment, so it gets the full width;
 * the border gets a colour before its width changes. The 40 by 20 image covers 160 by 80 of the
 * 160 by 96 view when contained, and all of it when stretched. The parameter is never so that
 * changes for different classes fit one table.
 */
const cases: Record<string, [make: () => Control, change: (control: never) => void]> = {
	isVisible: [text, (control: Text) => (control.isVisible = false)],
	alpha: [text, (control: Text) => (control.alpha = 0.3)],
	left: [text, (control: Text) => (control.left = 20)],
	top: [text, (control: Text) => (control.top = 20)],
	horizontalAlignment: [text, (control: Text) => (control.horizontalAlignment = "left")],
	verticalAlignment: [text, (control: Text) => (control.verticalAlignment = "bottom")],
	text: [text, (control: Text) => (control.text = "Stop")],
	color: [text, (control: Text) => (control.color = "red")],
	fontSize: [text, (control: Text) => (control.fontSize = 26)],
	fontFamily: [text, (control: Text) => (control.fontFamily = "monospace")],
	fontWeight: [text, (control: Text) => (control.fontWeight = "bold")],
	textAlignment: [() => Object.assign(text(), { width: "100%" }), (control: Text) => (control.textAlignment = "right")],
	width: [() => filled(new Column()), (control: Column) => (control.width = "90%")],
	height: [() => filled(new Column()), (control: Column) => (control.height = 90)],
	background: [() => filled(new Row()), (control: Row) => (control.background = "blue")],
	borderColor: [() => filled(new Row()), (control: Row) => (control.borderColor = "white")],
	borderWidth: [() => Object.assign(filled(new Row()), { borderColor: "white" }), (control: Row) => (control.borderWidth = 5)],
	cornerRadius: [() => filled(new Row()), (control: Row) => (control.cornerRadius = 20)],
	padding: [() => filled(new Row()), (control: Row) => (control.padding = 12)],
	gap: [() => filled(new Row()), (control: Row) => (control.gap = 20)],
	source: [() => new Image("image"), (control: Image) => (control.source = imageUrl)],
	stretch: [
		() => Object.assign(new Image("image", imageUrl), { width: "100%", height: "100%" }),
		(control: Image) => (control.stretch = "fill"),
	],
};

export const caseNames = () => Object.keys(cases);

/** Waits for the images that an interface has asked for. */
async function settle(scene: Scene): Promise<void> {
	const controls = scene.textures.flatMap((texture) => (texture instanceof AdvancedDynamicTexture ? [...texture.root.walk()] : []));
	// Reading version starts a load that is due, and a failed load counts too, so a bad source
	// doesn't hang the loop. The list is made once, and an image that has loaded before isn't
	// waited for again.
	while (controls.some((control) => control instanceof Image && control.source && control.version === 0)) {
		await new Promise((resolve) => setTimeout(resolve, 10));
	}
}

export async function tryCase(name: string): Promise<{ changed: number; still: number }> {
	const [make, change] = cases[name]!;
	const scene = makeScene();
	const gui = AdvancedDynamicTexture.CreateFullscreenUI("gui", true, scene);
	const control = gui.root.add(make());
	await settle(scene);
	const before = await read(scene);
	// Two pictures without a change between them give still; changed compares the same first
	// picture with the one after the change.
	const still = compareImages(before, await read(scene));
	change(control as never);
	await settle(scene);
	const changed = compareImages(before, await read(scene));
	scene.dispose();
	return { changed, still };
}

/** How often an interface is painted while two views of different size show it, as for two players, and how wide. */
export async function countPaintings() {
	document.body.innerHTML = '<canvas style="width:100px;height:60px"></canvas><canvas style="width:40px;height:30px"></canvas>';
	const [main, inset] = document.querySelectorAll("canvas");
	const scene = makeScene();
	const { engine } = testEngine;
	const gui = AdvancedDynamicTexture.CreateFullscreenUI("gui", true, scene);
	gui.root.add(text());
	let count = 0;
	// Replaces the painting of this one texture by a counter, so the count tells how often it was
	// asked for.
	gui.update = () => void count++;
	engine.registerView(main!, scene.activeCamera!);
	engine.registerView(inset!, scene.activeCamera!);
	const render = () => scene.render();
	engine.runRenderLoop(render);
	for (let frame = 0; frame < 5; frame++) {
		await new Promise<void>((resolve) => void engine.onEndFrameObservable.addOnce(() => resolve()));
	}
	engine.stopRenderLoop(render);
	// The engine is shared with the other cases, which mustn't draw into these views.
	engine.views = [];
	const { width } = gui.getSize();
	scene.dispose();
	return { count, width };
}

/** How often an interface is painted: at first, while nothing changes, and when a font has come. */
export async function countFontPaintings(): Promise<number[]> {
	const scene = makeScene();
	const gui = AdvancedDynamicTexture.CreateFullscreenUI("gui", true, scene);
	gui.root.add(text());
	let count = 0;
	gui.update = () => void count++;
	const counts: number[] = [];
	for (const hasCome of [false, false, true]) {
		if (hasCome) {
			// Stands for an arriving font, so that none has to be loaded. The counts are running
			// totals: 1, 1, 2 means one painting at first, none in between and one more after the
			// event.
			document.fonts.dispatchEvent(new Event("loadingdone"));
		}
		await read(scene);
		counts.push(count);
	}
	scene.dispose();
	return counts;
}

/** Width of the interface in its own pixels: on this page, and for a picture that is twice as fine. */
export async function tryScale(): Promise<number[]> {
	const scene = makeScene();
	const gui = AdvancedDynamicTexture.CreateFullscreenUI("gui", true, scene);
	gui.root.add(text());
	const widths: number[] = [];
	for (const scale of [null, 2]) {
		testEngine.engine.interfaceScale = scale;
		await read(scene);
		widths.push((gui.root as unknown as { _box: { width: number } })._box.width);
	}
	// The shared engine goes back to null, as in the first pass, before another case uses it.
	testEngine.engine.interfaceScale = null;
	scene.dispose();
	return widths;
}

/** The amounts of red across fine stripes that are shown much smaller than they are in the file. */
export async function tryIcon(): Promise<number[]> {
	const scene = makeScene();
	const gui = AdvancedDynamicTexture.CreateFullscreenUI("gui", true, scene);
	// 960 file pixels shrink to 60, so 16 of them, more than five stripes, fall on each shown
	// pixel. Blended evenly, the samples are alike; picking single file pixels would give pure red
	// or blue.
	gui.root.add(Object.assign(new Image("icon", await makeStripes(320, 3)), { width: 60, height: 20, stretch: "fill" }));
	await settle(scene);
	const pixels = await read(scene);
	scene.dispose();
	// Centred in a view 160 wide, the icon spans 50 to 110, so samples from 60 to 99 stay clear of
	// its edges.
	return Array.from({ length: 40 }, (_, index) => colorAt(pixels, 60 + index, 48)[0]!);
}

/**
 * Four bytes a pixel, row by row, of which alpha is left out: (2, 2) starts at byte (2 * 160 + 2)
 * * 4 = 1288.
 */
const colorAt = (pixels: Uint8ClampedArray, x: number, y: number) => [...pixels.slice((y * width + x) * 4, (y * width + x) * 4 + 3)];

/** What stands in the middle and in the corner: under a layer, without it, and before a background. */
export async function tryLayer() {
	const scene = makeScene();
	const layer = new Layer("layer", scene);
	layer.texture = new RawTexture(new Uint8Array([255, 0, 0, 255]), 1, 1, scene);
	const look = async () => {
		const pixels = await read(scene);
		// The middle lies on the green box and the corner beside it, so the pair tells a layer in
		// front from one behind.
		return [colorAt(pixels, 80, 48), colorAt(pixels, 2, 2)];
	};
	const over = await look();
	layer.isBackground = true;
	const behind = await look();
	layer.isEnabled = false;
	const hidden = await look();
	scene.dispose();
	return { over, behind, hidden };
}

/** A record gives the same image again, in a view of another size too; a button in it tells its click. */
export async function tryFile() {
	const scene = makeScene();
	const gui = AdvancedDynamicTexture.CreateFullscreenUI("gui", true, scene);
	const column = gui.root.add(filled(new Column("column")));
	// The record keeps "map.png", as the rewriter isn't among the fields; parseContent is
	// therefore given one of its own.
	column.add(new Image("image", "map.png")).urlRewriter = () => imageUrl;
	await settle(scene);
	const before = await read(scene);
	// Goes through JSON text, as a file would hold it, so a value that JSON can't carry would be
	// lost here.
	const content = JSON.parse(JSON.stringify(gui.serializeContent()));
	gui.parseContent(content, (url) => (url === "map.png" ? imageUrl : url));
	await settle(scene);
	const difference = compareImages(before, await read(scene));

	const clicked: string[] = [];
	for (const control of gui.root.walk()) {
		if (control instanceof Button) {
			control.onClickObservable.add(() => clicked.push(control.name));
			// The box is from the last draw, so the picture read above has to come first.
			const { left, top } = (control as unknown as { _box: { left: number; top: number } })._box;
			scene.pointerX = left + 5;
			scene.pointerY = top + 5;
		}
	}
	gui.layer.answerTap!(scene.pointerX, scene.pointerY);
	// Beside the centred button at the same height: this tap must add no click.
	gui.layer.answerTap!(1, scene.pointerY);
	let refused = "";
	try {
		gui.parseContent({ root: { className: "Nothing" } });
	} catch (error) {
		refused = String(error);
	}
	const controls = [...gui.root.walk()].length;
	gui.dispose();
	// Both lists are read after gui.dispose, so 0 means that neither a layer nor a texture has
	// stayed in the scene.
	return { difference, clicked, refused, controls, left: scene.layers.length + scene.textures.length };
}
