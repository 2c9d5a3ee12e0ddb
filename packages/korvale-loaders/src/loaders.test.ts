/*
 * Tests the package's loaders by importing small models and checking what arrives in the scene.
 * Before each test a fresh scene on a NullEngine is made, and FileReading.read is replaced by a
 * lookup in files, which the test fills under the addresses that the loader will ask for. Many
 * glTF cases start from triangle and replace parts of it, while the text formats are mostly
 * written out in place. Further down come damaged files, unusual paths and containers. A test has
 * to fill files before it imports, as an address that isn't there fails.
 */
import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import {
	AppendSceneAsync,
	type AssetContainer,
	FileReading,
	type FreeCamera,
	ImportMeshAsync,
	type LinesMesh,
	LoadAssetContainerAsync,
	Matrix,
	type Mesh,
	NullEngine,
	type PBRMaterial,
	type PlainRecord,
	Scene,
	type StandardMaterial,
	type Texture,
	Vector3,
	VertexData,
} from "korvale";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { DracoDecoder } from "./index.ts";
import { readInWorker } from "./readInWorker.ts";

let engine: NullEngine;
let scene: Scene;
let files: Record<string, string | Uint8Array>;

beforeEach(() => {
	engine = new NullEngine();
	scene = new Scene(engine);
	files = {};
	FileReading.read = async (url) => {
		const file = files[url];
		if (file === undefined) {
			throw new Error("no such file");
		}
		return (typeof file === "string" ? new TextEncoder().encode(file) : file).slice().buffer as ArrayBuffer;
	};
});

afterEach(() => {
	engine.dispose();
	FileReading.read = null;
});

/**
 * Takes the whole buffer under each array, so an array must not be a view into a larger one. The
 * arrays follow one another without gaps, and the offsets in the buffer views have to account for
 * that.
 */
const dataUrl = (...arrays: (Float32Array | Uint16Array | Uint8Array)[]) =>
	`data:application/octet-stream;base64,${Buffer.concat(arrays.map((array) => Buffer.from(array.buffer))).toString("base64")}`;

/** A triangle in a file of its own, with whatever a test adds. */
function triangle(more: PlainRecord = {}): PlainRecord {
	// The buffer holds 36 bytes of positions and 6 of indices, filled up to 44 by a fourth index
	// that the accessor doesn't count. A key in more replaces the whole entry of that name; it
	// isn't merged. Each call builds new objects, so a test may change its own.
	return {
		asset: { version: "2.0" },
		scenes: [{ nodes: [0] }],
		nodes: [{ name: "tri", mesh: 0, translation: [1, 2, 3] }],
		meshes: [{ primitives: [{ attributes: { POSITION: 0 }, indices: 1 }] }],
		accessors: [
			{ bufferView: 0, componentType: 5126, count: 3, type: "VEC3" },
			{ bufferView: 1, componentType: 5123, count: 3, type: "SCALAR" },
		],
		bufferViews: [
			{ buffer: 0, byteLength: 36 },
			{ buffer: 0, byteOffset: 36, byteLength: 6 },
		],
		buffers: [{ byteLength: 44, uri: dataUrl(new Float32Array([0, 0, 0, 1, 0, 0, 0, 1, 0]), new Uint16Array([0, 1, 2, 0])) }],
		...more,
	};
}

test("a scene that ends while a model is on its way gets nothing of it", async () => {
	const model = triangle();
	model.buffers[0].uri = "tri.bin";
	files["/m/tri.gltf"] = JSON.stringify(model);
	files["/m/tri.bin"] = new Uint8Array(44);
	const read = FileReading.read!;
	let finish = () => {};
	FileReading.read = async (url) => {
		if (url.endsWith(".bin")) {
			scene.dispose();
			// The timer calls whatever finish holds when it fires, which by then is the resolver
			// of isOver set further down.
			setTimeout(() => finish(), 20);
		}
		return read(url);
	};
	const isThere = ImportMeshAsync("/m/tri.gltf", scene).then(() => true);
	const isOver = new Promise<boolean>((resolve) => {
		finish = () => resolve(false);
	});
	// The import into an ended scene is expected to stay pending, so after 20 milliseconds isOver
	// wins with false. An import that resolved would give true, and one that rejected would fail
	// the test here.
	expect(await Promise.race([isThere, isOver])).toBe(false);
	expect([scene.meshes, scene.geometries]).toEqual([[], []]);
});

