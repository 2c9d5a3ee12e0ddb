/*
 * Builds a large binary FBX file in memory: a hilly grid with one mesh, one model and one
 * material. Small encoders turn single values into typed bytes, and `write` puts these into nodes,
 * which can hold further nodes. Every node begins with the absolute position of its own end, so it
 * can only be written when its start is known. That is why positions are handed down through
 * `write`, and the top-level nodes are written strictly in order.
 */
import { deflateSync } from "node:zlib";

/**
 * A letter for the type, then the value as 32 bits, little-endian. Whole numbers beyond that range
 * make `writeInt32LE` throw.
 */
const number = (value) => {
	const bytes = Buffer.alloc(5);
	bytes.write("I");
	bytes.writeInt32LE(value, 1);
	return bytes;
};
/**
 * Ids are 64 bits wide, so they are given as bigints, which is also how `write` tells them from
 * plain numbers.
 */
const id = (value) => {
	const bytes = Buffer.alloc(9);
	bytes.write("L");
	bytes.writeBigInt64LE(value, 1);
	return bytes;
};
/**
 * The length is counted in bytes, not characters, so text beyond ASCII keeps the right size.
 */
const text = (value) => {
	const bytes = Buffer.alloc(5 + Buffer.byteLength(value));
	bytes.write("S");
	bytes.writeUInt32LE(bytes.length - 5, 1);
	bytes.write(value, 5);
	return bytes;
};
/**
 * The head holds the type of the elements, their count, 1 for deflated data, and the packed size.
 * The whole underlying buffer is packed, so the array must not be a view of only a part of one.
 */
const list = (kind, array) => {
	const packed = deflateSync(Buffer.from(array.buffer));
	const head = Buffer.alloc(13);
	head.write(kind);
	head.writeUInt32LE(array.length, 1);
	head.writeUInt32LE(1, 5);
	head.writeUInt32LE(packed.length, 9);
	return Buffer.concat([head, packed]);
};

/** [name, values, members]: each begins with the place in the file where it ends. */
function write([name, values, members = []], start) {
	const writers = { number, bigint: id, string: text };
	// Values that are already buffers, such as those from `list`, have no writer and pass through
	// unchanged.
	const content = values.map((value) => writers[typeof value]?.(value) ?? value);
	const size = content.reduce((sum, { length }) => sum + length, 0);
	const head = Buffer.alloc(13 + name.length);
	let end = start + head.length + size;
	const inner = members.map((member) => {
		const bytes = write(member, end);
		end += bytes.length;
		return bytes;
	});
	// A node with members ends in 13 zero bytes, an empty head that tells a reader that no more
	// members follow.
	const closing = Buffer.alloc(members.length > 0 ? 13 : 0);
	end += closing.length;
	// FBXVersion with one number, begun at 100, has a head of 13 + 10 bytes and 5 of content, so
	// its end is 128. The closing bytes must already be added here.
	head.writeUInt32LE(end, 0);
	head.writeUInt32LE(values.length, 4);
	head.writeUInt32LE(size, 8);
	head.writeUInt8(name.length, 12);
	head.write(name, 13);
	return Buffer.concat([head, ...content, ...inner, closing]);
}

/** A bumpy surface with normals and texture coordinates, as modelling programs write it. */
export function makeLargeFbx(triangles) {
	// Rounded up, so there are never fewer triangles than asked for: a million gives 708 cells to
	// a side, and so 1,002,528 triangles.
	const cells = Math.ceil(Math.sqrt(triangles / 2));
	const side = cells + 1;
	const [places, uvs] = [new Float64Array(side * side * 3), new Float64Array(side * side * 2)];
	for (let index = 0; index < side * side; index++) {
		const [x, z] = [index % side, Math.floor(index / side)];
		places.set([x, Math.sin(x / 9) * Math.cos(z / 7) * 5, z], index * 3);
		uvs.set([x / side, z / side], index * 2);
	}
	const corners = new Int32Array(cells * cells * 6);
	for (let cell = 0; cell < cells * cells; cell++) {
		// A row has one vertex more than it has cells. With 708 cells, cell 708 begins the second
		// row at vertex 709.
		const corner = (cell % cells) + Math.floor(cell / cells) * side;
		corners.set([corner, corner + side, corner + 1, corner + 1, corner + side, corner + side + 1], cell * 6);
	}
	// One normal for each corner of each triangle, not for each vertex, as "ByPolygonVertex" below
	// demands.
	const normals = new Float64Array(corners.length * 3);
	for (const [index, corner] of corners.entries()) {
		normals.set([Math.sin(corner) / 9, 1, Math.cos(corner) / 9], index * 3);
	}
	const layer = (kind, mapping, reference, ...members) => [
		`LayerElement${kind}`,
		[0],
		[["MappingInformationType", [mapping]], ["ReferenceInformationType", [reference]], ...members],
	];
	// Binary FBX puts a name before its class, with a zero byte and a byte of 1 between them.
	const name = (text, kind) => `${text}\0\u0001${kind}`;
	// The last corner of each triangle is stored as -corner - 1, which marks the polygon's end: 0
	// becomes -1 and 5 becomes -6. The connections tie the ids together: model 2 to the root 0,
	// and geometry 1 and material 3 to the model.
	const content = [
		["FBXHeaderExtension", [], [["FBXVersion", [7400]]]],
		["GlobalSettings", [], [["Version", [1000]]]],
		[
			"Objects",
			[],
			[
				[
					"Geometry",
					[1n, name("hills", "Geometry"), "Mesh"],
					[
						["Vertices", [list("d", places)]],
						[
							"PolygonVertexIndex",
							[
								list(
									"i",
									corners.map((corner, at) => (at % 3 === 2 ? -corner - 1 : corner)),
								),
							],
						],
						layer("Normal", "ByPolygonVertex", "Direct", ["Normals", [list("d", normals)]]),
						layer("UV", "ByPolygonVertex", "IndexToDirect", ["UV", [list("d", uvs)]], ["UVIndex", [list("i", corners)]]),
						layer("Material", "AllSame", "IndexToDirect", ["Materials", [list("i", new Int32Array(1))]]),
						[
							"Layer",
							[0],
							["Normal", "UV", "Material"].map((kind) => [
								"LayerElement",
								[],
								[
									["Type", [`LayerElement${kind}`]],
									["TypedIndex", [0]],
								],
							]),
						],
					],
				],
				["Model", [2n, name("hills", "Model"), "Mesh"], [["Version", [232]]]],
				["Material", [3n, name("grass", "Material"), ""], [["ShadingModel", ["phong"]]]],
			],
		],
		[
			"Connections",
			[],
			[
				["C", ["OO", 2n, 0n]],
				["C", ["OO", 1n, 2n]],
				["C", ["OO", 3n, 2n]],
			],
		],
	];
	// 23 bytes of signature, then the version. 7400 belongs to the format whose node heads have
	// 32-bit positions, as `write` makes them.
	const head = Buffer.alloc(27);
	head.write("Kaydara FBX Binary  \0\u001a\0", "latin1");
	head.writeUInt32LE(7400, 23);
	const parts = [head];
	for (const member of content) {
		// The start of each node is the length of everything before it, so the first one starts at
		// 27, right after the head.
		parts.push(
			write(
				member,
				parts.reduce((sum, { length }) => sum + length, 0),
			),
		);
	}
	// The first 13 zero bytes end the list of top-level nodes, as `closing` does within a node.
	return Buffer.concat([...parts, Buffer.alloc(13 + 160)]);
}
