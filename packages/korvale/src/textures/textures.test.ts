/*
 * Checks how textures are loaded, shared, reloaded, stored and decoded, with an engine that draws
 * nothing. Files come from a table in memory: the replaced `FileReading.read` looks them up and
 * notes each URL, so tests can tell what was requested. Engine, scene and the list of requests are
 * new for each test, and the reader is taken away afterwards. Most tests put bytes into the table,
 * create a texture, wait for it and look at its internal texture.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { makeExr } from "../../../../tests/support/panoramas.ts";
import {
	CubeTexture,
	DefaultTextureParser,
	EncodeEnvironment,
	FileReading,
	HDRCubeTexture,
	Mesh,
	NullEngine,
	Scene,
	Texture,
	TextureParsing,
} from "../index.ts";
import { readHdr } from "./decoding/hdr.ts";

/** One red pixel. */
const png = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==";

let engine: NullEngine;
let scene: Scene;
let requests: string[];
/**
 * Keyed by the exact URL that is requested. Unlike `requests` it isn't emptied between tests, so a
 * file that one test adds is still there for the next; only "/a.png" is set anew.
 */
const files: Record<string, Uint8Array> = {};

beforeEach(() => {
	engine = new NullEngine();
	scene = new Scene(engine);
	requests = [];
	files["/a.png"] = Uint8Array.from(atob(png), (letter) => letter.charCodeAt(0));
	FileReading.read = async (url) => {
		// Noted before the lookup, so requests for missing files count too.
		requests.push(url);
		if (!files[url]) {
			throw new Error("no such file");
		}
		// A copy, so that whoever gets the buffer can't change or detach the bytes in the table.
		return files[url].slice().buffer as ArrayBuffer;
	};
});

afterEach(() => {
	engine.dispose();
	FileReading.read = null;
});

/**
 * A texture that is ready may have told its observers already, so that is asked first. Errors
 * aren't listened for: a test whose file can't be loaded waits until its time is up.
 */
function loaded(texture: { onLoadObservable: { addOnce(callback: () => void): unknown }; isReady(): boolean }): Promise<void> {
	return new Promise((resolve) => (texture.isReady() ? resolve() : texture.onLoadObservable.addOnce(resolve)));
}

test("textures of one URL share one internal texture, across scenes, until the last has gone", async () => {
	// Two scenes of one engine, and a clone: three textures, but one download.
	const textures = [new Texture("/a.png", scene), new Texture("/a.png", new Scene(engine))];
	textures.push(textures[0]!.clone());
	await Promise.all(textures.map(loaded));
	expect(requests).toEqual(["/a.png"]);
	const internalTexture = textures[0]!.internalTexture!;
	expect(textures.map(({ internalTexture }) => internalTexture)).toEqual([internalTexture, internalTexture, internalTexture]);
	expect(textures[0]!.getSize()).toEqual({ width: 1, height: 1 });
	for (const texture of textures) {
		texture.dispose();
		// Disposing twice must give back one reference only. Otherwise the first texture would
		// also take away those of the two others.
		texture.dispose();
	}
	expect(internalTexture.references).toBe(0);
	// Nothing may be kept after the last reference has gone, so the same URL is requested a second
	// time.
	await loaded(new Texture("/a.png", scene));
	expect(requests).toHaveLength(2);
});

test("the downloads of a scene that is left end, unless another one waits for the same files", async () => {
	// Without a reader, files are loaded with `fetch`, which can be aborted.
	FileReading.read = null;
	const signals = new Map<string, AbortSignal>();
	// These downloads never finish; they can only be aborted. The signals are kept by URL, so each
	// file has one entry, however many scenes wait for it.
	vi.stubGlobal("fetch", (url: string, { signal }: { signal: AbortSignal }) => {
		signals.set(url, signal);
		return new Promise((_, reject) => signal.addEventListener("abort", () => reject(signal.reason)));
	});
	onTestFinished(() => void vi.unstubAllGlobals());
	const warn = vi.spyOn(console, "warn");
	// Starts two downloads: for "chair.png" the image itself, and "chair.bin" as the geometry of a
	// mesh.
	const load = (scene: Scene, image: string) => {
		new Texture(`https://example.org/${image}`, scene);
		const record = { name: "box", type: "Mesh", geometryId: "box", delayLoadingFile: image.replace("png", "bin"), _binaryInfo: {} };
		Mesh.Parse(record, scene, "https://example.org/");
	};
	const next = new Scene(engine);
	load(scene, "chair.png");
	load(scene, "lamp.png");
	load(next, "lamp.png");
	const listEnded = () => [...signals].flatMap(([url, { aborted }]) => (aborted ? url.split("/").at(-1) : []));
	// Two images and two geometries. Three calls of `load` lead to four URLs, as both scenes want
	// the lamp.
	await vi.waitUntil(() => signals.size === 4);
	scene.dispose();
	expect(listEnded().sort()).toEqual(["chair.bin", "chair.png"]);
	next.dispose();
	expect(listEnded().sort()).toEqual(["chair.bin", "chair.png", "lamp.bin", "lamp.png"]);
	// The aborted downloads reject in later microtasks. A timer runs after those, so a warning
	// about them would have been written by now.
	await new Promise((resolve) => setTimeout(resolve));
	expect(warn).not.toHaveBeenCalled();
});