test("glass is as thick as its file says, in whatever order that names its parts", async () => {
	// JSON keeps this order of keys, so the thickness is met before the transmission and must
	// survive whatever the second one sets.
	const extensions = { KHR_materials_volume: { thicknessFactor: 3 }, KHR_materials_transmission: { transmissionFactor: 1 } };
	const meshes = [{ primitives: [{ attributes: { POSITION: 0 }, material: 0 }] }];
	files["/m/glass.gltf"] = JSON.stringify(triangle({ materials: [{ extensions }], meshes }));
	await ImportMeshAsync("/m/glass.gltf", scene);
	expect((scene.materials[0] as PBRMaterial).subSurface.maximumThickness).toBe(3);
});

test("points are drawn as points, in their plain colour when they have no normals", async () => {
	files["/m/points.gltf"] = JSON.stringify(triangle({ meshes: [{ primitives: [{ attributes: { POSITION: 0 }, mode: 0 }] }] }));
	const { meshes } = await ImportMeshAsync("/m/points.gltf", scene);
	// Index 0 is the root that the loader adds, here and in the other glTF tests.
	expect(meshes[1]!.material).toMatchObject({ pointsCloud: true, unlit: true });
});

test("a model stands where its file says, mirrored into the engine's world, with ids that stay", async () => {
	// Two nodes share a name. Their ids still have to differ within one model, yet come out the
	// same each time the file is loaded: root, mesh and the empty child make three.
	files["/m/tri.gltf"] = JSON.stringify(
		triangle({ nodes: [{ name: "tri", mesh: 0, translation: [1, 2, 3], children: [1] }, { name: "tri" }] }),
	);
	const first = await ImportMeshAsync("/m/tri.gltf", scene);
	const [root, mesh] = first.meshes as [Mesh, Mesh];
	expect([root.name, root.geometry, root.scaling.asArray()]).toEqual(["__root__", null, [1, 1, -1]]);
	expect(mesh.getAbsolutePosition().asArray()).toEqual([1, 2, -3]);
	const second = await ImportMeshAsync("/m/tri.gltf", scene);
	const ids = ({ meshes, transformNodes }: typeof first) => [...meshes, ...transformNodes].map(({ id }) => id);
	expect(ids(second)).toEqual(ids(first));
	expect(new Set(ids(first)).size).toBe(3);
});

