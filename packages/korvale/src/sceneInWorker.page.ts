/*
 * Builds one small scene twice in a worker: without a GPU to serialize it, then on an offscreen
 * canvas to sample its pixels. Both results leave in a single message, so if either half fails,
 * none is posted.
 */
import * as korvale from "./index.ts";

const { ArcRotateCamera, Color4, Engine, HemisphericLight, MeshBuilder, NullEngine, Scene, SceneSerializer, Vector3 } = korvale;

function fill(scene: korvale.Scene) {
	new ArcRotateCamera("camera", -Math.PI / 2, Math.PI / 2, 10, Vector3.Zero(), scene);
	new HemisphericLight("light", new Vector3(0, 1, -1), scene);
	MeshBuilder.CreateBox("box", { size: 2 }, scene).position.x = 1;
	scene.render();
}

async function serialize() {
	const scene = new Scene(new NullEngine());
	fill(scene);
	const record = await SceneSerializer.SerializeAsync(scene);
	return {
		meshes: record.meshes.map((mesh: { name: string; position: number[] }) => [mesh.name, mesh.position]),
		cameras: record.cameras.length,
	};
}

/** An image as thumbnails are made: on a canvas of the worker's own. */
async function draw() {
	const engine = new Engine(new OffscreenCanvas(64, 64), { antialias: true, limitDeviceRatio: 1 });
	await engine.initialize();
	const scene = new Scene(engine);
	scene.clearColor = new Color4(0, 0, 0, 1);
	fill(scene);
	const image = await createImageBitmap(await engine.readCanvas());
	const copy = new OffscreenCanvas(image.width, image.height);
	const context = copy.getContext("2d")!;
	context.drawImage(image, 0, 0);
	// Red channel on row 32, halfway down. The box spans 0 to 2 in x, right of the centre, so
	// column 40 meets it while column 4 keeps the black clear colour.
	const brightness = (x: number) => context.getImageData(x, 32, 1, 1).data[0]!;
	return { size: [image.width, image.height], isBoxLit: brightness(40) > 50, isRestDark: brightness(4) === 0 };
}

postMessage({ hasDocument: "document" in globalThis, record: await serialize(), image: await draw() });
