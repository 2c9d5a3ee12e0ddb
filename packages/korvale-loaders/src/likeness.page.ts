// The same file drawn twice: by the engine, and by three.js with its own loader. A file without lights of its own gets
// even light from all sides, and no metal, which shows nothing but its environment.

import {
	Color3,
	Engine,
	FileReading,
	FreeCamera,
	HemisphericLight,
	ImportMeshAsync,
	NullEngine,
	PBRMaterial,
	Scene,
	SetPropertyByPath,
	Vector3,
} from "korvale";
import "korvale-loaders";
import {
	AmbientLight,
	type AnimationClip,
	AnimationMixer,
	DefaultLoadingManager,
	MeshPhongMaterial,
	MeshStandardMaterial,
	type Object3D,
	PerspectiveCamera,
	Mesh as PlainMesh,
	Scene as PlainScene,
	WebGLRenderer,
} from "three";
import { MeshoptDecoder } from "three/examples/jsm/libs/meshopt_decoder.module.js";
import { GLTFLoader } from "three/examples/jsm/loaders/GLTFLoader.js";
import { KTX2Loader } from "three/examples/jsm/loaders/KTX2Loader.js";
import { MTLLoader } from "three/examples/jsm/loaders/MTLLoader.js";
import { OBJLoader } from "three/examples/jsm/loaders/OBJLoader.js";
import { STLLoader } from "three/examples/jsm/loaders/STLLoader.js";

const size = 128;

export interface Shot {
	file: string;
	/** Seconds into the first animation. */
	time: number;
	eye: [number, number, number];
	target: [number, number, number];
	/** Lit by the file's own lights; otherwise evenly from all sides. */
	isLit?: boolean;
	/** Of the model's root, with the camera moved to match. */
	scale?: number;
}

type Pixels = number[];

/**
 * A bare name such as house.obj means a fixture; a name with a slash is taken as a whole path.
 */
const url = (file: string) => (file.includes("/") ? file : `/packages/korvale-loaders/src/fixtures/${file}`);

export async function drawOurs({ file, time, eye, target, isLit, scale = 1 }: Shot): Promise<Pixels> {
	FileReading.read = null;
	const canvas = document.createElement("canvas");
	canvas.width = canvas.height = size;
	const engine = new Engine(canvas, { antialias: false });
	await engine.initialize();
	engine.setSize(size, size);
	const scene = new Scene(engine);
	scene.clearColor.set(0, 0, 0, 1);
	const { animationGroups, meshes } = await ImportMeshAsync(url(file), scene);
	// Multiplies what the root has, since a glTF root mirrors z: (1, 1, -1) at scale 100 becomes
	// (100, 100, -100).
	meshes[0]!.scaling.scaleInPlace(scale);
	// Sets each animated property straight to its value at that time, without playing. Animations
	// count 60 frames a second, so 1.2 seconds is frame 72.
	for (const { animation, target: animated } of animationGroups[0]?.targetedAnimations ?? []) {
		SetPropertyByPath(animated, animation.targetProperty, animation.evaluate(time * 60));
	}
	// The engine's z has the opposite direction.
	const camera = new FreeCamera("camera", new Vector3(eye[0], eye[1], -eye[2]).scaleInPlace(scale), scene);
	camera.fov = 0.8;
	// Scaled like the distances, so that the near plane cuts the enlarged scene at the same place.
	camera.minZ = 0.01 * scale;
	camera.setTarget(new Vector3(target[0], target[1], -target[2]).scaleInPlace(scale));
	scene.activeCamera = camera;
	if (!isLit) {
		const light = new HemisphericLight("light", Vector3.Up(), scene);
		// With white from below as well, brightness doesn't depend on where a face points. The
		// black specular keeps out highlights, which the ambient light in drawTheirs doesn't make
		// either.
		light.groundColor = new Color3(1, 1, 1);
		light.specular = new Color3(0, 0, 0);
	}
	for (const material of scene.materials) {
		if (!isLit && material instanceof PBRMaterial) {
			material.metallic = 0;
		}
	}
	await scene.whenReadyAsync();
	for (let frame = 0; frame < 3; frame++) {
		engine.beginFrame();
		scene.render();
		engine.endFrame();
	}
	// Outside of frames everything shows at once, however many shaders it needs.
	scene.render();
	const image = await createImageBitmap(await engine.readCanvas());
	engine.dispose();
	return read(image);
}

interface PlainModel {
	scene: Object3D;
	animations: AnimationClip[];
}