test("materials bring their values, textures and placements", async () => {
	const image = "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==";
	const primitives = [0, 1, 2].map((material) => ({ attributes: { POSITION: 0 }, indices: 1, material }));
	const placement = { offset: [0.5, 0], rotation: 0.25, scale: [2, 3], texCoord: 1 };
	files["/m/a.gltf"] = JSON.stringify(
		triangle({
			meshes: [{ primitives }],
			images: [{ uri: image }, { uri: "../t/my%20wood.png" }],
			samplers: [{ wrapS: 33071, minFilter: 9728 }],
			textures: [{ source: 0, sampler: 0 }, { source: 1 }],
			materials: [
				{
					pbrMetallicRoughness: { baseColorFactor: [1, 0.5, 0, 0.25], baseColorTexture: { index: 0 }, roughnessFactor: 0.3 },
					normalTexture: { index: 1, scale: 0.5, extensions: { KHR_texture_transform: placement } },
					alphaMode: "BLEND",
					doubleSided: true,
					extensions: { KHR_materials_sheen: { sheenColorFactor: [1, 0, 0] } },
				},
				{ alphaMode: "MASK", emissiveTexture: { index: 0 } },
				{ alphaMode: "OPAQUE", pbrMetallicRoughness: { baseColorFactor: [1, 1, 1, 0.5] } },
			],
		}),
	);
	const asked: string[] = [];
	// Asked only once, since the embedded image needs no address. The address arrives with %20
	// decoded and the two dots still in it, which the replacement shortens to /t/my wood.png.
	const preprocessUrlAsync = async (url: string) => {
		asked.push(url);
		return url.replace("/m/../", "/");
	};
	const { meshes } = await ImportMeshAsync("/m/a.gltf", scene, { pluginOptions: { gltf: { preprocessUrlAsync } } });
	const [first, second, opaque] = meshes.slice(1).map(({ material }) => material as PBRMaterial) as [PBRMaterial, PBRMaterial, PBRMaterial];
	// An opaque material ignores the 0.5 in its colour factor, but it isn't bound to stay opaque:
	// lowering its alpha later turns blending on.
	expect([opaque.alpha, opaque.needAlphaBlending()]).toEqual([1, false]);
	opaque.alpha = 0.5;
	expect(opaque.needAlphaBlending()).toBe(true);
	expect([first.albedoColor.asArray(), first.alpha, first.roughness, first.metallic]).toEqual([[1, 0.5, 0], 0.25, 0.3, 1]);
	expect([first.transparencyMode, first.backFaceCulling, second.transparencyMode, second.alphaCutOff]).toEqual([2, false, 1, 0.5]);
	expect(first.sheen.color.asArray()).toEqual([1, 0, 0]);
	const albedo = first.albedoTexture as Texture;
	// Clamping and nearest sampling come from the sampler's wrapS and minFilter; wrapT isn't given
	// and falls back to repeating.
	expect([albedo.wrapU, albedo.wrapV, albedo.samplingMode, albedo.mimeType, albedo.invertY]).toEqual([0, 1, 1, "image/png", false]);
	expect(albedo.url).toMatch(/^data:/);
	expect(albedo.isFromBuffer()).toBe(true);
	// Two materials use texture 0. Each gets an object of its own, so that tiling stays separate,
	// over one shared internal texture.
	expect([second.emissiveTexture === albedo, second.emissiveTexture!.internalTexture]).toEqual([false, albedo.internalTexture]);
	const bump = first.bumpTexture as Texture;
	expect(bump).toMatchObject({ url: "/t/my wood.png", level: 0.5, uOffset: 0.5, wAng: 0.25, uScale: 2, vScale: 3, coordinatesIndex: 1 });
	expect(asked).toEqual(["/m/../t/my wood.png"]);
});

test("a metal with both material models shows the older one alone, and a texture without an image leaves its slot empty", async () => {
	const material = {
		pbrMetallicRoughness: { metallicRoughnessTexture: { index: 0 } },
		emissiveTexture: { index: 1 },
		extensions: { KHR_materials_pbrSpecularGlossiness: { specularFactor: [1, 1, 1] } },
	};
	const primitives = [{ attributes: { POSITION: 0 }, indices: 1, material: 0 }];
	// The second texture has neither a source nor an extension that TextureReader knows, so its
	// read gives null and the slot stays empty, while the model loads all the same.
	const textures = [{ source: 0 }, { extensions: { UNKNOWN_format: { source: 0 } } }];
	files["/a.gltf"] = JSON.stringify(triangle({ meshes: [{ primitives }], images: [{ uri: "a.png" }], textures, materials: [material] }));
	const { meshes } = await ImportMeshAsync("/a.gltf", scene);
	const shown = meshes.find((mesh) => mesh.material)!.material as PBRMaterial;
	// The metallic-roughness texture does have an image; it is left out because the
	// specular-glossiness extension takes its place.
	expect([shown.metallicTexture, shown.emissiveTexture]).toEqual([null, null]);
});

test("a skin moves with the nodes that its bones are linked to", async () => {
	files["/skin.gltf"] = await readFile("packages/korvale-loaders/src/fixtures/simple-skin.gltf", "utf8");
	const { meshes, skeletons, animationGroups } = await ImportMeshAsync("/skin.gltf", scene);
	const skeleton = skeletons[0]!;
	const mesh = meshes.find((candidate) => candidate.skeleton === skeleton)!;
	expect(skeleton.bones.every((bone) => bone.getTransformNode())).toBe(true);

	// Works out where the last vertex is shown: the bone matrices are brought up to date first,
	// then the skin matrix and the mesh's world matrix are applied in that order. Each bone takes
	// 16 numbers, so the second one starts at 16.
	const tip = () => {
		skeleton.prepare();
		const last = mesh.getTotalVertices() - 1;
		const position = Vector3.FromArray(mesh.getVerticesData("position")!, last * 3);
		// The last vertices hang on the second joint alone.
		const skin = Matrix.FromArray(skeleton.getTransformMatrices(mesh), 16);
		return Vector3.TransformPoint(Vector3.TransformPoint(position, skin), mesh.getWorldMatrix())
			.asArray()
			.map((value) => Math.round(value * 100) / 100);
	};
	// The file fits the skin half a unit beside its joints.
	expect(tip()).toEqual([0.5, 2, 0]);
	// At this time the upper half is rotated by 90° about the joint at (0, 1, 0).
	animationGroups[0]!.targetedAnimations.forEach(({ animation, target }) => {
		// This is frame 90, at 60 a second. Seen from (0, 1), the point (0.5, 2) lies at (0.5, 1);
		// a quarter turn makes that (-1, 0.5), which is (-1, 1.5) in the world.
		Object.assign(target, { [animation.targetProperty]: animation.evaluate(60 * 1.5) });
	});
	expect(tip()).toEqual([-1, 1.5, 0]);
});