test("folders on a disk may have signs in their names that end a URL's path", async () => {
	// The bytes are those of a PNG, so loading may succeed or fail; both are accepted. What counts
	// is that the extension was found: cut at the "#", the name would be "/C".
	files["/C# games/far.tga"] = files["/a.png"]!;
	const texture = new Texture("/C# games/far.tga", scene);
	await expect.poll(() => texture.isReady() || texture.loadingError).toBe(true);
	expect(texture.internalTexture!.loadedExtension || texture.errorMessage).toContain("tga");
});

test("a missing file is a state, and loading again can mend it", async () => {
	const texture = new Texture("/b.png", scene);
	await expect.poll(() => texture.loadingError).toBe(true);
	expect(texture.errorMessage).toContain("/b.png");
	expect(texture.isReady()).toBe(false);
	// The failure must not be remembered: the same texture finds the file once it is there, and
	// its error is cleared.
	files["/b.png"] = files["/a.png"]!;
	await new Promise<void>((resolve) => texture.reload(null, { onLoad: resolve }));
	expect(texture.loadingError).toBe(false);
	expect(texture.getLoadedExtension()).toBe(".png");
});

test.each([
	[30_000, "30000 × 30000 pixels"],
	[300, "damaged"],
])("a picture %i pixels wide that can't be decoded says why", async (size, reason) => {
	// The first 40 bytes still hold the size, with the width at byte 16 and the height at byte 20,
	// highest byte first as in every PNG. `slice` copies, so "/a.png" stays whole.
	const cut = files["/a.png"]!.slice(0, 40);
	new DataView(cut.buffer).setUint32(16, size);
	new DataView(cut.buffer).setUint32(20, size);
	files["/cut.png"] = cut;
	// Decoding fails in both cases, so the reason can only come from the size in the header: 30000
	// is named as such, while 300 is no excuse and the file is called damaged.
	vi.stubGlobal("createImageBitmap", () => Promise.reject(new Error("no memory")));
	const texture = new Texture("/cut.png", scene);
	await expect.poll(() => texture.loadingError).toBe(true);
	vi.unstubAllGlobals();
	expect(texture.errorMessage).toContain(reason);
});

test("a texture keeps naming its source while another file is shown", async () => {
	const texture = new Texture("/a.png", scene);
	await loaded(texture);
	// From here on, name and URL differ from what was loaded. `keepUrl` must leave both alone,
	// although the image and its extension change.
	texture.name = texture.url = "assets/a.png";
	files["/cache/a.ktx"] = makeKtx();
	await new Promise<void>((resolve) => texture.reload("/cache/a.ktx", { keepUrl: true, onLoad: resolve }));
	expect([texture.name, texture.url, texture.getLoadedExtension()]).toEqual(["assets/a.png", "assets/a.png", ".ktx"]);
	expect(texture.internalTexture!.data).toMatchObject({ kind: "compressed", glFormat: 0x83f1, mipmaps: [{ width: 4, height: 4 }] });
});

/**
 * A KTX file with one image of 4 × 4 pixels: 64 bytes of header, 4 for the length of the image,
 * and 8 for the image itself, which stays zero.
 */
function makeKtx(): Uint8Array {
	const bytes = new Uint8Array(64 + 4 + 8);
	bytes.set([0xab, 0x4b, 0x54, 0x58, 0x20, 0x31, 0x31, 0xbb, 0x0d, 0x0a, 0x1a, 0x0a]);
	const view = new DataView(bytes.buffer);
	const values: [number, number][] = [
		[12, 0x04030201],
		[28, 0x83f1],
		[36, 4],
		[40, 4],
		[52, 1],
		[56, 1],
		[64, 8],
	];
	for (const [offset, value] of values) {
		// Lowest byte first. Fields that aren't listed stay 0.
		view.setUint32(offset, value, true);
	}
	return bytes;
}

test("bytes in memory replace the image without a request", async () => {
	const texture = new Texture("/a.png", scene);
	await loaded(texture);
	texture.uScale = 3;
	// The buffer is used in place of the address, so the list of requests doesn't grow. Only the
	// image is exchanged; settings such as `uScale` stay.
	await new Promise<void>((resolve) => texture.reload("data:edited", { buffer: files["/a.png"]!, onLoad: resolve }));
	texture.url = "assets/a.png";
	expect(requests).toEqual(["/a.png"]);
	expect(texture.uScale).toBe(3);
});

