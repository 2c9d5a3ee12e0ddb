// A letter F, one unit high, that stands on the ground and is read from the front: a mirrored, turned or inside-out model
// shows at once. Right-handed, as in most files: its front looks along +z.

type Vertex = [x: number, y: number, z: number];

/**
 * Two opposite corners of each box, the lower one first on every axis; otherwise the faces would
 * turn inside out. Together they reach from 0 to 0.7 in x and from 0 to 1 in y.
 */
const strokes: [from: Vertex, to: Vertex][] = [
	[
		[0, 0, -0.1],
		[0.2, 1, 0.1],
	],
	[
		[0.2, 0.8, -0.1],
		[0.7, 1, 0.1],
	],
	[
		[0.2, 0.4, -0.1],
		[0.5, 0.6, 0.1],
	],
];

/** Vertices of each face, counter-clockwise from outside; 0 is the lower end of an axis. */
const faces: Vertex[][] = [
	[
		[0, 0, 1],
		[1, 0, 1],
		[1, 1, 1],
		[0, 1, 1],
	],
	[
		[1, 0, 0],
		[0, 0, 0],
		[0, 1, 0],
		[1, 1, 0],
	],
	[
		[1, 0, 1],
		[1, 0, 0],
		[1, 1, 0],
		[1, 1, 1],
	],
	[
		[0, 0, 0],
		[0, 0, 1],
		[0, 1, 1],
		[0, 1, 0],
	],
	[
		[0, 1, 1],
		[1, 1, 1],
		[1, 1, 0],
		[0, 1, 0],
	],
	[
		[0, 0, 0],
		[1, 0, 0],
		[1, 0, 1],
		[0, 0, 1],
	],
];

export interface LetterF {
	/** Three numbers a vertex; four vertices a face. */
	positions: number[];
	/**
	 * Two numbers a vertex: x and y of the unscaled letter, so a picture lies across its front
	 * with v growing upwards, whatever the scale is.
	 */
	uvs: number[];
	/**
	 * Two triangles a face, six numbers, counted from 0.
	 */
	indices: number[];
}

/**
 * The scale can't be 0, as the texture coordinates are divided by it.
 */
export function makeLetterF(scale = 1): LetterF {
	// Each number of a face's corner picks an end of the stroke for its axis: [1, 0, 1] in the
	// first stroke gives [0.2, 0, 0.1]. Faces share no vertices, which makes 3 × 6 × 4 = 72 of
	// them.
	const quads = strokes.flatMap((stroke) => faces.map((face) => face.map((ends) => ends.map((end, axis) => stroke[end]![axis]! * scale))));
	return {
		positions: quads.flat(2),
		uvs: quads.flat().flatMap(([x, y]) => [x! / scale, y! / scale]),
		indices: quads.flatMap((_, quad) => [0, 1, 2, 0, 2, 3].map((corner) => quad * 4 + corner)),
	};
}

/**
 * Fills up to a multiple of 4, as the parts of a .glb need it: 5 bytes get 3 more. The outer
 * remainder keeps 8 bytes from getting another 4.
 */
const pad = (bytes: Buffer, filling: string) => Buffer.concat([bytes, Buffer.alloc((4 - (bytes.length % 4)) % 4, filling)]);

/** With the image inside, whose lower edge lies at the foot of the letter. */
export function letterAsGlb(picture: Buffer, mimeType = "image/png"): Buffer {
	const { positions, uvs, indices } = makeLetterF();
	// glTF counts v from the picture's upper edge, so every second number is turned round.
	const upsideDown = uvs.map((value, at) => (at % 2 ? 1 - value : value));
	const parts = [
		Buffer.from(Float32Array.from(positions).buffer),
		Buffer.from(Float32Array.from(upsideDown).buffer),
		Buffer.from(Uint16Array.from(indices).buffer),
		picture,
	].map((part) => pad(part, "\0"));
	// Sums of the padded lengths before each part: 0, 864, 1440 and, for the picture, 1656. The
	// picture's view below gives its length without the padding.
	const starts = parts.map((_, index) => parts.slice(0, index).reduce((sum, { length }) => sum + length, 0));
	const count = positions.length / 3;
	const record = {
		asset: { version: "2.0" },
		scenes: [{ nodes: [0] }],
		nodes: [{ name: "letter", mesh: 0 }],
		meshes: [{ primitives: [{ attributes: { POSITION: 0, TEXCOORD_0: 1 }, indices: 2, material: 0 }] }],
		materials: [
			{ name: "ink", pbrMetallicRoughness: { baseColorTexture: { index: 0 }, metallicFactor: 0 }, extensions: { KHR_materials_unlit: {} } },
		],
		textures: [{ source: 0 }],
		images: [{ bufferView: 3, mimeType }],
		accessors: [
			{ bufferView: 0, componentType: 5126, count, type: "VEC3" },
			{ bufferView: 1, componentType: 5126, count, type: "VEC2" },
			{ bufferView: 2, componentType: 5123, count: indices.length, type: "SCALAR" },
		],
		bufferViews: parts.map(({ length }, index) => ({
			buffer: 0,
			byteOffset: starts[index],
			byteLength: index === 3 ? picture.length : length,
		})),
		buffers: [{ byteLength: Buffer.concat(parts).length }],
	};
	// Spaces, since a parser of JSON skips them but not zeros.
	const json = pad(Buffer.from(JSON.stringify(record)), " ");
	const binary = Buffer.concat(parts);
	const header = Buffer.alloc(20);
	header.write("glTF");
	header.writeUInt32LE(2, 4);
	// The length of the whole file: 12 bytes of header and twice 8 before the two chunks make the
	// 28.
	header.writeUInt32LE(28 + json.length + binary.length, 8);
	header.writeUInt32LE(json.length, 12);
	header.write("JSON", 16);
	const chunk = Buffer.alloc(8);
	chunk.writeUInt32LE(binary.length, 0);
	chunk.write("BIN\0", 4);
	return Buffer.concat([header, json, chunk, binary]);
}

const inThrees = (values: number[]) => Array.from({ length: values.length / 3 }, (_, at) => values.slice(at * 3, at * 3 + 3));

/** Uses the material "ink" of the library. */
export function letterAsObj(scale: number, library: string): string {
	// An .obj counts vertices from 1, hence the index + 1 in its faces.
	const { positions, indices } = makeLetterF(scale);
	const vertices = inThrees(positions).map((position) => `v ${position.join(" ")}`);
	return (
		["mtllib ", library, "\no letter\n", vertices.join("\n"), "\nusemtl ink\n"].join("") +
		inThrees(indices)
			.map((face) => `f ${face.map((index) => index + 1).join(" ")}`)
			.join("\n")
	);
}

export function letterAsStl(scale: number): string {
	const { positions, indices } = makeLetterF(scale);
	const vertices = inThrees(positions);
	// Normals of zero leave the direction of a face to the order of its corners.
	const triangles = inThrees(indices).map(
		(face) =>
			`facet normal 0 0 0\nouter loop\n${face.map((index) => `vertex ${vertices[index]!.join(" ")}`).join("\n")}\nendloop\nendfacet`,
	);
	return `solid letter\n${triangles.join("\n")}\nendsolid letter\n`;
}
