/*
 * Runs model files through the converter and the loader, and compares the triangles, colours,
 * textures and node names that come out with numbers worked out independently. Most tests take a
 * text such as the converted letter, change a detail, write it into one temporary folder and load
 * it by name into one shared scene without graphics. The tests of vertex colours and rigs skip the
 * files: they hand a document to `readDocument` and `buildModel` directly. The setup before all
 * tests must have run first, since it registers the plugin that the loads by name go through.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import assimpjs from "assimpjs";
import {
	type AbstractMesh,
	type AssetContainer,
	BuildInContainer,
	FileReading,
	LoadAssetContainerAsync,
	Matrix,
	type Mesh,
	NullEngine,
	type PBRMaterial,
	Scene,
	SceneLoader,
	Vector3,
} from "korvale";
import { beforeAll, expect, test, vi } from "vitest";
import { convertedLetters } from "../../../tests/support/converted-letters.ts";
import { letterAsStl, makeLetterF } from "../../../tests/support/letter-f.ts";
import { convertModel, readDocument } from "../model-converter/convert.ts";
import type { AssimpDocument, AssimpKeys, AssimpNode } from "../model-converter/document.ts";
import { buildModel } from "./build-model.ts";
import { createAssimpJSLoader } from "./loader.ts";

// Vitest moves this call above the imports, so the loader already gets the substitute when it
// imports `paths`.
vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

/**
 * A new folder for each run: the search for pictures looks at what is really on disk, so files
 * left by an earlier run could change its results.
 */
const folder = mkdtempSync(join(tmpdir(), "converted-"));
const scene = new Scene(new NullEngine());

// The loader is only given a path; this callback reads the file and runs the converter in the test
// process. The converter gets the base name with its extension, not the folder.
beforeAll(async () => {
	const assimp = await assimpjs();
	FileReading.read = async (path) => (await readFile(path)).buffer.slice(0) as ArrayBuffer;
	SceneLoader.RegisterPlugin(createAssimpJSLoader(async (path) => convertModel(assimp, basename(path), await readFile(path))));
});

test("of many models, two are converted at a time, and none for a scene that was closed", async () => {
	const closed = new Scene(new NullEngine());
	let [running, most, count] = [0, 0, 0];
	// Counts how many conversions overlap and how many begin at all.
	const { loadAssetContainerAsync } = createAssimpJSLoader(async () => {
		most = Math.max(most, ++running);
		count++;
		// Without this pause each conversion would end in the same step in which it began, and
		// `most` could never exceed 1.
		await null;
		running--;
		return [];
	});
	const loads = [scene, closed, scene, closed, scene, scene].map((scene) => loadAssetContainerAsync(scene, "/a.fbx", "/"));
	// By now the first two loads have begun, one of them for `closed`. The other load for `closed`
	// still waits for its turn, and finds the scene disposed before it would call the converter.
	closed.dispose();
	const results = await Promise.allSettled(loads);
	// Both loads for `closed` fail, which leaves 4 of 6. The one that had already begun still
	// counts as a conversion, hence 4 + 1 = 5 below.
	expect(results.filter(({ status }) => status === "fulfilled")).toHaveLength(4);
	expect([most, count]).toEqual([2, 5]);
});

const load = (name: string) => LoadAssetContainerAsync(name, scene, { rootUrl: `${folder}/` });

/** World positions of the vertices of all triangles, and where each faces by the order of its vertices. */
function listTriangles({ meshes }: AssetContainer) {
	return meshes.flatMap((mesh: AbstractMesh) => {
		const positions = mesh.getVerticesData("position") ?? [];
		const world = mesh.getWorldMatrix();
		// The `<` is evaluated before the `!==`. A mirroring world matrix has already flipped the
		// cross product of the world positions, and reversed faces flip the meaning of the order
		// once more, so the two together cancel out.
		const isTurned = mesh.hasReversedFaces !== world.determinant() < 0;
		return Array.from({ length: mesh.getTotalIndices() / 3 }, (_, at) => {
			const [a, b, c] = [0, 1, 2].map((vertex) =>
				Vector3.TransformPoint(Vector3.FromArray(positions, mesh.getIndices()![at * 3 + vertex]! * 3), world),
			) as [Vector3, Vector3, Vector3];
			// For a mesh that isn't turned, the corners (0,0,0), (1,0,0), (0,1,0) give the cross
			// product (0,0,1), which is negated: the triangle faces -z.
			const normal = b.subtract(a).cross(c.subtract(a)).normalize();
			return { vertices: [a, b, c], normal: isTurned ? normal : normal.negate() };
		});
	});
}

