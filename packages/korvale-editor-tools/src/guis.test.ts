/*
 * Reads two GUIs with one image each into a scene without a GPU, and checks that both appear at
 * once while the reading ends only after their images have loaded.
 */
import { NullEngine, Scene } from "korvale";
import { AdvancedDynamicTexture, Image } from "korvale-gui";
import { afterEach, expect, test, vi } from "vitest";
import { readGuis } from "./loading/readers/guis.ts";

afterEach(() => vi.unstubAllGlobals());

test("a game begins when the images of its menus are there", async () => {
	// Stands in for image decoding, so the source needn't be a real picture.
	vi.stubGlobal("createImageBitmap", async () => ({ width: 1, height: 1, close() {} }));
	const scene = new Scene(new NullEngine());
	const children = [{ className: "Image", name: "logo", source: "data:image/png;base64,AAAA" }];
	const content = { root: { className: "Container", children } };
	const guis = ["Menu", "Score"].map((name, index) => ({ name, uniqueId: index + 7, content }));
	// Not awaited yet, because the next check is about what exists before any image has loaded.
	const reading = readGuis({ scene, record: { guis }, rootUrl: "/scene/", former: null });
	const shown = scene.textures.filter((texture) => texture instanceof AdvancedDynamicTexture);
	expect(shown.map(({ name }) => name)).toEqual(["Menu", "Score"]); // none waits for the images of another
	await reading;
	const logos = shown.flatMap(({ root }) => [...root.walk()]).filter((control) => control instanceof Image);
	// Each logo has loaded once, without an error.
	expect(logos.map(({ version, loadingError }) => [version, loadingError])).toEqual(Array(2).fill([1, null]));
});
