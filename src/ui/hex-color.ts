/** Channels from 0 to 1. */
export interface Rgba {
	r: number;
	g: number;
	b: number;
	a: number;
}

/** Accepts "#rrggbb" or "#rrggbbaa", with or without the "#". Returns undefined for any other text. */
export function parseHex(text: string): Rgba | undefined {
	const digits = /^#?([\da-f]{6})([\da-f]{2})?$/i.exec(text.trim());
	if (!digits) {
		return undefined;
	}
	const [r, g, b, a] = `${digits[1]}${digits[2] ?? "ff"}`.match(/../g)!.map((pair) => Number.parseInt(pair, 16) / 255) as [
		number,
		number,
		number,
		number,
	];
	return { r, g, b, a };
}

/** Channels outside of 0 to 1 are clamped. */
export function formatHex({ r, g, b, a = 1 }: Omit<Rgba, "a"> & { a?: number }, withAlpha = false): string {
	const channels = withAlpha ? [r, g, b, a] : [r, g, b];
	const digits = channels.map((channel) =>
		Math.round(Math.min(1, Math.max(0, channel)) * 255)
			.toString(16)
			.padStart(2, "0"),
	);
	return `#${digits.join("")}`;
}