/**
 * Text can be compared by value in a Set, which vectors can't, and two decimals absorb rounding
 * errors: (1.004, -0.001, 2) becomes "1 0 2".
 */
const round = ({ x, y, z }: Vector3) => [x, y, z].map((value) => Math.round(value * 100) / 100 || 0).join(" ");

test.each(Object.entries({ ...convertedLetters, ".stl": letterAsStl(100) }))(
	"the letter of a %s file stands upright, is read from the front and shows its outside",
	async (extension, content) => {
		writeFileSync(join(folder, `letter${extension}`), content);
		const loaded = await load(`letter${extension}`);
		const triangles = listTriangles(loaded);
		const { positions, indices } = makeLetterF(100);
		// The z axis is negated between the letter's own coordinates and the scene, so a corner at
		// z = 10 is expected at z = -10.
		const wanted = indices.map((index) => round(new Vector3(positions[index * 3], positions[index * 3 + 1], -positions[index * 3 + 2]!)));
		// Sets, because formats may repeat or share corners differently; only the places
		// themselves have to agree.
		expect(new Set(triangles.flatMap(({ vertices }) => vertices.map(round)))).toEqual(new Set(wanted));
		const center = ({ vertices: [a, b, c] }: (typeof triangles)[number]) =>
			a!
				.add(b!)
				.add(c!)
				.scale(1 / 3);
		// Centres tell the front from the sides: a side triangle also has corners at z = -10, but
		// its centre lies deeper.
		const front = triangles.filter((triangle) => Math.abs(center(triangle).z + 10) < 0.01);
		expect(front.length).toBe(6);
		expect(front.every(({ normal }) => normal.z < -0.99)).toBe(true);
		// Pure red has only zeros and ones, which are the same in linear and gamma space, so no
		// conversion is needed here.
		const colors = loaded.materials.map((material) => (material as PBRMaterial).albedoColor.asArray());
		if (![".dxf", ".stl"].includes(extension)) {
			expect(colors).toContainEqual([1, 0, 0]);
		}
	},
);

test("nodes have the same ids at each load, as ragdolls refer to them", async () => {
	writeFileSync(join(folder, "pair.dae"), convertedLetters[".dae"]!);
	// The second load runs while the objects of the first still exist, so ids that depend on a
	// running counter or on what has been loaded before would differ. The order of the nodes is
	// compared too.
	const [first, again] = [await load("pair.dae"), await load("pair.dae")].map(({ meshes, transformNodes }) =>
		[...meshes, ...transformNodes].map(({ id }) => id),
	);
	expect(again).toEqual(first);
});

test("a .x file shows its outside below a mirror, as many programs write it", async () => {
	const letter = String(convertedLetters[".x"]);
	const mirror = "FrameTransformMatrix { -1.0,0.0,0.0,0.0, 0.0,1.0,0.0,0.0, 0.0,0.0,1.0,0.0, 0.0,0.0,0.0,1.0;; }";
	// The mirror alone would turn the faces inside out. Swapping two corners of each triangle,
	// "3;0,1,2" to "3;0,2,1", makes up for it, so the outside has to be visible again.
	const mirrored = letter
		.replace("Mesh letter {", `Frame Root { ${mirror}\nMesh letter {`)
		.replaceAll(/^3;(\d+),(\d+),(\d+)/gm, "3;$1,$3,$2");
	// The additional brace closes the frame that was opened around the mesh.
	writeFileSync(join(folder, "mirrored.x"), `${mirrored}}\n`);
	const triangles = listTriangles(await load("mirrored.x"));
	const front = triangles.filter(({ vertices }) => vertices.every(({ z }) => z < -9));
	expect(front.length).toBeGreaterThan(0);
	// A set with a single entry shows that no front triangle deviates from the others.
	expect(new Set(front.map(({ normal }) => round(normal)))).toEqual(new Set(["0 0 -1"]));
});

