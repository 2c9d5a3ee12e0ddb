/*
 * Takes meshes through a record and back, and compares what comes out with what went in. Records
 * pass through JSON text and are parsed into a second scene, so nothing can be found again by
 * reference. Geometry that lies in a binary file of its own is served from bytes built in memory,
 * by replacing `FileReading.read`. That shows how often and under which URL the file is asked for,
 * how its bytes become vertex data, and what is left of a mesh when reading fails.
 */
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { NullEngine } from "../engine/nullEngine.ts";
import { Matrix } from "../maths/matrix.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { FileReading } from "../misc/webRequest.ts";
import { Scene } from "../scene/scene.ts";
import { whenGeometryLoaded } from "./delayedGeometry.ts";
import { Geometry, Mesh, MeshBuilder, Skeleton } from "./index.ts";
import { linkLevelsOfDetail } from "./meshRecord.ts";

let scene: Scene;
beforeEach(() => {
	scene = new Scene(new NullEngine());
});
afterEach(() => {
	// The reader is shared state, so one set by a test would otherwise still serve the next.
	FileReading.read = null;
});

/**
 * JSON text drops undefined values and turns typed arrays into objects keyed by index, so the
 * parser gets only what a file can hold.
 */
const throughJson = (record: PlainRecord): PlainRecord => JSON.parse(JSON.stringify(record));

test("a mesh with instances and levels of detail is the same after a file", () => {
	const ground = MeshBuilder.CreateGround("ground", { width: 30, height: 20, subdivisions: 3 }, scene);
	ground.position.set(0.1, 2, 3);
	ground.uniqueId = 1_766_000_000_000;
	ground.metadata = { scripts: ["a.ts"] };
	ground.skeleton = new Skeleton("bones", "bones-id", scene);
	const coarse = MeshBuilder.CreatePlane("coarse", {}, scene);
	ground.addLODLevel(50, coarse).addLODLevel(500, null);
	ground.thinInstanceAdd(Matrix.Translation(1, 2, 3));
	const instance = ground.createInstance("again");
	instance.billboardMode = Mesh.BILLBOARDMODE_ALL;
	instance.isPickable = false;
	const records = [ground, coarse].map((mesh) => throughJson(mesh.serialize()));
	const vertexData = [ground, coarse].map((mesh) => throughJson(mesh.geometry!.serializeVertexData()));

	const other = new Scene(new NullEngine());
	// Skeletons and geometries come first: a mesh's record names them by id, and parsing the mesh
	// looks them up at once.
	Skeleton.Parse(throughJson(ground.skeleton.serialize()), other);
	for (const record of vertexData) {
		Geometry.Parse(record, other);
	}
	const parsed = records.map((record) => Mesh.Parse(record, other));
	// `coarse` is parsed after `ground`, which refers to it, so the levels can only be linked once
	// both exist.
	linkLevelsOfDetail(parsed);
	expect(parsed[0]!.getClassName()).toBe("GroundMesh");
	expect(parsed[0]!.skeleton?.id).toBe("bones-id");
	expect(parsed[0]!.getLODLevels().map((level) => level.mesh?.name)).toEqual([undefined, "coarse"]);
	expect(parsed.map((mesh) => throughJson(mesh.serialize()))).toEqual(records);
	expect(parsed.map((mesh) => throughJson(mesh.geometry!.serializeVertexData()))).toEqual(vertexData);
});

/** A triangle with bones, texture coordinates and one sub-mesh, as scenes on disk hold it. */
function binaryFile() {
	const positions = [0, 0, 0, 1, 0, 0, 0, 1, 0];
	const uvs = [0, 0, 1, 0, 0, 1];
	// Four bone indices share a word, lowest byte first: 0x04030201 is read as 1, 2, 3, 4. 255 <<
	// 24 is negative as a signed word and must still give 0, 0, 0, 255.
	const boneWords = [0x04_03_02_01, 255 << 24, 7];
	// 26 numbers of four bytes make 104 bytes. The parts lie end to end, so each offset is the sum
	// of the sizes before it: 9 * 4 = 36, then 36 + 6 * 4 = 60, 72 and 84.
	const bytes = new ArrayBuffer((9 + 6 + 3 + 3 + 5) * 4);
	new Float32Array(bytes, 0, 9).set(positions);
	new Float32Array(bytes, 36, 6).set(uvs);
	new Int32Array(bytes, 60, 3).set(boneWords);
	new Int32Array(bytes, 72, 3).set([0, 2, 1]);
	new Int32Array(bytes, 84, 5).set([3, 0, 3, 0, 3]);
	const info = {
		positionsAttrDesc: { count: 9, stride: 3, offset: 0, dataType: 1 },
		uvsAttrDesc: { count: 6, stride: 2, offset: 36, dataType: 1 },
		// Old writers gave an empty array an offset, and a wrong stride.
		colorsAttrDesc: { count: 0, stride: 4, offset: 60, dataType: 1 },
		matricesIndicesAttrDesc: { count: 3, stride: 1, offset: 60, dataType: 0 },
		indicesAttrDesc: { count: 3, stride: 1, offset: 72, dataType: 0 },
		// One more than the file holds.
		subMeshesAttrDesc: { count: 2, stride: 5, offset: 84, dataType: 0 },
	};
	return { bytes, info };
}

