import { files, paths } from "desktop-shell/page";
import { type BaseTexture, CubeTexture, type Scene, Texture } from "korvale";
import { AdvancedDynamicTexture, Image } from "korvale-gui";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { tellAssetFailure } from "../../tools/failed-assets.ts";
import { isSpriteManagerNode, isSpriteMapNode } from "../../tools/guards/sprites.ts";
import { isTexture } from "../../tools/guards/texture.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { listShown } from "../../tools/scene/contents.ts";

/** Of a texture's name or URL. What follows a "?" may be a query, or belong to the file's name. */
function toPaths(url: string | null): string[] {
	const path = url?.replaceAll("\\", "/") ?? "";
	return [path, path.replace(/\?.*$/, "")];
}

/** Environment maps, which are cube textures. */
const isReloadableCube = (texture: BaseTexture): texture is CubeTexture => texture.isCube && "reload" in texture;

interface Ends {
	onLoad(): void;
	onError(message: string): void;
}

const listMenuImages = (scene: Scene): Image[] =>
	listShown(scene, "textures")
		.flatMap((texture) => (texture instanceof AdvancedDynamicTexture ? [...texture.root.walk()] : []))
		.filter((control) => control instanceof Image);

/** Fails if the image is damaged, before any texture has lost its previous one. */
async function tryTexture(load: (ends: Ends) => BaseTexture): Promise<void> {
	let trial: BaseTexture | undefined;
	try {
		await new Promise<void>((onLoad, reject) => {
			trial = load({ onLoad, onError: (message) => reject(new Error(message)) });
		});
	} finally {
		trial?.dispose();
	}
}

/** Loads images from other paths, each once for all textures that show it. */
export function loadFrom(urls: ReadonlyMap<BaseTexture, string>): void {
	for (const [texture, url] of urls) {
		texture.getEngine()?.removeTextureFromCache(url);
	}
	for (const [texture, url] of urls) {
		if (isTexture(texture) || isReloadableCube(texture)) {
			texture.reload(url, { keepUrl: true, isShared: true });
		}
	}
}

export const reloadTextures = async ({ layout: { preview } }: EditorWindow, absolutePath: string): Promise<number> =>
	preview.scene ? reloadImage(preview.scene, absolutePath) : 0;

/** Updates all textures that show this image. It is passed as bytes, because the browser could take a URL from its cache. */
export async function reloadImage(scene: Scene, absolutePath: string): Promise<number> {
	const folder = projectConfiguration.path && paths.dirname(projectConfiguration.path);
	const names = [absolutePath, folder && paths.relative(folder, absolutePath)];
	const isShowing = ({ name, url }: BaseTexture) =>
		url && !url.startsWith("data:") && [...toPaths(name), ...toPaths(url)].some((path) => names.includes(path));
	const textures = listShown(scene, "textures").filter(isShowing);
	const [flat, around] = [textures.filter(isTexture), textures.filter(isReloadableCube)];
	const inMenus = listMenuImages(scene).filter(({ source, urlRewriter }) =>
		toPaths(urlRewriter?.(source) ?? source).includes(absolutePath),
	);
	for (const image of inMenus) {
		image.reload();
	}
	if (flat.length + around.length === 0) {
		return inMenus.length;
	}
	const engine = scene.getEngine();
	// Read the tag first, so that a change while the file is being read is noticed next time.
	const [tag = null] = await files.getTags([absolutePath]);
	const buffer = await files.read(absolutePath);
	if (flat.length > 0) {
		await tryTexture((ends) => new Texture(absolutePath, engine, { buffer, noMipmap: true, ...ends }));
	}
	if (around.length > 0) {
		await tryTexture((ends) => new CubeTexture(absolutePath, engine, { buffer, ...ends }));
	}
	// Textures that are created from now on must not get the previous image.
	engine.removeTextureFromCache(absolutePath);
	for (const texture of flat.filter(({ isDisposed }) => !isDisposed)) {
		const noteTag = () => {
			texture.internalTexture!.tag = tag; // it has just come
		};
		texture.reload(absolutePath, { buffer, isShared: true, keepUrl: true, onLoad: noteTag });
	}
	for (const texture of around.filter(({ isDisposed }) => !isDisposed)) {
		texture.reload(absolutePath, { keepUrl: true });
	}
	await reloadAtlases(scene, flat);
	return flat.length + around.length + inMenus.length;
}

/** A sheet that was packed anew has its frames elsewhere. */
async function reloadAtlases(scene: Scene, images: readonly BaseTexture[]): Promise<void> {
	for (const node of listShown(scene, "transformNodes")) {
		if ((isSpriteManagerNode(node) || isSpriteMapNode(node)) && node.spritesheet && images.includes(node.spritesheet)) {
			await node.reloadAtlas().catch((error) => tellAssetFailure(`The atlas of "${node.name}"`, error));
		}
	}
}