test.each(["le", "be"])("a .dae file may be written in UTF-16 %s", async (order) => {
	// The text starts with a byte order mark, FF FE in little-endian order. `swap16` exchanges the
	// bytes of each pair, the mark included, so it becomes FE FF.
	const bytes = Buffer.from(`\ufeff${convertedLetters[".dae"]}`, "utf16le");
	writeFileSync(join(folder, "wide-text.dae"), order === "le" ? bytes : bytes.swap16());
	expect(listTriangles(await load("wide-text.dae")).length).toBeGreaterThan(0);
});

// The letter is 100 units high, so an inch of 0.0254 m gives 100 × 0.0254 m = 2.54 m, or 254 cm. A
// unit without a `meter` counts as a centimetre. The loads don't set `isInCentimetres`, so this
// height is reached without `measureInCentimetres`.
test.each([
	["name='centimetre' meter = '0.01'", 100],
	['meter="1"', 10_000],
	['name="inch" meter="0.0254"', 254],
	['name="nothing"', 100],
])("a .dae file with the unit %s is %i cm high", async (unit, height) => {
	const letter = String(convertedLetters[".dae"]);
	const written = letter.replace(/<unit [^/]*/, `<unit ${unit}`);
	// `replace` returns its input when nothing matches, and the cases that expect 100 could then
	// pass without having tested their unit.
	expect(written).not.toBe(letter);
	writeFileSync(join(folder, "measured.dae"), written);
	const heights = listTriangles(await load("measured.dae")).flatMap(({ vertices }) => vertices.map(({ y }) => y));
	expect(Math.max(...heights)).toBeCloseTo(height, 2);
});

test("the colours of a file are those that a screen shows", async () => {
	const plastic = "<color>0.82 0.35 0.31 1</color>";
	const kinds = { emission: "emissiveColor", ambient: "ambientColor", diffuse: "albedoColor", specular: "reflectivityColor" } as const;
	const colors = Object.keys(kinds).map((kind) => `<${kind}>${plastic}</${kind}>`);
	// The dot doesn't match line breaks, so the element has to be on one line. It becomes a
	// `phong`, because a `lambert` has no specular colour.
	const written = String(convertedLetters[".dae"]).replace(/<lambert>.*<\/lambert>/, `<phong>${colors.join("")}</phong>`);
	writeFileSync(join(folder, "plastic.dae"), written);
	const [material] = (await load("plastic.dae")).materials as PBRMaterial[];
	for (const property of Object.values(kinds)) {
		// The material holds linear values, in which 0.35 is about 0.1; converted back, they must
		// be the numbers of the file.
		const shown = material![property].toGammaSpace().asArray();
		expect(shown.map((channel) => channel.toFixed(2))).toEqual(["0.82", "0.35", "0.31"]);
	}
});

test("vertices have the colours of the file, but for those of a part with a picture, which may be masks", () => {
	const mesh = (materialindex: number) => ({
		vertices: [0, 0, 0, 1, 0, 0, 0, 1, 0],
		faces: [[0, 1, 2]],
		colors: [[1, 0, 0.5, 1, 1, 0, 0.5, 1, 1, 0, 0.5, 1]],
		materialindex,
	});
	const picture = { properties: [{ key: "$tex.file", semantic: 1, value: "wood.png" }] };
	const model = readDocument({
		rootnode: { name: "box", meshes: [0, 1] },
		meshes: [mesh(0), mesh(1)],
		materials: [{ properties: [] }, picture],
	});
	// Both parts belong to one node and end up in one mesh. Each has three vertices with four
	// channels, so the first 12 numbers are from the part without a picture and the other 12 from
	// the part with one.
	const { meshes } = BuildInContainer(scene, () => buildModel(model, new Map([["wood.png", { path: "/wood.png" }]]), scene));
	const colors = [...meshes[0]!.getVerticesData("color")!];
	// 0.5 as a screen shows it is about 0.214 in linear space; the alpha isn't converted. The part
	// with the picture gets white, which leaves the picture's colours as they are.
	expect(colors.slice(0, 4)).toEqual([1, 0, expect.closeTo(0.214, 2), 1]);
	expect(colors.slice(12)).toEqual(Array(12).fill(1));
});

