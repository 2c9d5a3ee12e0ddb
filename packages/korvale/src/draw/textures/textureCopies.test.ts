/*
 * Calls `sweep` by hand, as an engine would once a frame, to check when textures are freed and how
 * many are let through.
 */
import { expect, test } from "vitest";
import { NullEngine, RawTexture, Scene } from "../../index.ts";
import { TextureCopies } from "./textureCopies.ts";

test("textures are freed when others are drawn for long, not while one frame takes long", () => {
	const scene = new Scene(new NullEngine());
	const [floor, wall] = [1, 2].map(() => new RawTexture(new Uint8Array(4), 1, 1, scene));
	const copies = new TextureCopies({}, { anisotropy: 1, maxSize: 64 });
	const letGoBy = (frames: number, look = () => {}) => {
		for (let frame = 0; frame < frames; frame++) {
			copies.sweep(true);
			look();
		}
	};
	const first = copies.get(floor!, true);
	// Nothing is asked for between these sweeps, so only the first one advances the frame count.
	letGoBy(2000);
	expect(copies.get(floor!, true)).toBe(first);
	// Asking for the wall after each sweep makes the next one count, so the floor passes its 600
	// idle frames.
	letGoBy(2000, () => copies.get(wall!, true));
	expect(copies.get(floor!, true)).not.toBe(first);
});

test("large textures are uploaded one a frame, and several after a frame that took as long as many", () => {
	const scene = new Scene(new NullEngine());
	const bytes = new Uint8Array(4);
	const textures = Array.from({ length: 6 }, () => new RawTexture(bytes, 1024, 1024, scene));
	const copies = new TextureCopies({}, { anisotropy: 1, maxSize: 4096 });
	const countThere = () => textures.filter((texture) => copies.get(texture, true) !== null).length;
	copies.sweep(true);
	expect(countThere()).toBe(1);
	copies.sweep(true);
	expect(countThere()).toBe(2);
	// The first sweep follows requests and sets the budget to 2 ** 20 pixels, one texture; the
	// three busy ones after it raise that to four, enough for the rest.
	for (let frame = 0; frame < 4; frame++) {
		copies.sweep(true, true);
	}
	expect(countThere()).toBe(6);
});
