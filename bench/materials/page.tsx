/*
 * Measures, within the page, what inspectors, materials and decals cost, and hands the functions
 * for it to a driver through `window`. Drawing goes through a stage, which has a canvas, engine
 * and scene of its own: `draw` is what gets timed, and `finish` then empties the GPU's queue
 * outside the timing. The measuring loops start at a negative round, whose times are dropped, so
 * that compiling and first-time setup don't count. The inspector and the plain inputs take turns
 * in the same `root` element. `showDraggable` differs from the rest: it leaves its inspector
 * mounted and its frame loop running, so it has to be called last.
 */
import "../../src/ui/theme.css";
import {
	type AbstractMesh,
	DirectionalLight,
	Engine,
	FreeCamera,
	type Material,
	MeshBuilder,
	PBRMaterial,
	PreparePicking,
	Scene,
	StandardMaterial,
	Texture,
	Vector3,
} from "korvale";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { on } from "../../src/editor/fields/row-kinds.ts";
import { Rows } from "../../src/editor/fields/rows.tsx";
import { DecalPainter, decalsConfiguration } from "../../src/editor/layout/inspector/decals/painter.ts";
import { findInspectors } from "../../src/editor/layout/inspector/object-inspector.ts";
import type { Editor } from "../../src/editor/main.tsx";
import { libraryMaterialCommands, materialCommands } from "../../src/project/material-commands.ts";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";

/**
 * The slots of a physical material that `measureInspector` fills, so that its inspector has eleven
 * textures to show.
 */
const textures = [
	"albedoTexture",
	"bumpTexture",
	"reflectivityTexture",
	"microSurfaceTexture",
	"ambientTexture",
	"opacityTexture",
	"reflectionTexture",
	"metallicTexture",
	"metallicReflectanceTexture",
	"emissiveTexture",
	"lightmapTexture",
];

const noop = () => {};
const drawPlain = (index: number) => <input key={index} value={`text ${index}`} onChange={noop} />;
/**
 * `toSorted` leaves the given array as it is. For an even count this takes the upper of the two
 * middle values: of 1, 2, 3 and 4 it is 3.
 */
const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;

/**
 * Joins the rows of every inspector found for the object into one list, each bound to that object.
 * Without an editor given, each call makes a new one.
 */
function inspectorOf(object: object, editor = createSceneEditor().editor) {
	return <Rows rows={findInspectors(object).map(({ rows }) => on(() => object as never, rows))} object={object} editor={editor} />;
}

/** What the next frame needs: sections that aren't seen can wait. */
function layOutSeen(host: HTMLElement): void {
	// Asking for a box forces the browser to compute the layout at once, so that it falls within
	// the measured time.
	host.getBoundingClientRect();
	for (const section of host.querySelectorAll("section")) {
		// The sections are taken in document order, so the first one that begins below the window
		// ends the search.
		if (section.getBoundingClientRect().top > window.innerHeight) {
			break;
		}
		section.querySelector("[data-fields]")?.getBoundingClientRect();
	}
}

/** Milliseconds for the inspector of a mesh with a rich material, and for as many plain inputs. */
function measureInspector(rounds: number): { inspector: number; plain: number; inputs: number } {
	const { editor, scene } = createSceneEditor();
	const ball = MeshBuilder.CreateSphere("ball", { diameter: 100 }, scene);
	const material = new PBRMaterial("rich", scene);
	for (const name of textures) {
		// The texture is made without a URL and is given one only afterwards: the inspector has a
		// path to show, but the constructor has nothing to fetch.
		Object.assign(material, { [name]: Object.assign(new Texture(null, scene), { url: "assets/wood.png" }) });
	}
	ball.material = material;
	const host = document.getElementById("root")!;
	let inputs = 0;
	// `flushSync` makes React render before it returns; otherwise the clock would stop before the
	// work was done. Unmounting comes after the time is taken, and leaves the host empty for the
	// next mount.
	const mount = (make: () => React.ReactNode) => {
		const root = createRoot(host);
		const start = performance.now();
		flushSync(() => root.render(make()));
		layOutSeen(host);
		const time = performance.now() - start;
		// Counted at the first mount, which is an inspector's, and kept from then on. The plain
		// list that follows in the same round already needs the number.
		inputs ||= host.querySelectorAll("input, textarea, [role=switch], [role=combobox], fieldset").length;
		flushSync(() => root.unmount());
		return time;
	};
	const times: [number, number][] = [];
	// Five rounds go by before times are kept: with 20 rounds asked for, 25 are run.
	for (let round = -5; round < rounds; round++) {
		const inspector = mount(() => inspectorOf(ball, editor));
		const plain = mount(() => Array.from({ length: inputs }, (_, index) => drawPlain(index)));
		if (round >= 0) {
			times.push([inspector, plain]);
		}
	}
	return { inspector: median(times.map(([time]) => time)), plain: median(times.map(([, time]) => time)), inputs };
}