test("a .stl file with empty normals is lit by its triangles", async () => {
	writeFileSync(join(folder, "empty.stl"), letterAsStl(100));
	const [mesh] = (await load("empty.stl")).meshes as Mesh[];
	// The normals must be absent, not zero: a normal without length gets no diffuse light, whereas
	// flat shading takes the direction from each triangle.
	expect([mesh!.getVerticesData("normal"), mesh!.useFlatShading]).toEqual([null, true]);
});

test("a model whose materials are all written as invisible is seen", async () => {
	const letter = String(convertedLetters[".dae"]);
	const written = letter.replace("</diffuse>", "</diffuse><transparency><float>0</float></transparency>");
	expect(written).not.toBe(letter);
	writeFileSync(join(folder, "unseen.dae"), written);
	// Taken literally, the zero would give an alpha of 0 and nothing to see. When no material
	// would be visible, the value is ignored.
	expect((await load("unseen.dae")).materials.map(({ alpha }) => alpha)).toEqual([1]);
});

test("a glow that is brighter than any screen stays as it is written", async () => {
	const written = String(convertedLetters[".dae"]).replace("<diffuse>", "<emission><color>3.14 0.5 0 1</color></emission><diffuse>");
	writeFileSync(join(folder, "glowing.dae"), written);
	const [material] = (await load("glowing.dae")).materials as PBRMaterial[];
	// With one channel above 1, the whole colour is left unconverted: 0.5 stays 0.50 instead of
	// becoming about 0.21, as it would in the vertex colours above.
	expect(material!.emissiveColor.asArray().map((channel) => channel.toFixed(2))).toEqual(["3.14", "0.50", "0.00"]);
});

test.each([
	["wood.png", "wood.png"],
	["WOOD.PNG", "wood.png"],
	["C:/models/wood.png", "wood.png"],
	["../maps/WOOD.PNG", "wood.png"],
	["CWALL02.JPG", "CWALL02.jpg"],
	["cwall02.jpg", "CWALL02.jpg"],
	["textures\\\\Stone.png", "Textures/stone.PNG"],
	// Of several, the exact one.
	["Twin.png", "Twin.png"],
	["twin.png", "twin.png"],
])("a picture called %s is found beside the model", async (name, found) => {
	// The folder exists from the second case on, and without `recursive` that would throw.
	mkdirSync(join(folder, "Textures"), { recursive: true });
	// `Twin.png` and `twin.png` are two files only where the file system distinguishes case. Empty
	// files suffice, as only the path that was found is compared.
	for (const image of ["wood.png", "CWALL02.jpg", "Textures/stone.PNG", "Twin.png", "twin.png"]) {
		writeFileSync(join(folder, image), "");
	}
	const letter = String(convertedLetters[".x"]);
	// Puts the texture between the last colour of the material and its closing brace.
	writeFileSync(join(folder, "wooden.x"), letter.replace("0.0;0.0;0.0;; }", `0.0;0.0;0.0;; TextureFilename { "${name}"; } }`));
	expect((await load("wooden.x")).textures.map((texture) => texture.name)).toEqual([join(folder, found)]);
});

const onAnotherComputer = "C:\\\\kits\\\\city\\\\texture\\\\walls.png";