describe("geometry in a file of its own", () => {
	const { bytes, info } = binaryFile();
	const record = {
		name: "triangle",
		type: "Mesh",
		geometryId: "shared",
		delayLoadingFile: "assets/a.scene/geometries/shared.korvalebinarymeshdata",
		boundingBoxMinimum: [0, 0, 0],
		boundingBoxMaximum: [1, 1, 0],
		positions: null,
		subMeshes: null,
		_binaryInfo: info,
	};

	test("is read once for all meshes that share it, with the four bones of each vertex and what there is of sub-meshes", async () => {
		const asked: string[] = [];
		FileReading.read = async (url) => {
			asked.push(url);
			return bytes;
		};
		const meshes = ["one", "other"].map((name) => Mesh.Parse({ ...record, name }, scene, "/project/"));
		expect(meshes[0]!.delayLoadState).toBe(Mesh.DELAYLOADSTATE_LOADING);
		// No vertices have arrived yet, so these bounds can only come from the record, for the
		// instance too.
		for (const mesh of [meshes[0]!, meshes[0]!.createInstance("twin")]) {
			expect(mesh.getBoundingInfo().maximum.asArray()).toEqual([1, 1, 0]);
		}
		await Promise.all(meshes.map(whenGeometryLoaded));

		expect(asked).toEqual([`/project/${record.delayLoadingFile}`]);
		expect(meshes[0]!.geometry).toBe(meshes[1]!.geometry);
		expect(meshes[1]!.delayLoadState).toBe(Mesh.DELAYLOADSTATE_LOADED);
		expect([...meshes[0]!.getVerticesData("matricesIndices")!]).toEqual([1, 2, 3, 4, 0, 0, 0, 255, 7, 0, 0, 0]);
		// The description counts two sub-meshes, but bytes 84 to 104 hold five numbers, which is
		// one.
		expect(meshes[1]!.subMeshes.map((part) => part.serialize())).toEqual([
			{ materialIndex: 3, verticesStart: 0, verticesCount: 3, indexStart: 0, indexCount: 3 },
		]);
		expect(meshes[0]!.isVerticesDataPresent("color")).toBe(false);
	});

	test("comes from a URL that tells its version, where browsers may hold an older one", async () => {
		const asked: string[] = [];
		FileReading.read = async (url) => {
			asked.push(url);
			return bytes;
		};
		// Only the full URL gets the version as its query; the local path is asked for unchanged.
		for (const folder of ["https://example.org/scene/", "/project/"]) {
			await whenGeometryLoaded(Mesh.Parse({ ...record, delayLoadingVersion: "7f" }, scene, folder));
		}
		expect(asked).toEqual([`https://example.org/scene/${record.delayLoadingFile}?7f`, `/project/${record.delayLoadingFile}`]);
	});

	// Positions end at byte 36 and uvs would end at byte 60, so a file of 50 bytes fails at the
	// uvs.
	test.each([
		{
			name: "is missing",
			read: () => Promise.reject(new Error("no such file")),
			message: /"triangle".*shared\.korvalebinarymeshdata.*no such file/,
		},
		{ name: "was cut off", read: async () => bytes.slice(0, 50), message: /"triangle".*too short for its uvs/ },
	])("that $name is reported, and the mesh's record goes on naming the file", async ({ read, message }) => {
		FileReading.read = read;
		const mesh = Mesh.Parse(record, scene, "/project/");
		await expect(whenGeometryLoaded(mesh)).rejects.toThrow(message);
		expect(mesh.delayLoadState).toBe(Mesh.DELAYLOADSTATE_NONE);
		// Saving after a failed load must not lose the geometry: the record still says where it
		// lies.
		expect(mesh.serialize()).toMatchObject({ geometryId: "shared", delayLoadingFile: record.delayLoadingFile, _binaryInfo: info });
	});
});
