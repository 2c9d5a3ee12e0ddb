/*
 * Checks how textures, sprite atlases and GUI pictures follow image files that return, change or
 * are half written. The tests put real files into a project folder, build scenes on an engine that
 * draws nothing, and call the reload functions directly. Loading finishes later than the calls
 * that start it, so they poll with vi.waitFor before they compare images.
 */
import { copyFile, mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { FileReading, NullEngine, Scene, Texture } from "korvale";
import { AdvancedDynamicTexture, Image } from "korvale-gui";
import { expect, onTestFinished, test, vi } from "vitest";
import { files } from "../../../tests/support/file-shell.ts";
import { project, startWithSceneFolder } from "../../../tests/support/scene-folder.ts";
import { SpriteManagerNode } from "../../kinds/sprites/sprite-manager-node.ts";
import { consolePanel } from "../../tools/console-lines.ts";
import { reloadChangedImages, showReturnedImages } from "./changed-images.ts";
import { reloadImage } from "./textures.ts";

// Vitest hoists these calls above the imports, so changed-images.ts gets the same "files" object
// that a test below spies on.
vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithSceneFolder();

test("an image that was in the trash when it was to be loaded shows once it is back", async () => {
	// The reader is shared by the whole library, so it is set back to null when the test ends.
	FileReading.read = async (path) => new Uint8Array(await readFile(path)).buffer;
	onTestFinished(() => {
		FileReading.read = null;
	});
	const scene = new Scene(new NullEngine());
	const path = join(project(), "assets/wood.png");
	const texture = new Texture(path, scene);
	await vi.waitFor(() => expect(texture.loadingError).toBe(true));
	// Without a file there is no tag, so findChanged drops the texture and its error stays.
	await showReturnedImages(scene);
	expect(texture.loadingError).toBe(true);
	await copyFile("tests/fixtures/every-kind/assets/wood.png", path);
	await showReturnedImages(scene);
	await vi.waitFor(() => expect(texture.isReady()).toBe(true));
});

// Characters with a meaning in URLs, in file names and in a folder's name: the path must reach the
// disk unaltered.
test.each(["wood.png", "100% #1.png", "what?.png", "why?/wood.png"])("%s shows what another program has made of it", async (name) => {
	FileReading.read = async (path) => new Uint8Array(await readFile(path)).buffer;
	onTestFinished(() => {
		FileReading.read = null;
	});
	const path = join(project(), "assets", name);
	await mkdir(dirname(path), { recursive: true });
	await copyFile("tests/fixtures/every-kind/assets/wood.png", path);
	const scene = new Scene(new NullEngine());
	const textures = [1, 2, 3].map(() => new Texture(path, scene));
	await vi.waitFor(() => expect(textures.every((texture) => texture.isReady())).toBe(true));
	const former = textures[0]!.internalTexture;
	expect(await reloadImage(scene, path)).toBe(3);
	await vi.waitFor(() => expect(textures.every((texture) => texture.isReady())).toBe(true));
	const images = new Set(textures.map(({ internalTexture }) => internalTexture));
	// The three textures share one new image, and none still holds the former one.
	expect([images.size, images.has(former)]).toEqual([1, false]);
});

test("an image that another program is still writing shows once it is complete, without an error", async () => {
	const path = join(project(), "assets/wood.png");
	const write = () => copyFile("tests/fixtures/every-kind/assets/wood.png", path);
	await write();
	const texture = new Texture(path, new Scene(new NullEngine()));
	const scene = texture.getScene()!;
	await reloadImage(scene, path);
	// reloadChangedImages passes over images without a tag, so there must be one before the file
	// changes.
	await vi.waitFor(() => expect(texture.internalTexture!.tag).not.toBeNull());
	const former = texture.internalTexture;
	await writeFile(path, "half of it");
	// The first read completes the file but still returns the half. reloadWritten then fails,
	// waits 500 ms, finds another tag than before and reads again.
	vi.spyOn(files, "read").mockImplementationOnce(async () => {
		await write();
		return Buffer.from("half of it");
	});
	const error = vi.spyOn(consolePanel, "error");
	await reloadChangedImages(scene);
	await vi.waitFor(() => expect(texture.isReady()).toBe(true));
	expect([texture.internalTexture === former, error.mock.calls]).toEqual([false, []]);
});

test("with the picture of an atlas, its frames are read again", async () => {
	const scene = new Scene(new NullEngine());
	const birds = new SpriteManagerNode("birds", scene);
	const path = join(project(), "assets/birds.png");
	await copyFile("tests/fixtures/every-kind/assets/wood.png", path);
	birds.buildFromImageAbsolutePath(path, null, "");
	// Only the call counts here, as the copied picture has no frames to read.
	const reload = vi.spyOn(birds, "reloadAtlas").mockResolvedValue();
	vi.spyOn(birds.spritesheet!, "reload").mockReturnValue();
	await reloadImage(scene, path);
	expect(reload).toHaveBeenCalled();
});

test("a menu over the scene shows a changed picture, too", async () => {
	const scene = new Scene(new NullEngine());
	const menu = AdvancedDynamicTexture.CreateFullscreenUI("menu", true, scene);
	const image = Object.assign(new Image("sign", "assets/wood.png"), { urlRewriter: (url: string) => join(project(), url) });
	menu.root.add(image);
	const reload = vi.spyOn(image, "reload");
	// The picture's own URL is relative, so it can only be matched by its rewritten path.
	// "stone.png" matches nothing, and the single reload comes from the second call.
	expect(await reloadImage(scene, join(project(), "assets/stone.png"))).toBe(0);
	expect([await reloadImage(scene, join(project(), "assets/wood.png")), reload.mock.calls.length]).toEqual([1, 1]);
});