test("morph targets hold whole shapes, and their weights are animated", async () => {
	const record = triangle();
	// Accessor 2 reads the base positions again as offsets, so the shape "big" is twice the
	// triangle: (1, 0, 0) becomes (2, 0, 0).
	record.accessors.push({ bufferView: 0, componentType: 5126, count: 3, type: "VEC3" });
	// Accessor 3 has no buffer view and so starts as zeros, with one entry replaced: vertex 2
	// moves by (0, 5, 0), from (0, 1, 0) to (0, 6, 0).
	record.accessors.push({
		componentType: 5126,
		count: 3,
		type: "VEC3",
		sparse: { count: 1, indices: { bufferView: 2, componentType: 5121 }, values: { bufferView: 3 } },
	});
	record.accessors.push(
		{ bufferView: 4, componentType: 5126, count: 2, type: "SCALAR" },
		{ bufferView: 5, componentType: 5126, count: 4, type: "SCALAR" },
	);
	record.bufferViews.push(
		{ buffer: 1, byteLength: 1 },
		{ buffer: 1, byteOffset: 4, byteLength: 12 },
		{ buffer: 1, byteOffset: 16, byteLength: 8 },
		{ buffer: 1, byteOffset: 24, byteLength: 16 },
	);
	// Bytes 0 to 3 hold the sparse index and its padding, 4 to 15 the offset for it, 16 to 23 the
	// times 0 and 1, and 24 to 39 two weights for each time: (0, 1), then (1, 0).
	record.buffers.push({ byteLength: 40, uri: dataUrl(new Uint8Array([2, 0, 0, 0]), new Float32Array([0, 5, 0, 0, 1, 0, 1, 1, 0])) });
	record.meshes[0].primitives[0].targets = [{ POSITION: 2 }, { POSITION: 3 }];
	record.meshes[0].extras = { targetNames: ["big", "tall"] };
	record.animations = [{ channels: [{ sampler: 0, target: { node: 0, path: "weights" } }], samplers: [{ input: 4, output: 5 }] }];
	files["/morph.gltf"] = JSON.stringify(record);
	const { meshes, animationGroups } = await ImportMeshAsync("/morph.gltf", scene);
	const manager = meshes[1]!.morphTargetManager!;
	expect(manager.getTarget(0).name).toBe("big");
	expect([...manager.getTarget(0).positions!]).toEqual([0, 0, 0, 2, 0, 0, 0, 2, 0]);
	expect([...manager.getTarget(1).positions!]).toEqual([0, 0, 0, 1, 0, 0, 0, 6, 0]);
	// One channel of weights becomes an animation for each target. At frame 60, one second in, the
	// first has reached 1 and the second 0.
	const [big, tall] = animationGroups[0]!.targetedAnimations;
	expect([big!.animation.evaluate(60), tall!.animation.evaluate(60), tall!.target]).toEqual([1, 0, manager.getTarget(1)]);
});

