/*
 * Tests which kind of texture a dropped file becomes, and where the opacity of a picture is taken
 * from. No image is really decoded: the second test holds back the file reading and reports the
 * loading as done itself.
 */
import { FileReading, NullEngine, Scene } from "korvale";
import { expect, onTestFinished, test, vi } from "vitest";
import { loadDroppedTexture, readDroppedTexture } from "./drop.ts";

/**
 * Hoisted, because `vi.mock` is moved above the other statements and its factory uses this.
 */
const metadata = vi.hoisted(() => vi.fn());
vi.mock("desktop-shell/page", async () => ({ ...(await import("../../../../tests/support/file-shell.ts")), images: { metadata } }));

test("panoramas surround a scene, and are flat pictures where only those are taken", () => {
	const scene = new Scene(new NullEngine());
	const isCube = (path: string, acceptCubeTexture: boolean) => loadDroppedTexture(path, scene, { acceptCubeTexture })?.isCube;
	expect(["sky.hdr", "sky.exr", "sky.png"].map((path) => isCube(path, true))).toEqual([true, true, false]);
	// Without cube textures, ".hdr" is refused, so null becomes undefined here, while ".exr" also
	// counts as an image and loads flat.
	expect(["sky.hdr", "sky.exr", "sky.png"].map((path) => isCube(path, false))).toEqual([undefined, false, false]);
});

test.each([true, false])("of a picture for opacity, alpha counts if it has any, or else its greys (%s)", async (hasAlpha) => {
	metadata.mockResolvedValue({ hasAlpha });
	// Never resolves, so the textures stay unfinished until `read` completes them.
	FileReading.read = () => new Promise(() => {});
	onTestFinished(() => void (FileReading.read = null));
	const scene = new Scene(new NullEngine());
	const read = (isOpacity: boolean) => {
		const texture = readDroppedTexture("mask.png", scene, { isOpacity });
		// `readDroppedTexture` has run up to its wait by now, so the texture is in the scene and
		// its listener is registered.
		for (const { internalTexture } of scene.textures) {
			Object.assign(internalTexture!, { isReady: true, error: null });
			internalTexture!.onLoadedObservable.notify(internalTexture!);
		}
		return texture;
	};
	expect([(await read(true))!.getAlphaFromRGB, (await read(false))!.getAlphaFromRGB]).toEqual([!hasAlpha, false]);
});
