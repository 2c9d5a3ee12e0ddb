/*
 * Makes one change after another to a field of 400 boxes and a marker scene above it, and measures
 * what each redraw costs and shows. `openScenes` builds both scenes, `changes` holds the steps,
 * and `change` runs them in a render loop, waits until no new frames come, and compares the last
 * image from the loop with one drawn directly. The steps share their scenes and build on each
 * other, so their order matters: the joint must exist before it moves, and the marker that one
 * step hides comes back in a later one.
 */
import {
	Bone,
	Color3,
	DefaultRenderingPipeline,
	FreeCamera,
	type Mesh,
	MeshBuilder,
	PBRMaterial,
	Scene,
	SelectionOutlineLayer,
	Skeleton,
	TransformNode,
	Vector3,
} from "../../index.ts";
import { compareImages, countDrawn, openTestEngine } from "../testEngine.page.ts";

const [width, height] = [160, 120];
const side = 20;
const testEngine = (await openTestEngine(false, width, height))!; // WebGL is offered everywhere
const canvas = testEngine.engine.getRenderingCanvas()!;

/** Of the present frame. */
const drawnNow = countDrawn();

function addBox(scene: Scene, [x, y, z]: [number, number, number], color: Color3): Mesh {
	const box = MeshBuilder.CreateBox("box", { size: 1 }, scene);
	box.position.set(x, y, z);
	const material = new PBRMaterial("color", scene);
	material.unlit = true;
	material.albedoColor = color;
	box.material = material;
	return box;
}

/** A field of boxes, and a marker in a scene that lies over it, as editors have them. */
function openScenes() {
	const [scene, helpers] = [new Scene(testEngine.engine), new Scene(testEngine.engine)];
	// The helpers are rendered second, onto the first scene's image, so clearing here would wipe
	// out the boxes.
	helpers.autoClear = helpers.postProcessesEnabled = false;
	const camera = new FreeCamera("camera", new Vector3(0, 12, -22), scene);
	camera.setTarget(new Vector3(0, 0, 0));
	// Both scenes look through one camera, so a marker stays in line with its box when the camera
	// moves.
	helpers.activeCamera = camera;
	const boxes = Array.from({ length: side * side }, (_, index) => {
		// Index 45 gives across 5 and depth 2, so that box starts at x = (5 - 10) * 1.5 = -7.5 and
		// z = (2 - 10) * 1.5 = -12.
		const [across, depth] = [index % side, Math.floor(index / side)];
		return addBox(scene, [(across - side / 2) * 1.5, 0, (depth - side / 2) * 1.5], new Color3(across / side, depth / side, 0.5));
	});
	const marker = addBox(helpers, [0, 2, 0], new Color3(1, 1, 1));
	const draw = () => {
		scene.render();
		helpers.render();
	};
	return { scene, helpers, camera, boxes, marker, draw };
}