test("geometry packed with Draco is unpacked, once its decoder is set up", async () => {
	const { createEncoderModule } = createRequire(import.meta.url)("draco3dgltf");
	const draco = await createEncoderModule({});
	const [encoder, builder, mesh, bytes] = [new draco.Encoder(), new draco.MeshBuilder(), new draco.Mesh(), new draco.DracoInt8Array()];
	builder.AddFacesToMesh(mesh, 1, new Uint32Array([0, 1, 2]));
	builder.AddFloatAttributeToMesh(mesh, draco.POSITION, 3, 3, new Float32Array([0, 0, 0, 2, 0, 0, 0, 2, 0]));
	builder.AddUInt8Attribute(mesh, draco.COLOR, 3, 4, new Uint8Array([255, 0, 51, 255, 255, 0, 51, 255, 255, 0, 51, 255]));
	const length = encoder.EncodeMeshToDracoBuffer(mesh, bytes);
	const packed = Uint8Array.from({ length }, (_, index) => bytes.GetValue(index));
	// The numbers under attributes are Draco's own ids, given in the order in which the builder
	// added them, not accessor indices.
	const extensions = { KHR_draco_mesh_compression: { bufferView: 0, attributes: { POSITION: 0, COLOR_0: 1 } } };
	const primitive = { attributes: { POSITION: 0, COLOR_0: 2 }, indices: 1, extensions };
	const record = triangle({ extensionsRequired: ["KHR_draco_mesh_compression"], meshes: [{ primitives: [primitive] }] });
	Object.assign(record, { bufferViews: [{ buffer: 0, byteLength: length }], buffers: [{ byteLength: length, uri: dataUrl(packed) }] });
	record.accessors.push({ componentType: 5121, normalized: true, count: 3, type: "VEC4" });
	// The geometry is only in the packed data now, so the accessors keep their type and count but
	// point to no view of their own.
	for (const accessor of record.accessors) {
		delete accessor.bufferView;
	}
	files["/draco.gltf"] = JSON.stringify(record);
	// Has to come before DracoDecoder.configure, after which the same file loads.
	await expect(ImportMeshAsync("/draco.gltf", scene)).rejects.toThrow(/Draco.*no decoder/);

	const folder = "node_modules/draco3dgltf/draco_decoder_gltf";
	files["/decoder.js"] = await readFile(`${folder}_nodejs.js`);
	files["/decoder.wasm"] = await readFile(`${folder}.wasm`);
	DracoDecoder.configure({ script: "/decoder.js", wasm: "/decoder.wasm" });
	const { meshes } = await ImportMeshAsync("/draco.gltf", scene);
	const { max } = meshes[0]!.getHierarchyBoundingVectors();
	// Two units wide and high, at (1, 2, 3) in the file.
	expect(max.asArray().map((value) => Math.round(value * 100) / 100)).toEqual([3, 4, -3]);
	// The root has no colours and adds nothing. The bytes (255, 0, 51, 255) are normalized, so the
	// third becomes 51 / 255 = 0.2.
	const colors = meshes.flatMap((mesh) => [...(mesh.getVerticesData("color") ?? [])]);
	expect(colors.slice(0, 4)).toEqual([1, 0, expect.closeTo(0.2, 5), 1]);
});

test("cameras look the way they do in the file", async () => {
	files["/c.gltf"] = JSON.stringify({
		asset: { version: "2.0" },
		nodes: [{ camera: 0, translation: [0, 0, 3] }, { camera: 1 }],
		cameras: [
			{ type: "perspective", perspective: { yfov: 0.7, znear: 0.01, zfar: 100 } },
			{ type: "orthographic", orthographic: { xmag: 2, ymag: 1, znear: 0.1, zfar: 9 } },
		],
	});
	await AppendSceneAsync("/c.gltf", scene);
	const [camera, flat] = scene.cameras as [FreeCamera, FreeCamera];
	expect(camera.globalPosition.asArray()).toEqual([0, 0, -3]);
	// In the file the camera stands at z 3 and looks along -z; mirrored, it stands at -3 and looks
	// along +z.
	expect(camera.getDirection(Vector3.Forward()).equalsWithEpsilon(new Vector3(0, 0, 1), 1e-9)).toBe(true);
	expect([camera.fov, flat.mode, flat.orthoRight]).toEqual([0.7, 1, 2]);
});

/**
 * The double backslash is a single one in the file and joins the roof's face with the next line.
 * Negative numbers count back from the last of the four vertices, so -4 -3 -2 are vertices 1, 2
 * and 3.
 */
const cube = `# a unit square and a triangle
mtllib box.mtl
v 0 0 0 # the corner from which all else is measured
v 1 0 0
v 1 1 0
v 0 1 0
vt 0 0
vt 1 0
vt 1 1
vt 0 1
o wall
usemtl red
f 1/1 2/2 3/3 4/4 # four corners
o roof
f -4 -3 \\
  -2`;

