// The letter F of letter-f.ts in the formats that go through the converter: each as the programs of its format write it, with
// their axes and their winding order, so that it stands upright and is read from the front there.

import { makeLetterF } from "./letter-f.ts";

/**
 * Stands for a point as x, y, z and for a triangle as three corner numbers, so the same helpers
 * can cut and reorder both.
 */
type Triple = [number, number, number];

/**
 * Cuts a flat list into triples: six numbers give two, from positions 0 to 2 and 3 to 5. The cast
 * holds only for a length divisible by three.
 */
const inThrees = (values: number[]) => Array.from({ length: values.length / 3 }, (_, at) => values.slice(at * 3, at * 3 + 3) as Triple);

/** 100 units high. */
const letter = makeLetterF(100);
const corners = inThrees(letter.positions);
/**
 * Corner numbers count from 0 and point into `corners`, `standing`, `leftHanded` and `uvs` alike,
 * since these keep the order of the letter's vertices.
 */
const faces = inThrees(letter.indices);
const uvs = corners.map((_, at) => letter.uvs.slice(at * 2, at * 2 + 2) as [number, number]);

/** z up, the front looks at the viewer along −y. */
const standing = corners.map(([x, y, z]): Triple => [x, -z, y]);
/** Left-handed, with clockwise winding. */
const leftHanded = corners.map(([x, y, z]): Triple => [x, y, -z]);
/**
 * Mirroring one axis turns each triangle inside out, so the winding goes along with `leftHanded`:
 * 0, 1, 2 becomes 0, 2, 1. `standing` is a mere rotation and keeps `faces` as they are.
 */
const clockwise = faces.map(([a, b, c]): Triple => [a, c, b]);

/**
 * Typed arrays write in the byte order of the machine, so the binary formats below count on a
 * little-endian one.
 */
const float = (...values: number[]) => Buffer.from(Float32Array.from(values).buffer);
const int = (...values: number[]) => Buffer.from(Int32Array.from(values).buffer);
/**
 * Values wrap at 65536, so corner and face numbers must stay below that.
 */
const short = (...values: number[]) => Buffer.from(Uint16Array.from(values).buffer);
const byte = (...values: number[]) => Buffer.from(values);
/**
 * Pads the text with zeros up to the length, by default with one zero as terminator. A length
 * equal to the text, as for the head of the .ms3d file, leaves no terminator. Text must be ASCII,
 * as characters are counted rather than bytes.
 */
const name = (text: string, length = text.length + 1) => Buffer.concat([Buffer.from(text), Buffer.alloc(length - text.length)]);
/**
 * Turns little-endian numbers into big-endian ones. It changes the buffer in place, and throws if
 * its length is not a multiple of the size.
 */
const swap = (buffer: Buffer, size: 2 | 4) => (size === 2 ? buffer.swap16() : buffer.swap32());

/**
 * The last corner of a polygon is marked by a negative number, −c − 1: the triangle 0, 1, 2 is
 * written as 0, 1, −3. The connections name child before parent: model 2 goes under the root 0,
 * geometry 1 and material 3 under the model. Without them the objects would lie unattached.
 */
function makeFbx(): string {
	const list = (values: number[]) => `*${values.length} { a: ${values.join(",")} }`;
	return `; FBX 7.4.0 project file
FBXHeaderExtension:  { FBXHeaderVersion: 1003
FBXVersion: 7400 }
GlobalSettings:  { Version: 1000 }
Objects:  {
	Geometry: 1, "Geometry::letter", "Mesh" {
		Vertices: ${list(letter.positions)}
		PolygonVertexIndex: ${list(faces.flatMap(([a, b, c]) => [a, b, -c - 1]))}
		GeometryVersion: 124
		LayerElementMaterial: 0 { Version: 101
			Name: ""
			MappingInformationType: "AllSame"
			ReferenceInformationType: "IndexToDirect"
			Materials: *1 { a: 0 } }
		Layer: 0 { Version: 100
			LayerElement:  { Type: "LayerElementMaterial"
				TypedIndex: 0 } }
	}
	Model: 2, "Model::letter", "Mesh" { Version: 232 }
	Material: 3, "Material::ink", "" { Version: 102
		ShadingModel: "phong"
		Properties70:  { P: "DiffuseColor", "Color", "", "A",1,0,0 } }
}
Connections:  {
	C: "OO",2,0
	C: "OO",1,2
	C: "OO",3,2
}
`;
}