test("every serialized texture passes the one parser", () => {
	// Changes both the name and the root, to show that `Texture.Parse` takes its result from here:
	// "/p/" and "old.png" become "/p/new/moved.png".
	TextureParsing.parser = (record, owner, rootUrl) => DefaultTextureParser({ ...record, name: "moved.png" }, owner, `${rootUrl}new/`);
	const texture = Texture.Parse({ name: "old.png", url: "old.png" }, scene, "/p/")!;
	// Put back before the checks, so that a failing one doesn't leave the replacement to later
	// tests.
	TextureParsing.parser = DefaultTextureParser;
	expect(texture.name).toBe("moved.png");
	expect(texture.internalTexture!.url).toBe("/p/new/moved.png");
	expect(Texture.Parse({ name: "a", customType: "KORVALE.Nothing" }, scene)).toBeNull();
});

test("a record that others have noted something in is written the same after it was read", () => {
	const record = new Texture("/a.png", scene).serialize();
	record.metadata = { baseSize: { width: 1, height: 1 } };
	// Compared as text, so the order of the properties has to stay the same too, not only their
	// values.
	expect(JSON.stringify(Texture.Parse(record, scene)!.serialize())).toBe(JSON.stringify(record));
});

test("a dynamic texture keeps its image where nothing can be drawn, as in the packer", () => {
	const record = { customType: "KORVALE.DynamicTexture", name: "sign", base64String: `data:image/png;base64,${png}` };
	// With no canvas to encode, the stored image itself must be handed on, by the parsed texture
	// as well as by its clone.
	const stored = Texture.Parse(record, scene)!;
	expect([stored.serialize(), stored.clone()!.serialize()]).toMatchObject([record, record]);
});

test("an environment map becomes an environment file that shows the same light", async () => {
	// Each colour is multiplied by 2 to the power of the fourth number less 136: 128 and 64 with
	// 129 give 1 and 0.5. The third pixel is 255 × 16 = 4080 and the last begins with 1/256, so
	// the light covers a wide range.
	const rows = [
		[128, 64, 0, 129],
		[0, 0, 0, 0],
		[255, 255, 255, 140],
		[1, 2, 3, 128],
	];
	const head = new TextEncoder().encode("#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y 2 +X 2\n");
	files["/sky.hdr"] = Uint8Array.from([...head, ...rows.flat()]);
	const sky = new HDRCubeTexture("/sky.hdr", scene, 512);
	await loaded(sky);
	const data = sky.internalTexture!.data as { pixels: Float32Array };
	// The lowest row comes first.
	expect([...data.pixels.subarray(8, 12)]).toEqual([1, 0.5, 0, 1]);

	files["/sky.env"] = new Uint8Array(await EncodeEnvironment(sky, { imageQuality: 1 }));
	const copy = CubeTexture.CreateFromPrefilteredData("/sky.env", scene);
	await loaded(copy);
	const copied = (copy.internalTexture!.data as { pixels: Float32Array }).pixels;
	// The allowed error grows with the value: about 0.008 at 1 and about 32 at 4080. Zero must
	// stay exactly zero.
	for (const [index, value] of data.pixels.entries()) {
		expect(Math.abs(copied[index]! - value)).toBeLessThanOrEqual(value / 128);
	}
});

test("a panorama that is finer than needed is averaged while it is read, so that it is never in the memory as a whole", () => {
	const head = new TextEncoder().encode("#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y 2 +X 4\n");
	const [bright, dark] = [
		[128, 0, 0, 129],
		[0, 0, 0, 0],
	];
	// Bright is 1 and dark is 0. Each pixel of the result covers 2 × 2 of the source, and both
	// halves hold two bright ones: (1 + 0 + 0 + 1) / 4 = 0.5 on the left, (0 + 0 + 1 + 1) / 4 on
	// the right.
	const bytes = Uint8Array.from([...head, ...[bright, dark, dark, dark, dark, bright, bright, bright].flat()]);
	expect(readHdr(bytes, 2)).toMatchObject({ width: 2, height: 1, pixels: Float32Array.of(0.5, 0, 0, 1, 0.5, 0, 0, 1) });
});

/** Red above blue: 24 bits a pixel, packed, the lowest row first as the format prefers. */
const tga = Uint8Array.from([0, 0, 10, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 2, 0, 24, 0, 0, 255, 0, 0, 0, 0, 0, 255]);

// The TGA gives values up to 255, the EXR gives light that may exceed 1, here 2.5. One file is
// listed from the bottom and the other is made from the top, but the order of the result must
// depend on `invertY` alone.
test.each([
	["tga", () => tga, [0, 0, 255, 255], [255, 0, 0, 255]],
	["exr", () => makeExr(1, 2, (_, y) => (y === 0 ? [2.5, 0, 0] : [0, 0, 0.5])), [0, 0, 0.5, 1], [2.5, 0, 0, 1]],
] as const)("a .%s picture has its lowest row first when it is turned", async (kind, make, low, high) => {
	files[`/a.${kind}`] = make();
	for (const invertY of [true, false]) {
		const texture = new Texture(`/a.${kind}`, scene, { invertY });
		await loaded(texture);
		const { pixels } = texture.internalTexture!.data as { pixels: Float32Array };
		expect([...pixels]).toEqual(invertY ? [...low, ...high] : [...high, ...low]);
	}
});