test("a large file is read by the page itself where that may have no worker, as one from another server", async () => {
	const refuse = () => {
		throw new DOMException("The script can't be accessed from this origin.", "SecurityError");
	};
	vi.stubGlobal("Worker", vi.fn(refuse));
	onTestFinished(() => void vi.unstubAllGlobals());
	const bytes = new TextEncoder().encode(cube);
	const arriving = (async function* () {
		yield bytes;
	})();
	expect(await readInWorker("obj", Object.assign(arriving, { size: bytes.length }))).toEqual(await readInWorker("obj", cube));
	// Just one attempt at a worker for the two reads, and its refusal surfaces in neither.
	expect(Worker).toHaveBeenCalledOnce();
});

test("text models load with their materials, their front to the outside", async () => {
	files["/o/box.obj"] = cube;
	// The options of map_Kd have to be skipped to find the file name, which itself contains a
	// space.
	files["/o/box.mtl"] = "newmtl red\nKd 1 0 0\nd 0.5\nmap_Kd -s 2 2 1 my wood.png";
	const { meshes } = await ImportMeshAsync("/o/box.obj", scene);
	expect(meshes.map(({ name }) => name)).toEqual(["wall", "roof"]);
	const material = meshes[0]!.material as StandardMaterial;
	expect([material.diffuseColor.asArray(), material.alpha, material.diffuseTexture!.url]).toEqual([[1, 0, 0], 0.5, "/o/my wood.png"]);
	// Seen from +z in the file, which is −z here.
	expect([...meshes[0]!.getVerticesData("normal")!].slice(0, 3).map(Math.round)).toEqual([0, 0, -1].map((value) => value + 0));
	expect(meshes[0]!.getTotalIndices()).toBe(6);
});

test("polygons keep their dents, and lines and points load", async () => {
	// The polygon is an arrowhead with its dent at vertex 2. A fan from vertex 1 would cover the
	// dent, with triangles of 0.5 and 1.5; cut along the dent it has two of 0.5. The second face
	// starts at the dent, where a fan is right, so both must come to an area of 1.
	files["/o/shapes.obj"] = `v -1 0 0\nv 0 0.5 0\nv 1 0 0\nv 0 1.5 0\nv 9 9 9 # far off
f 1 2 3 4
usemtl ink
l 1 2 3
p 5
g dented from another corner
f 2 3 4 1`;
	const { meshes } = await ImportMeshAsync("/o/shapes.obj", scene);
	const [arrow, lines, points, other] = meshes as [Mesh, LinesMesh, Mesh, Mesh];
	const area = (mesh: Mesh) => {
		const [at, vertices] = [mesh.getVerticesData("position")!, mesh.getIndices()!];
		const point = (vertex: number) => Vector3.FromArray(at, vertices[vertex]! * 3);
		let sum = 0;
		for (let vertex = 0; vertex < vertices.length; vertex += 3) {
			sum +=
				point(vertex + 1)
					.subtract(point(vertex))
					.cross(point(vertex + 2).subtract(point(vertex)))
					.length() / 2;
		}
		return sum;
	};
	expect([area(arrow), area(other)]).toEqual([1, 1]);
	expect([lines.getClassName(), ...lines.getIndices()!]).toEqual(["LineMesh", 0, 1, 1, 2]);
	expect([points.getTotalVertices(), points.material!.pointsCloud]).toEqual([1, true]);

	files["/o/scan.obj"] = "vn 0 0 1\nv 1 2 3\nvn 0 0 1\nv 4 5 6";
	const [scan] = (await ImportMeshAsync("/o/scan.obj", scene)).meshes as [Mesh];
	expect([scan.getTotalVertices(), scan.getTotalIndices(), scan.material!.pointsCloud]).toEqual([2, 2, true]);
});