/**
 * Takes positions and indices as they are, since the file declares y as up. The material is found
 * in two steps: `ink` on the triangles is a symbol, which `instance_material` binds to the
 * material of that id.
 */
function makeDae(): string {
	return `<?xml version="1.0"?><COLLADA xmlns="http://www.collada.org/2005/11/COLLADASchema" version="1.4.1">
<asset><unit name="centimeter" meter="0.01"/><up_axis>Y_UP</up_axis></asset>
<library_effects><effect id="ink-effect"><profile_COMMON><technique sid="common"><lambert><diffuse><color>1 0 0 1</color></diffuse></lambert></technique></profile_COMMON></effect></library_effects>
<library_materials><material id="ink" name="ink"><instance_effect url="#ink-effect"/></material></library_materials>
<library_geometries><geometry id="letter-mesh"><mesh>
<source id="places"><float_array id="places-array" count="${letter.positions.length}">${letter.positions.join(" ")}</float_array>
<technique_common><accessor source="#places-array" count="${corners.length}" stride="3"><param name="X" type="float"/><param name="Y" type="float"/><param name="Z" type="float"/></accessor></technique_common></source>
<vertices id="corners"><input semantic="POSITION" source="#places"/></vertices>
<triangles material="ink" count="${faces.length}"><input semantic="VERTEX" source="#corners" offset="0"/><p>${letter.indices.join(" ")}</p></triangles>
</mesh></geometry></library_geometries>
<library_visual_scenes><visual_scene id="Scene"><node id="letter" name="letter"><instance_geometry url="#letter-mesh">
<bind_material><technique_common><instance_material symbol="ink" target="#ink"/></technique_common></bind_material></instance_geometry></node></visual_scene></library_visual_scenes>
<scene><instance_visual_scene url="#Scene"/></scene></COLLADA>`;
}

/**
 * Semicolons end values and commas part list entries, so a vertex ends in `;,` and the last one in
 * `;;`. Fixed decimals keep exponents such as 1e-7 out of the text. The material list holds a 0
 * for each face, the number of its sole material.
 */
function makeX(): string {
	return `xof 0303txt 0032
Mesh letter {
${corners.length};
${leftHanded.map((vertex) => `${vertex.map((value) => value.toFixed(6)).join(";")};`).join(",\n")};
${faces.length};
${clockwise.map((face) => `3;${face.join(",")};`).join(",\n")};
MeshMaterialList { 1; ${faces.length}; ${faces.map(() => 0).join(",")};
Material ink { 1.0;0.0;0.0;1.0;; 0.0; 0.0;0.0;0.0;; 0.0;0.0;0.0;; } }
}
`;
}

function makeDxf(): string {
	const entities = faces.map(([a, b, c]) => {
		// A 3DFACE has four corners, so a triangle repeats its third. The group code tells axis
		// and corner: x, y, z of the first are 10, 20, 30, of the second 11, 21, 31, of the
		// repeated one 13, 23, 33.
		const indices = [a, b, c, c].flatMap((vertex, at) => standing[vertex]!.map((value, axis) => `${(axis + 1) * 10 + at}\n${value}`));
		return ["0\n3DFACE\n8\n0", ...indices].join("\n");
	});
	return `0\nSECTION\n2\nENTITIES\n${entities.join("\n")}\n0\nENDSEC\n0\nEOF\n`;
}

function make3ds(): Buffer {
	// The length includes the chunk's own head of 6 bytes, so an `int` as content gives 10.
	// Content has to be complete before its length is known, hence chunks are built from the
	// inside out.
	const chunk = (id: number, ...parts: Buffer[]) => {
		const content = Buffer.concat(parts);
		return Buffer.concat([short(id), int(content.length + 6), content]);
	};
	const material = chunk(0xafff, chunk(0xa000, name("ink")), chunk(0xa020, chunk(0x0011, byte(255, 0, 0))));
	// Gives all faces to the material by its name, which must match the one in `material`.
	const dressed = chunk(0x4130, name("ink"), short(faces.length, ...faces.keys()));
	// A face takes four shorts, its corners and a word of flags. The material's face list is a
	// chunk inside the one of the faces, right behind them.
	const mesh = chunk(
		0x4100,
		chunk(0x4110, short(corners.length), float(...standing.flat())),
		chunk(0x4120, short(faces.length, ...faces.flatMap((face) => [...face, 7])), dressed),
	);
	return chunk(0x4d4d, chunk(0x0002, int(3)), chunk(0x3d3d, material, chunk(0x4000, name("letter"), mesh)));
}