// The first path of each case is the one to be found, the others are decoys; null means that none
// may match. Paths are relative to the kit, one level above the model. With
// `city/texture/walls.png` three parts agree with the written path, so it beats
// `texture/walls.png` with two. The last case has only files whose folder doesn't agree, and one
// that is three levels above the model's folder.
test.each([
	["below the model", ["fbx/texture/walls.png", "texture/walls.png"]],
	["beside the folder of the models", ["texture/WALLS.png", "city/other/walls.png"]],
	["by the longest end of its path", ["city/texture/walls.png", "texture/walls.png"]],
	["further up", ["../texture/walls.png"]],
	["not by its name alone", [null, "walls.png", "other/walls.png", "../../texture/walls.png"]],
])("a picture of a kit is found %s", async (_name, [found, ...others]) => {
	// Each case has its own folder, so the decoys of one can't be found by another. The two levels
	// below it keep even `../../texture` inside.
	const kit = join(mkdtempSync(join(folder, "game-")), "assets/kit");
	mkdirSync(join(kit, "fbx"), { recursive: true });
	for (const image of [found, ...others].filter((image) => image !== null)) {
		mkdirSync(dirname(join(kit, image!)), { recursive: true });
		writeFileSync(join(kit, image!), "");
	}
	const letter = String(convertedLetters[".x"]);
	writeFileSync(join(kit, "fbx/wall.x"), letter.replace("0.0;0.0;0.0;; }", `0.0;0.0;0.0;; TextureFilename { "${onAnotherComputer}"; } }`));
	const { textures } = await LoadAssetContainerAsync("wall.x", scene, { rootUrl: `${kit}/fbx/` });
	// A picture that isn't found leads to no texture at all, not to one with a broken path.
	expect(textures.map(({ name }) => name)).toEqual(found ? [join(kit, found)] : []);
});

// ── Skins ──

type Rows = number[];

const identity: Rows = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
/** Of matrices with the translation in their last column. */
const times = (a: Rows, b: Rows): Rows =>
	a.map((_, at) => [0, 1, 2, 3].reduce((sum, step) => sum + a[(at & 12) + step]! * b[step * 4 + (at & 3)]!, 0));

/**
 * Takes a quaternion of length 1 with its real part first, and returns rows. The scale multiplies
 * the columns, so it acts before the turn, and the translation comes last: a move by [0, 5, 0]
 * puts the 5 at index 7.
 */
function compose([x, y, z]: number[], [w, i, j, k]: number[], [sx, sy, sz]: number[]): Rows {
	const turned = [
		[1 - 2 * (j! * j! + k! * k!), 2 * (i! * j! - w! * k!), 2 * (i! * k! + w! * j!), x!],
		[2 * (i! * j! + w! * k!), 1 - 2 * (i! * i! + k! * k!), 2 * (j! * k! - w! * i!), y!],
		[2 * (i! * k! - w! * j!), 2 * (j! * k! + w! * i!), 1 - 2 * (i! * i! + j! * j!), z!],
	];
	return [...turned.flatMap(([a, b, c, d]) => [a! * sx!, b! * sy!, c! * sz!, d!]), 0, 0, 0, 1];
}