test.each(["text", "binary"])("solids load from %s files, their front to the outside", async (kind) => {
	const vertices = [0, 0, 0, 1, 0, 0, 0, 1, 0];
	// Some programs leave a few bytes behind the last triangle.
	const binary = new Uint8Array(84 + 50 + 2);
	// The count follows 80 bytes of header, low byte first. Each triangle begins with 12 bytes of
	// normal, left at zero here as in the text, so the corners start at 84 + 12 = 96.
	new DataView(binary.buffer).setUint32(80, 1, true);
	binary.set(new Uint8Array(new Float32Array(vertices).buffer), 84 + 12);
	const text = "solid part\nfacet normal 0 0 0\nouter loop\nvertex 0 0 0\nvertex 1 0 0\nvertex 0 1 0\nendloop\nendfacet\nendsolid part\n";
	files["/part.stl"] = kind === "text" ? text : binary;
	const mesh = (await ImportMeshAsync("/part.stl", scene)).meshes[0] as Mesh;
	expect(mesh.name).toBe("part");
	const normals = [...mesh.getVerticesData("normal")!];
	expect(normals.slice(0, 3)).toEqual([0, 0, -1]);
	const computed = new Float32Array(9);
	VertexData.ComputeNormals(mesh.getVerticesData("position")!, mesh.getIndices()!, computed);
	// The stored normals have to agree with those that follow from the order of the indices.
	// Adding 0 turns -0 into 0, which toEqual would tell apart.
	expect([...computed].map((value) => value + 0)).toEqual(normals.map((value) => value + 0));
});

/** A binary file of one triangle, with a vertex that is no number. */
const nowhere = new Uint8Array(84 + 50);
new DataView(nowhere.buffer).setUint32(80, 1, true);
new DataView(nowhere.buffer).setFloat32(84 + 12, Number.NaN, true);

/** A few bytes that want to be 175 million vertices. */
const claim = (accessor: object) =>
	JSON.stringify({
		asset: { version: "2.0" },
		scenes: [{ nodes: [0] }],
		nodes: [{ mesh: 0 }],
		meshes: [{ primitives: [{ attributes: { POSITION: 0 } }] }],
		accessors: [{ ...accessor, componentType: 5126, type: "VEC3", count: 175_000_000 }],
		bufferViews: [{ buffer: 0, byteLength: 12, byteStride: 0 }],
		buffers: [{ byteLength: 12, uri: "data:application/octet-stream;base64,AAAAAAAAAAAAAAAA" }],
	});

/**
 * The name serves as the path, picks the loader by its ending, and has to turn up in the message.
 * Among the numbers, 1e999 reads as infinity, while 4e38 is finite until it is stored in 32 bits,
 * whose limit is about 3.4e38. The file short.glb announces 99 bytes and has 20.
 */
const damaged: [name: string, content: string | Uint8Array, reason: RegExp][] = [
	["text.gltf", "{ no json", /JSON part is invalid/],
	["empty.glb", "", /empty/],
	["old.gltf", JSON.stringify({ asset: { version: "1.0" } }), /version 1.0/],
	["old.glb", Uint8Array.from({ length: 40 }, (_, at) => (at < 4 ? "glTF".charCodeAt(at) : 1)), /version/],
	["short.glb", Uint8Array.from([...new TextEncoder().encode("glTF"), 2, 0, 0, 0, 99, 0, 0, 0, 99, 0, 0, 0, 74, 83, 79, 78]), /cut off/],
	["number.gltf", JSON.stringify(triangle({ nodes: [{ mesh: 0, translation: [1, "two", 3] }] })), /translation/],
	[
		"texture.gltf",
		JSON.stringify(
			triangle({ materials: [{ normalTexture: { index: 7 } }], meshes: [{ primitives: [{ attributes: { POSITION: 0 }, material: 0 }] }] }),
		),
		/texture 7/,
	],
	["nameless.gltf", JSON.stringify(triangle({ bufferViews: [{ byteLength: 36 }] })), /which buffer/],
	["loop.gltf", JSON.stringify(triangle({ nodes: [{ children: [1] }, { children: [0] }] })), /two places/],
	["needs.gltf", JSON.stringify(triangle({ extensionsRequired: ["EXT_future"] })), /EXT_future/],
	["away.gltf", JSON.stringify(triangle({ buffers: [{ byteLength: 44, uri: "gone.bin" }] })), /gone\.bin/],
	["words.obj", "v 1 two 3", /line 1/],
	["far.obj", "v 0 0 0\nf 1 2 3", /line 2/],
	["empty.stl", "", /no triangles/],
	["infinite.obj", "v 1 1e999 3\nv 0 0 0\nf 1 2 1", /line 1/],
	["huge.obj", "v 1 4e38 3", /line 1/],
	["infinite.stl", "solid a\nvertex inf 0 0\nendsolid", /line 2/],
	["nowhere.stl", nowhere, /triangle 1/],
	[
		"infinite.gltf",
		JSON.stringify(
			triangle({
				buffers: [
					{
						byteLength: 44,
						uri: dataUrl(new Float32Array([0, 0, 0, 1, Number.POSITIVE_INFINITY, 0, 0, 1, 0]), new Uint16Array([0, 1, 2, 0])),
					},
				],
			}),
		),
		/position/,
	],
	["list.gltf", JSON.stringify({ asset: { version: "2.0" }, nodes: "none" }), /damaged/],
	["zeros.gltf", claim({}), /more numbers than the file can hold/],
	["overlaid.gltf", claim({ bufferView: 0 }), /past the end of its data/],
];

