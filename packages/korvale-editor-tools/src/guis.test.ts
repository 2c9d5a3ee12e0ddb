import { NullEngine, Scene } from "korvale";
import { AdvancedDynamicTexture, Image } from "korvale-gui";
import { afterEach, expect, test, vi } from "vitest";
import { readGuis } from "./loading/readers/guis.ts";

afterEach(() => vi.unstubAllGlobals());

test("a game begins when the images of its menus are there", async () => {
	vi.stubGlobal("createImageBitmap", async () => ({ width: 1, height: 1, close() {} }));
	const scene = new Scene(new NullEngine());
	const children = [{ className: "Image", name: "logo", source: "data:image/png;base64,AAAA" }];
	const record = { guis: [{ name: "Menu", uniqueId: 7, content: { root: { className: "Container", children } } }] };
	await readGuis({ scene, record, rootUrl: "/scene/", former: null });
	const [menu] = scene.textures.filter((texture) => texture instanceof AdvancedDynamicTexture);
	const [logo] = [...menu!.root.walk()].filter((control) => control instanceof Image);
	expect([logo!.version, logo!.loadingError]).toEqual([1, null]);
});
