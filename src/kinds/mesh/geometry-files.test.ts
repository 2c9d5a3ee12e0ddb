/*
 * Checks that a geometry file carries additional vertex kinds, that one cut short is refused, and
 * that an older file still reads the same when its values are laid over a newer record.
 */
import { MeshBuilder, NullEngine, ReadBinaryGeometry, Scene, vertexKinds } from "korvale";
import { expect, test } from "vitest";
import { layOutGeometry } from "./geometry-files.ts";
import { getLayout, hasCounts } from "./merged-geometry.ts";

test("further UV maps lie in the file, too; one that an older version has written anew is whole without them", () => {
	const box = MeshBuilder.CreateBox("box", {}, new Scene(new NullEngine()));
	const parts = JSON.stringify(box.subMeshes.map((part) => part.serialize()));
	const older = layOutGeometry(box.geometry!, parts);
	for (const kind of ["uv2", "uv3", "matricesIndicesExtra"]) {
		const { size } = vertexKinds.find((row) => row.kind === kind)!;
		// 300 is more than the one byte that a packed bone index gets. Only matricesIndices is
		// packed, so the extra indices must come back whole.
		box.setVerticesData(kind, new Float32Array(box.getTotalVertices() * size).fill(300));
	}
	const { values, getBytes } = layOutGeometry(box.geometry!, parts);
	const read = (record: typeof values, content: Uint8Array) => {
		const layout = getLayout(record!, content);
		return hasCounts(content, layout) && ReadBinaryGeometry(content, layout);
	};
	const { uv3s, matricesIndicesExtra } = read(values, getBytes()) || {};
	// The box has 24 vertices: 24 * 2 = 48 values for the UV map, and 24 * 4 = 96 for the extra
	// indices.
	expect([uv3s, matricesIndicesExtra]).toEqual([new Float32Array(48).fill(300), new Float32Array(96).fill(300)]);
	expect(read(values, getBytes().slice(0, -4))).toBe(false);
	expect(read({ ...values, ...older.values }, older.getBytes())).toEqual(read(older.values, older.getBytes()));
});