/** Where the converter's own rules put the vertices at the time of a key: helpers are nodes like all others. */
function transformVertices({ rootnode, meshes, animations }: AssimpDocument, time: number | null): string[] {
	const worlds = new Map<string, Rows>();
	// Meshes are only noted during the walk and computed after it, because their joints may come
	// later in the tree: here `body` is visited before `armature`.
	const users: { mesh: number; world: Rows }[] = [];
	const visit = (node: AssimpNode, above: Rows) => {
		const channel = time === null ? undefined : animations?.[0]?.channels?.find(({ name }) => name === node.name);
		// There is no interpolation, so `time` must be exactly the time of a key in each channel.
		const at = (keys: AssimpKeys | undefined) => keys!.find(([key]) => key === time)![1];
		// A channel replaces the node's whole matrix. Nodes without one, like the helper with the
		// pre-rotation, keep their own at all times.
		const own = channel
			? compose(at(channel.positionkeys), at(channel.rotationkeys), at(channel.scalingkeys))
			: (node.transformation ?? identity);
		const world = times(above, own);
		worlds.set(node.name, world);
		users.push(...(node.meshes ?? []).map((mesh) => ({ mesh, world })));
		for (const child of node.children ?? []) {
			visit(child, world);
		}
	};
	visit(rootnode, identity);
	return users.flatMap(({ mesh, world }) => {
		const { vertices, bones = [] } = meshes![mesh]!;
		return Array.from({ length: vertices.length / 3 }, (_, vertex) => {
			// The offset takes a vertex from the mesh to the joint, and the joint's world matrix
			// to where the joint is now. The mesh's own node has no part in it.
			const all = bones.flatMap(({ name, offsetmatrix, weights }) =>
				weights!.filter(([index]) => index === vertex).map(([, weight]) => ({ weight, matrix: times(worlds.get(name)!, offsetmatrix!) })),
			);
			const heaviest = all.sort((a, b) => b.weight - a.weight).slice(0, 4);
			const sum = heaviest.reduce((total, { weight }) => total + weight, 0);
			// Only the four heaviest joints count, rescaled to a sum of 1. A vertex without
			// weights, like number 5 of the rig, follows the node of its mesh instead.
			const parts = sum > 0 ? heaviest.map(({ weight, matrix }) => ({ weight: weight / sum, matrix })) : [{ weight: 1, matrix: world }];
			const position = [0, 1, 2].map((row) =>
				parts.reduce((total, { weight, matrix }) => {
					const moved = [0, 1, 2].reduce(
						(value, column) => value + matrix[row * 4 + column]! * vertices[vertex * 3 + column]!,
						matrix[row * 4 + 3]!,
					);
					return total + weight * moved;
				}, 0),
			);
			return round(new Vector3(position[0], position[1], -position[2]!));
		});
	});
}

function listSkinned({ meshes }: AssetContainer): string[] {
	return (meshes as Mesh[]).flatMap((mesh) => {
		const [positions, joints, weights] = ["position", "matricesIndices", "matricesWeights"].map((kind) => mesh.getVerticesData(kind));
		// No frame is rendered in these tests, so the matrices of the bones have to be brought up
		// to date here, after the nodes have moved.
		mesh.skeleton?.prepare(true);
		const skin = mesh.skeleton?.getTransformMatrices(mesh);
		return Array.from({ length: (positions?.length ?? 0) / 3 }, (_, vertex) => {
			const position = Vector3.FromArray(positions!, vertex * 3);
			// Does the skinning by hand: four joints for each vertex, each with a matrix of 16
			// numbers. The weights add up to 1, so the scaled points can simply be summed.
			const moved = skin
				? [0, 1, 2, 3].map((at) =>
						Vector3.TransformPoint(position, Matrix.FromArray(skin, joints![vertex * 4 + at]! * 16)).scale(weights![vertex * 4 + at]!),
					)
				: [position];
			return round(
				Vector3.TransformPoint(
					moved.reduce((sum, part) => sum.add(part)),
					mesh.getWorldMatrix(),
				),
			);
		});
	});
}