/** The manager of three.js says when the last image has loaded: its ".mtl" loader doesn't. */
function loadTextures(begin: () => void): Promise<void> {
	return new Promise((resolve) => {
		// Set before the loading begins, so its end can't be missed. The manager calls it when an
		// item ends, so begin must start at least one load, or the promise stays open.
		DefaultLoadingManager.onLoad = resolve;
		begin();
	});
}

async function loadTheirs(url: string, renderer: WebGLRenderer): Promise<PlainModel> {
	if (url.endsWith(".obj")) {
		const loader = new OBJLoader();
		if (/^mtllib/m.test(await (await fetch(url)).text())) {
			// The material file is taken to have the model's own name, house.mtl beside house.obj,
			// whatever the mtllib line says.
			const materials = await new MTLLoader().loadAsync(url.replace(/obj$/, "mtl"));
			await loadTextures(() => materials.preload());
			loader.setMaterials(materials);
		}
		return { scene: await loader.loadAsync(url), animations: [] };
	}
	if (url.endsWith(".stl")) {
		return { scene: new PlainMesh(await new STLLoader().loadAsync(url), new MeshPhongMaterial()), animations: [] };
	}
	return new GLTFLoader().setMeshoptDecoder(MeshoptDecoder).setKTX2Loader(new KTX2Loader().detectSupport(renderer)).loadAsync(url);
}

export async function drawTheirs({ file, time, eye, target, isLit }: Shot): Promise<Pixels> {
	// Without preserveDrawingBuffer the browser may clear the canvas before createImageBitmap
	// reads it.
	const renderer = new WebGLRenderer({ antialias: false, preserveDrawingBuffer: true });
	renderer.setPixelRatio(1);
	renderer.setSize(size, size);
	const model = await loadTheirs(url(file), renderer);
	if (model.animations[0]) {
		const mixer = new AnimationMixer(model.scene);
		mixer.clipAction(model.animations[0]).play();
		// Takes seconds, unlike the frames in drawOurs, and moves only actions that already play.
		mixer.setTime(time);
	}
	model.scene.traverse((node) => {
		if (!isLit && node instanceof PlainMesh && node.material instanceof MeshStandardMaterial) {
			node.material.metalness = 0;
		}
	});
	const scene = new PlainScene();
	scene.add(model.scene);
	if (!isLit) {
		// A matt surface in three.js gives back 1/π of the light that falls on it, so an intensity
		// of π shows its colour at full value.
		scene.add(new AmbientLight(0xffffff, Math.PI));
	}
	// Takes degrees: 0.8 radians, the field of view in drawOurs, is about 45.8. The aspect ratio
	// is 1 because both pictures are squares.
	const camera = new PerspectiveCamera((0.8 * 180) / Math.PI, 1, 0.01, 1000);
	camera.position.set(...eye);
	camera.lookAt(...target);
	renderer.render(scene, camera);
	const image = await createImageBitmap(renderer.domElement);
	renderer.dispose();
	return read(image);
}

function read(image: ImageBitmap): Pixels {
	const canvas = new OffscreenCanvas(size, size);
	const context = canvas.getContext("2d")!;
	context.drawImage(image, 0, 0, size, size);
	return [...context.getImageData(0, 0, size, size).data];
}

interface LargeLoad {
	workers: number;
	vertices: number;
	error: string;
}

export const loadLargeObj = (text: string) => loadLarge(new Blob([text]), ".obj");

export function loadLargeStl(triangles: number): Promise<LargeLoad> {
	// A binary STL has 80 bytes of header, 4 of count and 50 for each triangle: 50,000 triangles
	// make 2,500,084 bytes. The corners stay zero, since only the number of vertices is looked at.
	const bytes = new Uint8Array(84 + triangles * 50);
	new DataView(bytes.buffer).setUint32(80, triangles, true);
	return loadLarge(new Blob([bytes]), ".stl");
}

/** How many workers a file takes, and what comes of it. */
async function loadLarge(file: Blob, pluginExtension: string): Promise<LargeLoad> {
	FileReading.read = null;
	const scene = new Scene(new NullEngine());
	const { Worker } = globalThis;
	let workers = 0;
	// Replaces the global class while the load runs and counts each worker constructed; one that
	// an earlier load started doesn't show up.
	globalThis.Worker = class extends Worker {
		constructor(...values: ConstructorParameters<typeof Worker>) {
			super(...values);
			workers++;
		}
	};
	let error = "";
	// A blob address has no file ending, so pluginExtension says which loader to use. Catching the
	// failure also makes sure that the real Worker is put back below.
	await ImportMeshAsync(URL.createObjectURL(file), scene, { pluginExtension }).catch((reason: Error) => {
		error = reason.message;
	});
	globalThis.Worker = Worker;
	return { workers, vertices: scene.getTotalVertices(), error };
}
