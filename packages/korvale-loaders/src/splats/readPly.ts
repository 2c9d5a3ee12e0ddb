/*
 * Turns a binary .ply file of Gaussian splats into packed splat bytes and separate harmonics. The
 * text header comes first: it yields an offset and a number kind for each vertex column, so
 * columns may stand in any order. Readers bound to these columns then fetch the raw values of one
 * splat after another, which are converted to plain sizes, colours and opacity before `writeSplat`
 * packs them.
 */
import { bytesPerSplat } from "korvale/splats";
import { harmonicCounts, type SplatFile, toColor, toHarmonicByte, writeSplat } from "./writeSplat.ts";

interface NumberKind {
	size: number;
	/** Other kinds stand in columns that nobody reads. */
	read?(data: DataView, at: number): number;
}

const float: NumberKind = { size: 4, read: (data, at) => data.getFloat32(at, true) };
const byte: NumberKind = { size: 1, read: (data, at) => data.getUint8(at) };

/**
 * Kinds without `read` still need their size, since it shifts the columns behind them.
 */
const kinds: Record<string, NumberKind> = {
	float,
	float32: float,
	double: { size: 8, read: (data, at) => data.getFloat64(at, true) },
	uchar: byte,
	uint8: byte,
	char: { size: 1 },
	int8: { size: 1 },
	short: { size: 2 },
	ushort: { size: 2 },
	int: { size: 4 },
	uint: { size: 4 },
	int32: { size: 4 },
	uint32: { size: 4 },
};

const neededColumns = [
	"x",
	"y",
	"z",
	"scale_0",
	"scale_1",
	"scale_2",
	"f_dc_0",
	"f_dc_1",
	"f_dc_2",
	"opacity",
	"rot_0",
	"rot_1",
	"rot_2",
	"rot_3",
];

interface Header {
	/** Where the splats begin. */
	start: number;
	count: number;
	/** From one splat to the next. */
	stride: number;
	columns: ReadonlyMap<string, { offset: number; kind: NumberKind }>;
}

/** The Gaussian splats among the .ply files; others hold points or triangles. */
function readHeader(bytes: Uint8Array): Header {
	// Latin-1 gives one character for each byte, so positions in the text are byte offsets too. A
	// header that doesn't end within these 16,384 bytes is refused.
	const text = new TextDecoder("latin1").decode(bytes.subarray(0, 16_384));
	const end = /^end_header\r?\n/m.exec(text);
	if (!text.startsWith("ply") || !end) {
		throw new Error("it has no valid header");
	}
	const lines = text.slice(0, end.index).split(/\r?\n/);
	const columns = new Map<string, { offset: number; kind: NumberKind }>();
	let [count, stride, isVertex] = [0, 0, false];
	for (const [word, ...rest] of lines.map((line) => line.trim().split(/\s+/))) {
		if (word === "element") {
			isVertex = rest[0] === "vertex";
			count = isVertex ? Number(rest[1]) : count;
		} else if (word === "property" && isVertex) {
			// A kind that isn't listed, such as `list`, has no known size: its NaN spreads to the
			// stride, and the length check below refuses the file.
			const kind = kinds[rest[0] ?? ""] ?? { size: Number.NaN };
			columns.set(rest[1] ?? "", { offset: stride, kind });
			// A float, a uchar and another float get the offsets 0, 1 and 5, and the stride
			// becomes 9.
			stride += kind.size;
		}
	}
	// Has to come before the check of needed columns, which would call a file without them points
	// or triangles.
	if (columns.has("packed_position")) {
		throw new Error("it is compressed. Export it as .ply without compression, or as .sog");
	}
	if (!neededColumns.every((name) => columns.get(name)?.kind.read)) {
		throw new Error("it contains points or triangles instead of splats");
	}
	if (!lines.includes("format binary_little_endian 1.0")) {
		throw new Error("only binary files can be read");
	}
	const start = end.index + end[0].length;
	// Both comparisons are negated so that a NaN in count or stride fails as well.
	if (!(count > 0) || !(start + count * stride <= bytes.length)) {
		throw new Error("it is cut off");
	}
	return { start, count, stride, columns };
}

export function readPly(bytes: Uint8Array): SplatFile {
	const { start, count, stride, columns } = readHeader(bytes);
	// Begins at the first splat, so that a column's offset needs only `index * stride` added.
	const data = new DataView(bytes.buffer, bytes.byteOffset + start);
	const readerOf = (name: string) => {
		const { offset, kind } = columns.get(name)!; // only those that are there are asked for
		const read = kind.read!;
		return (index: number) => read(data, index * stride + offset);
	};
	const threeOf = (...names: [string, string, string]) => {
		const [a, b, c] = names.map(readerOf) as [ReturnType<typeof readerOf>, ReturnType<typeof readerOf>, ReturnType<typeof readerOf>];
		return (index: number) => [a(index), b(index), c(index)] as const;
	};
	const [position, sizes, color] = [
		threeOf("x", "y", "z"),
		threeOf("scale_0", "scale_1", "scale_2"),
		threeOf("f_dc_0", "f_dc_1", "f_dc_2"),
	];
	const [opacity, real, imaginary] = [readerOf("opacity"), readerOf("rot_0"), threeOf("rot_1", "rot_2", "rot_3")];
	const splats = new Uint8Array(count * bytesPerSplat);
	const target = new DataView(splats.buffer);
	for (let index = 0; index < count; index++) {
		const [a, b, c] = sizes(index);
		const [red, green, blue] = color(index);
		// Sizes are stored as logarithms and opacity as a logit: a stored 0 gives size 1 and
		// opacity 0.5.
		writeSplat(target, index, {
			position: position(index),
			sizes: [Math.exp(a), Math.exp(b), Math.exp(c)],
			color: [toColor(red), toColor(green), toColor(blue)],
			opacity: 1 / (1 + Math.exp(-opacity(index))),
			rotation: [real(index), ...imaginary(index)],
		});
	}
	// The file has all of red first, then green, then blue.
	const found = harmonicCounts.findLast((number) => columns.get(`f_rest_${number * 3 - 1}`)?.kind.read) ?? 0;
	// Reorders them to red, green, blue for each harmonic. With 3 found, the readers go to
	// f_rest_0, 3, 6, then 1, 4, 7, then 2, 5, 8.
	const harmonics = Array.from({ length: found * 3 }, (_, at) => readerOf(`f_rest_${(at % 3) * found + Math.floor(at / 3)}`));
	return { splats, harmonics: found > 0 ? [readHarmonics(harmonics, count)] : null };
}

/**
 * Writes one byte per reader for each splat, so the order of `readers` is the order of the bytes.
 */
function readHarmonics(readers: readonly ((index: number) => number)[], count: number): Uint8Array {
	const bytes = new Uint8Array(count * readers.length);
	for (let index = 0, at = 0; index < count; index++) {
		for (const read of readers) {
			bytes[at++] = toHarmonicByte(read(index));
		}
	}
	return bytes;
}