/** As the converter describes a rig with pre-rotated joints below a scaled and turned node, its skin fitted in another pose. */
function makeRig(): AssimpDocument {
	const half = Math.SQRT1_2;
	const [still, whole] = [
		[1, 0, 0, 0],
		[1, 1, 1],
	];
	// The cosine and sine of 45°, half the angle: a turn of 90° around x.
	const rotationX = [half, half, 0, 0];
	const key = (time: number, value: number[]): [number, number[]] => [time, value];
	const channel = (name: string, positions: number[][], rotations: number[][]) => ({
		name,
		positionkeys: positions.map((value, at) => key(at * 10, value)),
		rotationkeys: rotations.map((value, at) => key(at * 10, value)),
		scalingkeys: positions.map((_, at) => key(at * 10, whole)),
	});
	const lower: AssimpNode = {
		name: "lower",
		transformation: compose([0, 5, 0], still, whole),
		children: [{ name: "tip", transformation: compose([0, 4, 0], still, whole) }],
	};
	// Built from the inside out, so that `Translation` is outermost and `upper` innermost. Only
	// the pre-rotation has a matrix of its own; the animation moves the other two helpers.
	const helpers = ["Translation", "PreRotation", "Rotation"].reduceRight<AssimpNode>(
		(child, kind) => ({
			name: `upper_$AssimpFbx$_${kind}`,
			transformation: kind === "PreRotation" ? compose([0, 0, 0], rotationX, whole) : identity,
			children: [child],
		}),
		{ name: "upper", transformation: identity, children: [lower] },
	);
	const vertices = Array.from({ length: 6 }, (_, at) => [at % 2, at, (at % 3) - 1]).flat();
	const mesh = (materialindex: number) => ({
		vertices,
		faces: [
			[0, 1, 2],
			[3, 4, 5],
		],
		materialindex,
		bones: [
			{
				name: "upper",
				offsetmatrix: compose([1, -1, 0], rotationX, [2, 2, 2]),
				weights: [
					[0, 1],
					[1, 0.3],
					[2, 0.2],
					[3, 0.1],
				] as [number, number][],
			},
			{
				name: "lower",
				offsetmatrix: compose([0, -6, 1], still, [2, 2, 2]),
				weights: [
					[1, 0.7],
					[2, 0.25],
					[3, 0.9],
				] as [number, number][],
			},
			{
				name: "tip",
				offsetmatrix: compose([0, -9, 1], still, [2, 2, 2]),
				weights: [
					[2, 0.55],
					[4, 1],
				] as [number, number][],
			},
		],
	});
	// `body` isn't above the joints, so the space of the bones is their common ancestor `scene`,
	// and the vertex without a joint needs the additional bone that keeps it at the place of
	// `body`.
	return {
		rootnode: {
			name: "scene",
			children: [
				{ name: "body", transformation: compose([3, 0, 1], rotationX, [1, 2, 1]), meshes: [0, 1] },
				{ name: "armature", transformation: compose([1, 2, 3], [half, 0, half, 0], [100, 100, 100]), children: [helpers] },
			],
		},
		meshes: [mesh(0), mesh(1)],
		materials: [{}, {}],
		animations: [
			{
				tickspersecond: 20,
				duration: 20,
				channels: [
					channel(
						"upper_$AssimpFbx$_Translation",
						[
							[0, 0, 0],
							[0, 3, 0],
							[2, 0, 0],
						],
						[still, still, still],
					),
					channel(
						"upper_$AssimpFbx$_Rotation",
						[
							[0, 0, 0],
							[0, 0, 0],
							[0, 0, 0],
						],
						[still, rotationX, [half, 0, 0, half]],
					),
					channel(
						"lower",
						[
							[0, 5, 0],
							[0, 5, 1],
							[0, 5, 0],
						],
						[still, [half, 0, 0, half], still],
					),
				],
			},
		],
	};
}

test("a rig with helper nodes stands and moves as the program that made it shows it", () => {
	const document = makeRig();
	const loaded = BuildInContainer(scene, () => buildModel(readDocument(document), new Map(), scene));
	// Lists, not sets: each vertex of both parts must be in its place and in its order.
	expect(listSkinned(loaded)).toEqual(transformVertices(document, null));
	const [group] = loaded.animationGroups;
	// Ticks become frames, so the times of the keys stay as they are: 20 ticks at 20 per second
	// last one second.
	expect([group!.from, group!.to, group!.targetedAnimations[0]!.animation.framePerSecond]).toEqual([0, 20, 20]);
	for (const time of [0, 10, 20]) {
		group!.goToFrame(time);
		expect(listSkinned(loaded)).toEqual(transformVertices(document, time));
	}
	// The three helpers are gone, their motion having been merged into `upper`.
	expect([...loaded.meshes, ...loaded.transformNodes].map(({ name }) => name).sort()).toEqual([
		"armature",
		"body",
		"lower",
		"scene",
		"tip",
		"upper",
	]);
	// The two meshes of `body` have become one, with a part for each material.
	expect(loaded.meshes[0]!.subMeshes.map(({ materialIndex }) => materialIndex)).toEqual([0, 1]);
});
