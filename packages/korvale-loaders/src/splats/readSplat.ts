/*
 * Reads headerless splat records and writes each one again through `writeSplat`. The bytes can't
 * just be copied, because that function also turns the splats over and normalises their rotation.
 */
import { bytesPerSplat } from "korvale/splats";
import { type SplatFile, writeSplat } from "./writeSplat.ts";

/** The plainest form: 32 bytes a splat, without a header. */
export function readSplat(bytes: Uint8Array): SplatFile {
	const count = bytes.length / bytesPerSplat;
	// With no header to check, the length is the only test: 100 bytes would make 3.125 splats and
	// are refused, as is an empty file.
	if (!Number.isInteger(count) || count === 0) {
		throw new Error("it is not a splat file, or incomplete");
	}
	const data = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
	const splats = new Uint8Array(bytes.length);
	const target = new DataView(splats.buffer);
	for (let index = 0; index < count; index++) {
		const at = index * bytesPerSplat;
		const three = (offset: number) => [0, 4, 8].map((step) => data.getFloat32(at + offset + step, true)) as [number, number, number];
		const four = (offset: number) => [0, 1, 2, 3].map((step) => bytes[at + offset + step]!) as [number, number, number, number];
		const [red, green, blue, opacity] = four(24);
		// Rotation bytes are centred on 128: 0 gives -1, 128 gives 0 and 255 gives about 0.992.
		writeSplat(target, index, {
			position: three(0),
			sizes: three(12),
			color: [red / 255, green / 255, blue / 255],
			opacity: opacity / 255,
			rotation: four(28).map((value) => (value - 128) / 128) as [number, number, number, number],
		});
	}
	return { splats, harmonics: null };
}