/**
 * A scene with an engine and canvas of its own, so that two can be measured side by side without
 * sharing any state of the GPU.
 */
interface Stage {
	scene: Scene;
	canvas: HTMLCanvasElement;
	draw(): void;
	/** Waits for the GPU: its backlog must not count in the next measurement. */
	finish(): void;
	end(): void;
}

async function openStage(size = 64): Promise<Stage> {
	const canvas = document.body.appendChild(Object.assign(document.createElement("canvas"), { width: size, height: size }));
	// Fixed in a corner, the canvas doesn't push the inspector about.
	canvas.style.cssText = `position: fixed; right: 0; bottom: 0; width: ${size}px; height: ${size}px`;
	const engine = new Engine(canvas);
	await engine.initialize();
	const scene = new Scene(engine);
	new FreeCamera("camera", new Vector3(0, 0, -60), scene).maxZ = 1000;
	new DirectionalLight("sun", new Vector3(0, -1, 0.2), scene);
	// A canvas has one context, so this is the very one that the engine draws with, and reading
	// from it waits for the engine's commands.
	const context = canvas.getContext("webgl2")!;
	return {
		scene,
		canvas,
		draw() {
			engine.beginFrame();
			scene.render();
			engine.endFrame();
		},
		// `readPixels` into an array can return only when the commands before it are done, even
		// for a single pixel.
		finish: () => context.readPixels(0, 0, 1, 1, context.RGBA, context.UNSIGNED_BYTE, new Uint8Array(4)),
		end() {
			engine.dispose();
			canvas.remove();
		},
	};
}

/** A thousand boxes that share twenty materials. */
function addBoxes(scene: Scene, make: (scene: Scene) => Material): AbstractMesh[] {
	// Each material is shared by 50 boxes, as the index is taken modulo 20.
	const materials = Array.from({ length: 20 }, () => make(scene));
	return Array.from({ length: 1000 }, (_, index) => {
		const box = MeshBuilder.CreateBox(`box ${index}`, { size: 1 }, scene);
		// The boxes fill a grid of 10 by 10 by 10, two units apart. Box 457 stands at x = 7 * 2 -
		// 9 = 5, y = 5 * 2 - 9 = 1 and z = 4 * 2 = 8.
		box.position.set((index % 10) * 2 - 9, (Math.floor(index / 10) % 10) * 2 - 9, Math.floor(index / 100) * 2);
		box.material = materials[index % 20]!;
		return box;
	});
}

const kinds = [...materialCommands, ...libraryMaterialCommands];

