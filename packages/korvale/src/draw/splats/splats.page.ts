// For `splats.page.test.ts`: small groups of splats, and the colours at points of their image.

import type { WebGPURenderer } from "three/webgpu";
import {
	Color4,
	DefaultRenderingPipeline,
	FreeCamera,
	GaussianSplattingCompoundMesh,
	GaussianSplattingMesh,
	type GaussianSplattingPartProxyMesh,
	MeshBuilder,
	Scene,
	StandardMaterial,
	Vector3,
} from "../../index.ts";
import { openTestEngine, type TestEngine } from "../testEngine.page.ts";

/**
 * The sample points in `readColors` and the middle pixel in `focus` are fixed for this size;
 * change them together.
 */
const size = 64;
let testEngine: TestEngine;

export async function open(webgpu: boolean): Promise<boolean> {
	const opened = await openTestEngine(webgpu, size, size);
	// A failed start keeps the engine of an earlier one and is reported as false.
	testEngine = opened ?? testEngine;
	return opened !== null;
}

type Splat = {
	position?: [number, number, number];
	sizes?: [number, number, number];
	color: [number, number, number, number];
	/**
	 * The cosine of half the angle, then the axis times its sine; the default is no turn.
	 */
	rotation?: [number, number, number, number];
};

export function makeSplats(scene: Scene, splats: Splat[], harmonics: Uint8Array[] | null = null): GaussianSplattingMesh {
	// Each splat takes 32 bytes: six floats for position and sizes, then four bytes of colour and
	// four of rotation.
	const bytes = new Uint8Array(splats.length * 32);
	for (const [index, { position = [0, 0, 0], sizes = [4, 4, 4], color, rotation = [1, 0, 0, 0] }] of splats.entries()) {
		new Float32Array(bytes.buffer, index * 32, 6).set([...position, ...sizes]);
		// Maps -1 to 1 onto bytes: 0 becomes 128, and 0.924 becomes 246. 1 would give 256, which
		// wraps to 0 in a byte array and so reads as -1; hence the limit of 255.
		bytes.set([...color, ...rotation.map((value) => Math.min(255, Math.round(value * 128 + 128)))], index * 32 + 24);
	}
	const mesh = new GaussianSplattingMesh("capture", scene);
	mesh.updateData(bytes, harmonics);
	// The mesh only supplies data to a compound, and should not be drawn by itself as well.
	scene.removeMesh(mesh);
	return mesh;
}

const [red, green] = [
	[255, 0, 0, 255],
	[0, 255, 0, 255],
] as [number, number, number, number][];

/** What each case shows in the middle, right, above, and above to the right. */
const cases: Record<string, (scene: Scene, camera: FreeCamera, add: (...splats: Splat[]) => GaussianSplattingPartProxyMesh) => unknown> = {
	"a spot": (_scene, _camera, add) => add({ color: red! }),
	"one in front of another": (_scene, _camera, add) => {
		add({ color: red! });
		// The camera stands at z = -60, so -8 is nearer to it than the red spot at 0.
		add({ color: green! }).position.z = -8;
	},
	"the same from behind": (_scene, camera, add) => {
		add({ color: red! });
		add({ color: green! }).position.z = -8;
		camera.position.z = 60;
		// Must follow the move: the direction is worked out from the camera's new position.
		camera.setTarget(Vector3.Zero());
	},
	"within one capture": (_scene, _camera, add) => add({ color: green!, position: [0, 0, -8] }, { color: red! }),
	"the nearest of thousands": (_scene, _camera, add) =>
		add({ color: green!, position: [0, 0, -8] }, ...Array.from({ length: 3000 }, (): Splat => ({ color: red!, sizes: [1, 1, 1] }))),
	"long, leaning to the right": (_scene, _camera, add) =>
		add({ color: red!, sizes: [12, 0.5, 0.5], rotation: [Math.cos(Math.PI / 8), 0, 0, Math.sin(Math.PI / 8)] }),
	"long, turned by its part": (_scene, _camera, add) => {
		// An eighth of a turn, the same lean as the case before gets from its splat's own
		// rotation, so both expect the same letters.
		add({ color: red!, sizes: [12, 0.5, 0.5] }).rotation.z = Math.PI / 4;
	},
	"behind a mesh": (scene, _camera, add) => {
		add({ color: red! });
		placeWall(scene, -10);
	},
	"in front of a mesh": (scene, _camera, add) => {
		add({ color: red! });
		placeWall(scene, 10);
	},
	"far beyond the origin, behind glass": (scene, _camera, add) => {
		// The compound stays at the origin, 60 from the camera and nearer than the glass at 80,
		// while this spot is 160 away. Sorted by the compound's place, the spot would be drawn
		// over the glass and the middle would turn red.
		add({ color: red!, sizes: [12, 12, 12] }).position.z = 100;
		placeWall(scene, 20, 0.8);
	},
	"in front of glass": (scene, _camera, add) => {
		add({ color: red! });
		placeWall(scene, 10, 0.8);
	},
	"green from the front": (_scene, _camera, add) => {
		// Replaces the data after the part was added, so the case also covers an update of a
		// compound already put together.
		add({ color: [0, 128, 0, 255] }).baseGaussianSplattingMesh!.updateData(...shiny());
	},
	"red from behind": (_scene, camera, add) => {
		add({ color: [0, 128, 0, 255] }).baseGaussianSplattingMesh!.updateData(...shiny());
		camera.position.z = 60;
		camera.setTarget(Vector3.Zero());
	},
	"red from behind, turned by its part": (_scene, _camera, add) => {
		const part = add({ color: [0, 128, 0, 255] });
		part.baseGaussianSplattingMesh!.updateData(...shiny());
		// Turns the splat's own space instead of moving the camera: the view now runs along its
		// -z, which must bring out red just as from behind.
		part.rotation.y = Math.PI;
	},
	"switched off": (_scene, _camera, add) => add({ color: red! }).setEnabled(false),
	"taken out": (scene, _camera, add) => scene.removeMesh(add({ color: red! })),
};

