/** A ".3dl" table: a line of grid steps, then a colour for each grid point, blue changing fastest. */
export function readColorTable(text: string): { size: number; pixels: Float32Array } {
	const rows = text
		.split(/\r?\n/)
		.map((line) => line.trim())
		.filter((line) => /^\d/.test(line))
		.map((line) => line.split(/\s+/).map(Number));
	const [grid, ...colors] = rows;
	const size = grid?.length ?? 0;
	if (size < 2 || colors.length < size ** 3) {
		throw new Error("it is not a colour lookup table");
	}
	const brightest = colors.reduce((max, color) => Math.max(max, ...color), 1);
	// Tables count to 255, 1023, 4095 ..., whichever holds their brightest value.
	const whole = 2 ** Math.ceil(Math.log2(brightest + 1)) - 1;
	const pixels = new Float32Array(size ** 3 * 4);
	for (let index = 0; index < size ** 3; index++) {
		const [red, green, blue] = [Math.floor(index / (size * size)), Math.floor(index / size) % size, index % size];
		const target = (blue * size * size + green * size + red) * 4;
		const color = colors[index]!; // counted above
		pixels.set([color[0]! / whole, color[1]! / whole, color[2]! / whole, 1], target);
	}
	return { size, pixels };
}
