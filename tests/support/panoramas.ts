/** Light of a position in a panorama: red, green, blue. The top row comes first. */
type Paint = (x: number, y: number) => readonly [red: number, green: number, blue: number];

/** Three bytes that share an exponent. */
function toSharedExponent(color: readonly number[]): number[] {
	// The brightest colour sets the exponent for all three, so much darker ones lose precision.
	const brightest = Math.max(...color);
	// Black has no logarithm to take; four zero bytes stand for it.
	if (brightest < 1e-32) {
		return [0, 0, 0, 0];
	}
	// Brings the brightest to at least 0.5 and below 1. For 1 the exponent is 1, so its byte
	// becomes 128 and the last byte 129.
	const exponent = Math.floor(Math.log2(brightest)) + 1;
	// 0.999 would round to 256, which no byte holds.
	return [...color.map((value) => Math.min(255, Math.round((value / 2 ** exponent) * 256))), exponent + 128];
}

/** In memory of its own: what Node.js joins lies among other things. */
const join = (parts: Uint8Array[]) => new Uint8Array(Buffer.concat(parts));

export function makeHdr(width: number, height: number, paint: Paint): Uint8Array {
	const pixels = Array.from({ length: width * height }, (_, index) => toSharedExponent(paint(index % width, Math.floor(index / width))));
	return join([Buffer.from(`#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y ${height} +X ${width}\n`), Buffer.from(pixels.flat())]);
}

/** Uncompressed, one float for each colour. */
export function makeExr(width: number, height: number, paint: Paint): Uint8Array {
	const int = (...values: number[]) => Buffer.from(new Int32Array(values).buffer);
	const float = (...values: number[]) => Buffer.from(new Float32Array(values).buffer);
	const text = (value: string) => Buffer.from(`${value}\0`);
	const entry = (name: string, type: string, value: Buffer) => Buffer.concat([text(name), text(type), int(value.length), value]);
	// Type 2 is a 32-bit float; the two ones at the end mean that no pixel is left out.
	const channel = (name: string) => Buffer.concat([text(name), int(2, 0, 1, 1)]);
	// Both ends belong to the window: a width of 4 gives 0 to 3.
	const window = int(0, 0, width - 1, height - 1);
	const head = Buffer.concat([
		Buffer.from([0x76, 0x2f, 0x31, 0x01, 2, 0, 0, 0]),
		entry("channels", "chlist", Buffer.concat([...["B", "G", "R"].map(channel), Buffer.alloc(1)])),
		entry("compression", "compression", Buffer.alloc(1)),
		entry("dataWindow", "box2i", window),
		entry("displayWindow", "box2i", window),
		entry("lineOrder", "lineOrder", Buffer.alloc(1)),
		entry("pixelAspectRatio", "float", float(1)),
		entry("screenWindowCenter", "v2f", float(0, 0)),
		entry("screenWindowWidth", "float", float(1)),
		Buffer.alloc(1),
	]);
	const rows = Array.from({ length: height }, (_, y) => {
		const colors = Array.from({ length: width }, (_, x) => paint(x, y));
		// Colours lie in planes, in the order of the channel list: all blue values of the row,
		// then green, then red.
		const planes = [2, 1, 0].flatMap((channel) => colors.map((color) => color[channel]!));
		return Buffer.concat([int(y, planes.length * 4), float(...planes)]);
	});
	// The table of places, 8 bytes for each row, stands between head and rows.
	const start = head.length + height * 8;
	// A place has 64 bits, written as a low half and a high half of zero. Rows are equally long: 8
	// bytes and 12 for each pixel, so 56 at a width of 4.
	const places = Buffer.concat(rows.map((row, y) => int(start + y * row.length, 0)));
	return join([head, places, ...rows]);
}