/** One spot, whose colour changes along z: against it red grows and green fades. */
function shiny(): [Uint8Array, Uint8Array[]] {
	const bytes = new Uint8Array(32);
	new Float32Array(bytes.buffer, 0, 6).set([0, 0, 0, 4, 4, 4]);
	bytes.set([64, 128, 0, 255, 255, 128, 128, 128], 24);
	// Only the second harmonic, which follows z, differs from the neutral 128: red 0 reads as -1
	// and green 255 as about 0.99. From the front z is 1, so red is 0.25 - 0.49, cut to 0, and
	// green 0.50 + 0.48. From behind the signs swap: red reaches 0.74 and green falls to about
	// 0.02.
	return [bytes, [Uint8Array.of(128, 128, 128, 0, 255, 128, 128, 128, 128)]];
}

function placeWall(scene: Scene, z: number, alpha = 1) {
	const wall = MeshBuilder.CreateBox("wall", { size: 1 }, scene);
	wall.scaling.set(100, 100, 0.1);
	wall.position.z = z;
	const material = new StandardMaterial("blue", scene);
	// Without lights and with black diffuse, the wall shows its emissive blue alone, which gives a
	// clear "b".
	material.disableLighting = true;
	material.diffuseColor.set(0, 0, 0);
	material.emissiveColor.set(0, 0, 1);
	material.alpha = alpha;
	wall.material = material;
}

export const caseNames = () => Object.keys(cases);

/** On the GPU. */
export const countTextures = () => (testEngine.engine.renderer as unknown as { renderer: WebGPURenderer }).renderer.info.memory.textures;

/** How bright a small one is without a lens, and with one that is focused on it. */
export async function focus(): Promise<number[]> {
	const scene = new Scene(testEngine.engine);
	scene.clearColor = new Color4(0, 0, 0, 1);
	const camera = new FreeCamera("camera", new Vector3(0, 0, -60), scene);
	new GaussianSplattingCompoundMesh("all", scene).addPart(makeSplats(scene, [{ color: red!, sizes: [0.5, 0.5, 0.5] }]));
	// The red byte of the middle pixel, where the spot is.
	const brightness = async () => (await testEngine.read(scene))[(32 * size + 32) * 4]!;
	const sharp = await brightness();
	const pipeline = new DefaultRenderingPipeline("pipeline", true, scene, [camera]);
	Object.assign(pipeline, { depthOfFieldEnabled: true, depthOfFieldBlurLevel: 2 });
	// The spot is 60 units from the camera, given here in thousandths of a unit. With so wide an
	// aperture, a spot taken to be at the background's depth would blur and lose brightness.
	Object.assign(pipeline.depthOfField, { lensSize: 60, focalLength: 50, fStop: 0.01, focusDistance: 60_000 });
	const focused = await brightness();
	scene.dispose();
	return [sharp, focused];
}

/** "r", "g", "b", or "-" for the dark background. */
export async function readColors(name: string): Promise<string> {
	const scene = new Scene(testEngine.engine);
	scene.clearColor = new Color4(0, 0, 0, 1);
	const camera = new FreeCamera("camera", new Vector3(0, 0, -60), scene);
	const compound = new GaussianSplattingCompoundMesh("all", scene);
	// The case may move the camera or add walls, so it runs before the first image is read.
	cases[name]!(scene, camera, (...splats) => compound.addPart(makeSplats(scene, splats))!);
	await testEngine.read(scene);
	// The colours come from this second image; the first is thrown away.
	const pixels = await testEngine.read(scene);
	scene.dispose();
	// Rows count from the top, so 18 lies above the middle row 32.
	const points = [
		[32, 32],
		[46, 32],
		[32, 18],
		[42, 22],
	] as const;
	return points
		.map(([x, y]) => {
			// Leaves out alpha, which would otherwise be the strongest number in an opaque image.
			const color = pixels.slice((y * size + x) * 4, (y * size + x) * 4 + 3);
			const strongest = Math.max(...color);
			// Blends count by their strongest channel: blue glass with some red behind it is still
			// "b". On a tie the earlier letter wins.
			return strongest < 60 ? "-" : "rgb"[color.indexOf(strongest)];
		})
		.join("");
}
