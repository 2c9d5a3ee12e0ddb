/*
 * Builds a binary glTF file in memory, at least as large as asked. JPEG textures of noise go into
 * the binary chunk first, then one bumpy grid after another until the size is reached. Each piece
 * is padded and added to the shared `length`, which gives the next one its offset. The JSON and
 * headers come last, since they hold the final sizes.
 */
import sharp from "sharp";

/** Many parts of a bumpy surface, and textures for them. */
export async function makeLargeGlb(megabytes, { imageSize = 1536, side = 180 } = {}) {
	const images = await Promise.all(
		Array.from({ length: 4 }, (_, index) =>
			sharp({ create: { width: imageSize, height: imageSize, channels: 3, noise: { type: "gaussian", mean: 90 + index * 20, sigma: 40 } } })
				.jpeg({ quality: 85 })
				.toBuffer(),
		),
	);
	const chunks = [];
	const json = {
		asset: { version: "2.0" },
		scenes: [{ nodes: [] }],
		nodes: [],
		meshes: [],
		accessors: [],
		bufferViews: [],
		buffers: [{ byteLength: 0 }],
		images: images.map((_, bufferView) => ({ bufferView, mimeType: "image/jpeg" })),
		textures: images.map((_, source) => ({ source })),
		materials: images.map((_, index) => ({ pbrMetallicRoughness: { baseColorTexture: { index } } })),
	};
	let length = 0;
	// Padding starts each view at a multiple of 4 bytes, as floats and 32-bit indices need: 10
	// bytes get 2 more, 12 get none.
	const addView = (bytes) => {
		json.bufferViews.push({ buffer: 0, byteOffset: length, byteLength: bytes.length });
		const padding = Buffer.alloc((4 - (bytes.length % 4)) % 4);
		chunks.push(bytes, padding);
		length += bytes.length + padding.length;
		return json.bufferViews.length - 1;
	};
	const addAccessor = (array, type, componentType, size, more = {}) => {
		json.accessors.push({ bufferView: addView(Buffer.from(array.buffer)), componentType, type, count: array.length / size, ...more });
		return json.accessors.length - 1;
	};
	// These have to be the first views, because images 0 to 3 already name views 0 to 3.
	for (const image of images) {
		addView(image);
	}
	const count = side * side;
	// However small the size, four parts are made, so that each texture is used.
	for (let part = 0; part < images.length || length < megabytes * 1024 * 1024; part++) {
		const [positions, normals, uvs] = [new Float32Array(count * 3), new Float32Array(count * 3), new Float32Array(count * 2)];
		for (let index = 0; index < count; index++) {
			const [x, y] = [index % side, Math.floor(index / side)];
			positions.set([x, Math.sin(x * part) + Math.cos(y), y], index * 3);
			normals.set([0, 1, 0], index * 3);
			uvs.set([x / side, y / side], index * 2);
		}
		const indices = new Uint32Array((side - 1) * (side - 1) * 6);
		for (let cell = 0; cell < (side - 1) * (side - 1); cell++) {
			// No cell starts at the last vertex of a row: with a side of 180, cell 178 starts at
			// vertex 178, cell 179 at vertex 180.
			const corner = (cell % (side - 1)) + Math.floor(cell / (side - 1)) * side;
			indices.set([corner, corner + side, corner + 1, corner + 1, corner + side, corner + side + 1], cell * 6);
		}
		const attributes = {
			POSITION: addAccessor(positions, "VEC3", 5126, 3, { min: [0, -2, 0], max: [side, 2, side] }),
			NORMAL: addAccessor(normals, "VEC3", 5126, 3),
			TEXCOORD_0: addAccessor(uvs, "VEC2", 5126, 2),
		};
		json.meshes.push({ primitives: [{ attributes, indices: addAccessor(indices, "SCALAR", 5125, 1), material: part % 4 }] });
		json.nodes.push({ mesh: part, translation: [part * side, 0, 0] });
		json.scenes[0].nodes.push(part);
	}
	json.buffers[0].byteLength = length;
	const text = Buffer.from(JSON.stringify(json).padEnd(Math.ceil(JSON.stringify(json).length / 4) * 4));
	const head = Buffer.alloc(28);
	head.write("glTF");
	head.writeUInt32LE(2, 4);
	// The 28 bytes are the file header of 12 and two chunk headers of 8; the second is
	// `binaryHead`, so only 20 bytes of `head` go out.
	head.writeUInt32LE(28 + text.length + length, 8);
	head.writeUInt32LE(text.length, 12);
	head.write("JSON", 16);
	const binaryHead = Buffer.alloc(8);
	binaryHead.writeUInt32LE(length, 0);
	binaryHead.write("BIN\0", 4);
	return Buffer.concat([head.subarray(0, 20), text, binaryHead, ...chunks]);
}
