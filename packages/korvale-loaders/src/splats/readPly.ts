import { bytesPerSplat } from "korvale";
import { harmonicCounts, type SplatFile, toColor, toHarmonicByte, writeSplat } from "./writeSplat.ts";

const sizes: Record<string, number> = {
	char: 1,
	uchar: 1,
	int8: 1,
	uint8: 1,
	short: 2,
	ushort: 2,
	int: 4,
	uint: 4,
	int32: 4,
	uint32: 4,
	float: 4,
	float32: 4,
	double: 8,
};

interface Column {
	offset: number;
	type: string;
}

function readNumber(data: DataView, at: number, { offset, type }: Column): number {
	switch (type) {
		case "float":
		case "float32":
			return data.getFloat32(at + offset, true);
		case "double":
			return data.getFloat64(at + offset, true);
		case "uchar":
		case "uint8":
			return data.getUint8(at + offset);
		default:
			throw new Error(`it has numbers of the kind "${type}" where a capture has none`);
	}
}

/** The captures among the .ply files; others hold triangles. */
export function readPly(bytes: Uint8Array): SplatFile {
	const end = "end_header\n";
	const start = new TextDecoder("latin1").decode(bytes.subarray(0, 16_384));
	const length = start.indexOf(end);
	if (!start.startsWith("ply") || length < 0) {
		throw new Error("it has no sound header");
	}
	const lines = start.slice(0, length).split(/\r?\n/);
	if (!lines.includes("format binary_little_endian 1.0")) {
		throw new Error("only binary captures can be read");
	}
	const columns = new Map<string, Column>();
	let [count, stride, isVertex] = [0, 0, false];
	for (const [word, ...rest] of lines.map((line) => line.trim().split(/\s+/))) {
		if (word === "element") {
			isVertex = rest[0] === "vertex";
			count = isVertex ? Number(rest[1]) : count;
		} else if (word === "property" && isVertex) {
			const [type, name] = rest as [string, string];
			columns.set(name, { offset: stride, type });
			stride += sizes[type] ?? Number.NaN;
		}
	}
	const names = [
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
	if (!names.every((name) => columns.has(name))) {
		throw new Error("it holds no capture, but points or triangles");
	}
	const first = length + end.length;
	if (!(count > 0) || first + count * stride > bytes.length) {
		throw new Error("it is cut off");
	}
	const used = names.map((name) => columns.get(name)!); // all are there
	const data = new DataView(bytes.buffer, bytes.byteOffset + first);
	const splats = new Uint8Array(count * bytesPerSplat);
	const target = new DataView(splats.buffer);
	for (let index = 0; index < count; index++) {
		const [x, y, z, a, b, c, red, green, blue, opacity, w, i, j, k] = used.map((column) =>
			readNumber(data, index * stride, column),
		) as number[];
		writeSplat(target, index, {
			place: [x!, y!, z!],
			sizes: [Math.exp(a!), Math.exp(b!), Math.exp(c!)],
			color: [toColor(red!), toColor(green!), toColor(blue!)],
			opacity: 1 / (1 + Math.exp(-opacity!)),
			turn: [w!, i!, j!, k!],
		});
	}
	return { splats, harmonics: readHarmonics(data, count, stride, columns) };
}

/** The file has all of red first, then green, then blue. */
function readHarmonics(data: DataView, count: number, stride: number, columns: ReadonlyMap<string, Column>): Uint8Array[] | null {
	const found = harmonicCounts.findLast((number) => columns.has(`f_rest_${number * 3 - 1}`)) ?? 0;
	if (found === 0) {
		return null;
	}
	const used = Array.from({ length: found * 3 }, (_, at) => columns.get(`f_rest_${(at % 3) * found + Math.floor(at / 3)}`)!); // the last is there
	const bytes = new Uint8Array(count * used.length);
	for (let index = 0, at = 0; index < count; index++) {
		for (const column of used) {
			bytes[at++] = toHarmonicByte(readNumber(data, index * stride, column));
		}
	}
	return [bytes];
}