function makeMs3d(): Buffer {
	// A record of 15 bytes: flags, three floats, then two single bytes.
	const vertices = corners.map((vertex) => Buffer.concat([byte(0), float(...vertex), byte(255, 0)]));
	// A record of 70 bytes. After the corners come three normals, all facing +z whichever way the
	// face looks, then the three u together and the three v together, not in pairs.
	const triangles = faces.map((face) =>
		Buffer.concat([
			short(0, ...face),
			float(...face.flatMap(() => [0, 0, 1]), ...face.map((at) => uvs[at]![0]), ...face.map((at) => uvs[at]![1])),
			byte(1, 0),
		]),
	);
	const group = Buffer.concat([byte(0), name("letter", 32), short(faces.length, ...faces.keys()), byte(0)]);
	// Records have a fixed size, here 361 bytes: 32 for the name, 72 for 18 floats, 1, and 256 for
	// two empty file names. The second four floats are the red diffuse color.
	const material = Buffer.concat([
		name("ink", 32),
		float(0, 0, 0, 1, 1, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 1),
		byte(0),
		Buffer.alloc(256),
	]);
	const list = (records: Buffer[]) => Buffer.concat([short(records.length), ...records]);
	return Buffer.concat([
		name("MS3D000000", 10),
		int(4),
		list(vertices),
		list(triangles),
		list([group]),
		list([material]),
		float(24, 0),
		int(1),
		short(0),
	]);
}

function makeB3d(): Buffer {
	// Unlike in `make3ds`, the length counts the content alone, without the 8 bytes of the head.
	const chunk = (id: string, ...parts: Buffer[]) => {
		const content = Buffer.concat(parts);
		return Buffer.concat([Buffer.from(id), int(content.length), content]);
	};
	const brush = chunk("BRUS", int(0), name("ink"), float(1, 0, 0, 1, 0), int(1, 0));
	const mesh = chunk(
		"MESH",
		int(0),
		chunk("VRTS", int(0, 0, 0), float(...leftHanded.flat())),
		chunk("TRIS", int(0), int(...clockwise.flat())),
	);
	// The node's floats are position, scale and a rotation with w first, so 1, 0, 0, 0 means
	// unturned.
	return chunk("BB3D", int(1), brush, chunk("NODE", name("letter"), float(0, 0, 0, 1, 1, 1, 1, 0, 0, 0), mesh));
}

function makeLwo(): Buffer {
	// Adds one zero or two so that the length is even, as the format wants: "ink" takes 4 bytes,
	// "letter" 8.
	const even = (text: string) => name(text, text.length + 2 - (text.length % 2));
	// Adds no padding, so the content passed in must be of even length itself.
	const chunk = (id: string, ...parts: Buffer[]) => {
		const content = Buffer.concat(parts);
		return Buffer.concat([Buffer.from(id), swap(int(content.length), 4), content]);
	};
	// Subchunks have a length of two bytes, not four: 12 for the color and 2 behind it make 14.
	const color = Buffer.concat([Buffer.from("COLR"), swap(short(14), 2), swap(float(1, 0, 0), 4), byte(0, 0)]);
	// `PTAG` pairs each face with tag 0, the first name in `TAGS`, and the surface is found by
	// that name. The floats in `LAYR` need no swap, being zero.
	return chunk(
		"FORM",
		Buffer.from("LWO2"),
		chunk("TAGS", even("ink")),
		chunk("LAYR", swap(short(0, 0), 2), float(0, 0, 0), even("letter")),
		chunk("PNTS", swap(float(...leftHanded.flat()), 4)),
		chunk("POLS", Buffer.from("FACE"), swap(short(...clockwise.flatMap((face) => [3, ...face])), 2)),
		chunk("PTAG", Buffer.from("SURF"), swap(short(...faces.flatMap((_, at) => [at, 0])), 2)),
		chunk("SURF", even("ink"), even(""), color),
	);
}

/** By extension. */
export const convertedLetters: Record<string, string | Buffer> = {
	".fbx": makeFbx(),
	".dae": makeDae(),
	".x": makeX(),
	".dxf": makeDxf(),
	".3ds": make3ds(),
	".ms3d": makeMs3d(),
	".b3d": makeB3d(),
	".lwo": makeLwo(),
};
