import {
	Bone,
	Color3,
	Engine,
	FreeCamera,
	Matrix,
	type Mesh,
	MeshBuilder,
	MorphTarget,
	MorphTargetManager,
	PositionGizmo,
	Scene,
	Skeleton,
	StandardMaterial,
	UtilityLayer,
	Vector3,
} from "../index.ts";

const colors: Record<string, Color3> = {
	red: new Color3(1, 0, 0),
	green: new Color3(0, 1, 0),
	blue: new Color3(0, 0, 1),
	white: new Color3(1, 1, 1),
};

let scene: Scene;
let camera: FreeCamera;
let canvas: HTMLCanvasElement;
let box: Mesh;

function paint(mesh: Mesh): void {
	const material = new StandardMaterial(mesh.name, scene);
	material.disableLighting = true;
	material.emissiveColor = colors[mesh.name]!;
	material.diffuseColor = new Color3(0, 0, 0);
	mesh.material = material;
}

/**
 * A viewport as an editor has it: drawn on a working canvas, shown on a visible one, which takes the input. With a
 * fixed size the view stands letterboxed.
 */
export async function open(fixedSize: [number, number] | null) {
	document.body.innerHTML = '<canvas style="position:absolute;left:20px;top:10px;width:600px;height:300px;object-fit:contain"></canvas>';
	document.body.style.background = "black";
	canvas = document.querySelector("canvas")!;
	const engine = new Engine(document.createElement("canvas"), { adaptToDeviceRatio: true });
	await engine.initialize();
	engine.inputElement = canvas;
	scene = new Scene(engine);
	scene.clearColor.set(0, 0, 0, 1);
	camera = new FreeCamera("camera", new Vector3(20, 30, -100), scene);
	camera.setTarget(Vector3.Zero());
	camera.attachControl(true);
	const view = engine.registerView(canvas);
	if (fixedSize) {
		view.customResize = (target) => {
			// Giving a canvas a size wipes it, also when it is the one it has.
			if (target.width !== fixedSize[0] || target.height !== fixedSize[1]) {
				[target.width, target.height] = fixedSize;
			}
			engine.setSize(...fixedSize);
		};
	}
	engine.runRenderLoop(() => scene.render());
}

/** Shapes of one colour each, named after it: some mirrored, some instances. */
export async function showShapes() {
	const ball = MeshBuilder.CreateSphere("red", { diameter: 40, segments: 32 }, scene);
	ball.position.set(-50, 10, 0);
	const knot = MeshBuilder.CreateTorusKnot("green", { radius: 14, tube: 5 }, scene);
	knot.scaling.set(1, 1.4, -1);
	knot.position.set(45, 0, 10);
	const block = MeshBuilder.CreateBox("blue", { width: 30, height: 60, depth: 10 }, scene);
	block.rotation.set(0.4, 0.8, 0.2);
	const ground = MeshBuilder.CreateGround("white", { width: 400, height: 200 }, scene);
	ground.position.y = -30;
	for (const mesh of [ball, knot, block, ground]) {
		paint(mesh);
	}
	const again = block.createInstance("blue");
	again.position.set(80, 20, 40);
	await drawn();
}

/** A rod bent by its bones, a sphere that is half morphed to another shape, and a row of thin instances. */
export async function showDeformed() {
	const rod = MeshBuilder.CreateCylinder("red", { height: 60, diameter: 12, subdivisions: 12 }, scene);
	rod.position.x = -40;
	const heights = rod.getVerticesData("position")!.filter((_, at) => at % 3 === 1);
	const upper = [...heights].map((y) => Math.min(1, Math.max(0, y / 20 + 0.5)));
	rod.setVerticesData("matricesIndices", Float32Array.from(upper.flatMap(() => [0, 1, 0, 0])));
	rod.setVerticesData("matricesWeights", Float32Array.from(upper.flatMap((share) => [1 - share, share, 0, 0])));
	rod.skeleton = new Skeleton("bones", "bones", scene);
	const root = new Bone("root", rod.skeleton);
	new Bone("tip", rod.skeleton, root).rotation.z = 1.2;

	const ball = MeshBuilder.CreateSphere("green", { diameter: 20, segments: 24 }, scene);
	const target = MorphTarget.FromMesh(ball, "tall", 0.5);
	target.positions = target.positions!.map((value, at) => (at % 3 === 1 ? value * 5 : value + (at % 3 === 0 ? 30 : 0)));
	ball.morphTargetManager = new MorphTargetManager(scene);
	ball.morphTargetManager.addTarget(target);

	const blocks = MeshBuilder.CreateBox("blue", { size: 10 }, scene);
	blocks.position.x = 50;
	blocks.thinInstanceAdd([-20, 0, 20].map((y) => Matrix.Translation(0, y, y)));
	for (const mesh of [rod, ball, blocks]) {
		paint(mesh);
	}
	await drawn();
}

/** What the scene finds at points of the page: the colour's name, or "black". */
export function pickAt(points: [number, number][]): string[] {
	return points.map(([clientX, clientY]) => {
		canvas.dispatchEvent(new PointerEvent("pointermove", { clientX, clientY, bubbles: true }));
		return scene.pick(scene.pointerX, scene.pointerY).pickedMesh?.name ?? "black";
	});
}

export async function showGizmo() {
	const layer = new UtilityLayer(scene);
	box = MeshBuilder.CreateBox("white", { size: 10 }, scene);
	paint(box);
	const gizmo = new PositionGizmo(layer);
	gizmo.scaleRatio = 4;
	gizmo.attachedNode = box;
	gizmo.xGizmo.coloredMaterial.emissiveColor = colors.red!;
	gizmo.xGizmo.hoverMaterial.emissiveColor = colors.green!;
	await drawn();
}

export function readPositions() {
	return { box: box.position.asArray(), camera: camera.rotation.asArray() };
}

/** Waits for the last frame: frames are drawn offscreen, and the first ones while shaders are still being compiled. */
export async function drawn() {
	const { renderer } = scene.getEngine();
	for (let frame = 0; frame < 16 || renderer?.isBehind; frame++) {
		await new Promise((resolve) => requestAnimationFrame(resolve));
	}
}
