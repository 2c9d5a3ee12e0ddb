import { files, paths } from "desktop-shell/page";
import { type Scene, Texture } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { isTexture } from "../../tools/guards/texture.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";

const toPath = (address: string | null) => address?.replaceAll("\\", "/").replace(/\?.*$/, "");

/** Fails when the picture is damaged: then everybody goes on showing the former one. */
async function tryPicture(scene: Scene, path: string, buffer: Uint8Array): Promise<void> {
	let trial: Texture | undefined;
	try {
		await new Promise<void>((onLoad, reject) => {
			const onError = (message: string) => reject(new Error(message));
			trial = new Texture(path, scene.getEngine(), { buffer, noMipmap: true, onLoad, onError });
		});
	} finally {
		trial?.dispose();
	}
}

/** All textures that show the picture. Its bytes are handed over: an address could lead to a copy that the page has kept. */
export async function reloadTextures({ layout: { preview } }: EditorWindow, absolutePath: string): Promise<number> {
	const folder = projectConfiguration.path && paths.dirname(projectConfiguration.path);
	const names = [absolutePath, folder && paths.relative(folder, absolutePath)];
	const isShowing = (texture: Texture) =>
		texture.url && !texture.url.startsWith("data:") && (names.includes(toPath(texture.name)!) || names.includes(toPath(texture.url)!));
	const { scene } = preview;
	const textures = scene?.textures.filter(isTexture).filter(isShowing) ?? [];
	if (!scene || textures.length === 0) {
		return 0;
	}
	const buffer = await files.read(absolutePath);
	await tryPicture(scene, absolutePath, buffer);
	// Whoever asks for the address from now on must not get the former picture.
	scene.getEngine().removeTextureFromCache(absolutePath);
	for (const texture of textures.filter(({ isDisposed }) => !isDisposed)) {
		texture.reload(absolutePath, { buffer, keepUrl: true });
	}
	return textures.length;
}