test.each(damaged)("%s gives one clear error and leaves the scene as it was", async (name, content, reason) => {
	files[`/bad/${name}`] = content;
	// Goes through the scene's own fields and measures each list it finds, so a list that Scene
	// gains later is covered without a change here.
	const counts = () => Object.entries(scene).flatMap(([key, value]) => (Array.isArray(value) ? [`${key} ${value.length}`] : []));
	const before = counts();
	const failure = ImportMeshAsync(`/bad/${name}`, scene);
	await expect(failure).rejects.toThrow(name);
	await expect(failure).rejects.toThrow(reason);
	// In a user's words, never the code's own.
	await expect(failure).rejects.not.toThrow(/undefined|is not a|Unexpected|Cannot read|Invalid|token/);
	expect(counts()).toEqual(before);
});

test("a model finds its neighbours beside itself, wherever the root is", async () => {
	// A lone percent sign isn't a valid escape, so the name has to pass through as it stands
	// instead of failing to decode.
	const { buffers, ...record } = triangle({ images: [{ uri: "50%.png" }], textures: [{ source: 0 }] });
	files["/p/models/far/tri.bin"] = Buffer.from(buffers[0].uri.split(",")[1], "base64");
	const materials = [{ emissiveTexture: { index: 0 } }];
	const meshes = [{ primitives: [{ attributes: { POSITION: 0 }, material: 0 }] }];
	files["/p/models/far/tri.gltf"] = JSON.stringify({ ...record, materials, meshes, buffers: [{ byteLength: 44, uri: "tri.bin" }] });
	// The path is appended to rootUrl, and neighbours are looked up in the joined folder,
	// /p/models/far/, not in the root.
	await ImportMeshAsync("models/far/tri.gltf", scene, { rootUrl: "/p/" });
	expect(scene.textures[0]!.url).toBe("/p/models/far/50%.png");
});

test.each(["/C# games/Car #2.gltf", "/what? games/car.gltf", "/m/car.gltf?v=1.5"])("%s and its neighbours load", async (path) => {
	const model = triangle();
	// Cuts after the last slash, so # and ? in folder names stay part of the path. In the third
	// case ?v=1.5 is a query, whose dot must not be taken for the start of the file ending.
	const folder = path.slice(0, path.lastIndexOf("/") + 1);
	files[`${folder}car.bin`] = Uint8Array.from(Buffer.from(model.buffers[0].uri.split(",")[1], "base64"));
	model.buffers[0].uri = "car.bin";
	files[path] = JSON.stringify(model);
	expect((await ImportMeshAsync(path, scene)).meshes).toHaveLength(2);
	expect((await ImportMeshAsync(path.slice(1), scene, { rootUrl: "/" })).meshes).toHaveLength(2);
});

test("a container holds a model without adding it to the scene", async () => {
	files["/tri.gltf"] = JSON.stringify(triangle());
	const container: AssetContainer = await LoadAssetContainerAsync("/tri.gltf", scene);
	// The file names no material, yet the container holds one, so the loader supplies it. The
	// scene's own lists stay empty until addAllToScene.
	expect([container.meshes.length, container.materials.length, scene.meshes.length, scene.materials.length]).toEqual([2, 1, 0, 0]);
	container.addAllToScene();
	expect(scene.rootNodes.map(({ name }) => name)).toEqual(["__root__"]);
});