/** The CPU time of a frame: each kind of material by its name, in that of standard materials. */
async function compareMaterials(frames: number): Promise<Record<string, number>> {
	const ratios: Record<string, number> = {};
	for (const { text, make } of kinds) {
		// Each kind gets two new stages, which are ended before the next kind: browsers allow only
		// a limited number of live WebGL contexts.
		const sides = [await openStage(), await openStage()];
		const makers = [(scene: Scene) => new StandardMaterial("plain", scene), (scene: Scene) => make(scene)];
		const boxes = sides.map(({ scene }, index) => addBoxes(scene, makers[index]!));
		const times: number[][] = [[], []];
		for (let frame = -15; frame < frames; frame++) {
			for (const [index, side] of sides.entries()) {
				// One box turns per frame, so no two frames are alike. The mask also keeps
				// negative frames in range: -15 & 511 is 497.
				boxes[index]![frame & 511]!.rotation.y = frame;
				const start = performance.now();
				side.draw();
				const time = performance.now() - start;
				side.finish();
				if (frame >= 0) {
					times[index]!.push(time);
				}
			}
			// Gives the browser a turn between frames, so that the loop isn't one long task.
			await new Promise((resolve) => setTimeout(resolve));
		}
		// The order is that of `makers`: standard first, own second. Medians of 2 ms and 3 ms give
		// a ratio of 1.5.
		const [plain, own] = times.map(median);
		ratios[text] = own! / plain!;
		// `end` can be taken off its stage because it uses the variables of `openStage` and not
		// `this`.
		for (const { end } of sides) {
			end();
		}
	}
	return ratios;
}

/** Draws a scene in which something moves by itself, beside the inspector of a physical material. */
async function showDraggable(): Promise<void> {
	const stage = await openStage(256);
	const boxes = addBoxes(stage.scene, (scene) => new PBRMaterial("physical", scene));
	const { editor } = createSceneEditor();
	// The editor's preview gets the scene and engine of the stage, so that the inspector works on
	// the scene that is being drawn.
	Object.assign(editor.layout.preview, { scene: stage.scene, engine: stage.scene.getEngine() });
	createRoot(document.getElementById("root")!).render(inspectorOf(boxes[0]!.material!, editor));
	let frames = 0;
	const frame = () => {
		// The index is taken before the increment and the angle after it: the first frame turns
		// box 0 to 1.
		boxes[frames++ & 511]!.rotation.y = frames;
		stage.draw();
		stage.finish();
		requestAnimationFrame(frame);
	};
	frame();
	// The function reads the live counter, so the driver can take the difference of two calls.
	Object.assign(window, { countFrames: () => frames });
}

/** The longest that a move of the pointer blocks the main thread, the frame that follows included. */
async function paintDecals(moves: number): Promise<{ longest: number; triangles: number }> {
	const stage = await openStage(256);
	const { scene, canvas } = stage;
	const ball = MeshBuilder.CreateSphere("ball", { diameter: 40, segments: 501 }, scene);
	ball.material = new StandardMaterial("ball", scene);
	const preview = { scene, canvas, claimPointer: () => noop };
	const painter = new DecalPainter({ layout: { preview } } as unknown as Editor); // the members that it uses
	painter.material = new StandardMaterial("decal", scene);
	decalsConfiguration.size.set(4, 4, 4);
	// Awaited before the first move, so that preparing the meshes isn't counted as a pause.
	await PreparePicking(scene.meshes);
	stage.draw();
	stage.finish();
	let longest = 0;
	for (let move = -5; move < moves; move++) {
		// The position is set on the scene itself, as the event made below carries none. It stays
		// within 60 pixels of the canvas's centre, from 68 to 188.
		[scene.pointerX, scene.pointerY] = [128 + 60 * Math.sin(move), 128 + 60 * Math.cos(move * 0.7)];
		const start = performance.now();
		// Listeners run before `dispatchEvent` returns, so the time covers what the painter does
		// at once for the move, and then the frame.
		canvas.dispatchEvent(new PointerEvent("pointermove", { ctrlKey: true }));
		stage.draw();
		const time = performance.now() - start;
		stage.finish();
		if (move >= 0) {
			longest = Math.max(longest, time);
		}
		await new Promise((resolve) => setTimeout(resolve));
	}
	// Three indices make a triangle. They are read while the scene still exists.
	const { length } = ball.getIndices()!;
	painter.end();
	stage.end();
	return { longest, triangles: length / 3 };
}

Object.assign(window, { measureInspector, compareMaterials, showDraggable, paintDecals });