const changes: Record<string, (scenes: ReturnType<typeof openScenes>) => void> = {
	"a box moves a little": ({ boxes }) => void (boxes[30]!.position.y += 0.5),
	"a box goes to the other end": ({ boxes }) => void (boxes[45]!.position.x = 9),
	"a box grows, and two others turn": ({ boxes }) => {
		boxes[110]!.scaling.set(1, 3, 1);
		boxes[5]!.rotation.y = 0.6;
		boxes[390]!.rotation.x = 0.6;
	},
	"a marker follows a box": ({ boxes, marker }) => {
		boxes[210]!.position.y = 2;
		marker.position.copyFrom(boxes[210]!.position).addInPlace(new Vector3(0, 1.5, 0));
	},
	"a box comes up to the camera": ({ boxes }) => boxes[12]!.position.set(0, 11, -20.5),
	"and goes behind it": ({ boxes }) => boxes[12]!.position.set(0, 12, -30),
	"a color changes while a box moves": ({ boxes }) => {
		(boxes[250]!.material as PBRMaterial).albedoColor = new Color3(1, 0, 0);
		boxes[251]!.position.y = 1;
	},
	"a marker goes": ({ marker }) => void (marker.isVisible = false),
	"the camera moves with a box": ({ camera, boxes }) => {
		camera.position.x += 1;
		boxes[60]!.position.y = 1;
	},
	"a box moves again": ({ boxes }) => void (boxes[60]!.position.y = 0),
	"a box hangs on a joint, and so does another": ({ scene, boxes }) => {
		const joint = new TransformNode("joint", scene);
		const [figure, hat] = [boxes[300]!, boxes[25]!];
		const count = figure.getTotalVertices() * 4;
		// Each vertex has four entries. Only the first weighs 1, and all indices are 0, so the
		// whole box follows the one bone.
		const weights = Float32Array.from({ length: count }, (_, index) => (index % 4 === 0 ? 1 : 0));
		figure.setVerticesData("matricesIndices", new Float32Array(count));
		figure.setVerticesData("matricesWeights", weights);
		figure.skeleton = new Skeleton("bones", "bones", scene);
		new Bone("bone", figure.skeleton).linkTransformNode(joint);
		hat.parent = joint;
	},
	"the joint moves": ({ scene }) => void (scene.getTransformNodeByName("joint")!.position.y = 1.5),
	"a box is selected, and moves": ({ scene, boxes }) => {
		new SelectionOutlineLayer("selection", scene).addSelection(boxes[110]!);
		boxes[110]!.position.y = 1;
	},
	"the selected box moves on": ({ boxes }) => void (boxes[110]!.position.y = 2),
	"a box behind it moves": ({ boxes }) => void (boxes[130]!.position.y = 2),
	"the scene gets darker": ({ scene, camera }) => {
		new DefaultRenderingPipeline("dark", true, scene, [camera]).imageProcessing!.exposure = 0.3;
	},
	"a marker moves over the dark scene": ({ marker }) => {
		marker.isVisible = true;
		marker.position.x += 1;
	},
	"and once more": ({ marker }) => void (marker.position.x += 1),
};

/** For each change how far the canvas is from a frame drawn anew, and which part of all instances was drawn for it. */
export async function change(): Promise<Record<string, { difference: number; drawn: number }>> {
	const { engine } = testEngine;
	const renderer = engine.renderer!;
	const scenes = openScenes();
	await scenes.scene.whenReadyAsync();
	await scenes.helpers.whenReadyAsync();
	const paper = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true })!;
	const grab = () => {
		// Replaces the old pixels, transparent ones too, where the default mode would blend the
		// new image over the last one.
		paper.globalCompositeOperation = "copy";
		paper.drawImage(canvas, 0, 0);
		return paper.getImageData(0, 0, width, height).data;
	};
	let shown = grab();
	let [frames, quiet] = [renderer.frameCount, 0];
	engine.onEndFrameObservable.add(() => {
		// Counts loop frames in a row that brought nothing new while the renderer had nothing left
		// to catch up on. Any other frame starts the count again.
		quiet = renderer.frameCount === frames && !renderer.isBehind ? quiet + 1 : 0;
		if (renderer.frameCount !== frames) {
			frames = renderer.frameCount;
			// Grabbed as soon as the frame ends, because a WebGL canvas may lose its content once
			// the browser has shown it.
			shown = grab();
		}
	});
	const rest = async () => {
		quiet = 0;
		// Three quiet frames count as rest. The limit of 300 keeps a scene that never settles from
		// hanging the test.
		for (let frame = 0; frame < 300 && quiet < 3; frame++) {
			await new Promise(requestAnimationFrame);
		}
	};
	engine.runRenderLoop(scenes.draw);
	const results: Record<string, { difference: number; drawn: number }> = {};
	for (const [name, make] of Object.entries(changes)) {
		// The direct draw of the step before may still have effects in the loop, which must not
		// count towards this change.
		await rest();
		drawnNow.instances = 0;
		make(scenes);
		await rest();
		// With 400 boxes, 100 drawn instances give 0.25.
		const drawn = drawnNow.instances / scenes.boxes.length;
		const image = shown;
		// Nothing may be awaited between this draw and the grab after it, or the loop could put
		// another frame on the canvas.
		scenes.draw();
		results[name] = { difference: compareImages(image, grab()), drawn };
	}
	engine.stopRenderLoop();
	return results;
}
