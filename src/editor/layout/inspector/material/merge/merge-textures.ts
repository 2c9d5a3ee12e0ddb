import { files, images, paths } from "desktop-shell/page";
import { type PBRMaterial, type Scene, Texture } from "korvale";
import { checkProjectCachedCompressedTextures } from "../../../../../project/compressed-textures.ts";
import { saveSingleFileDialog } from "../../../../../tools/dialog.ts";
import { isTexture } from "../../../../../tools/guards/texture.ts";
import { configureImportedTexture } from "../../../../../tools/node/imported.ts";
import { getAssetPath } from "../../../../../tools/project-configuration.ts";
import { layLike, placement, standsOnItsHead } from "../../../../../tools/texture/placement.ts";
import { showAlert } from "../../../../../ui/dialog.tsx";
import type { EditorWindow } from "../../../../editor-window.ts";
import { tellFollowers } from "../../../../edits/edit.ts";
import { type Channel, type Packing, packPixels } from "./pack.ts";

/** The source of one channel of the new texture. */
type Source = { texture: Texture; channel: "red" | "green" | "blue" | "alpha" | "grey" } | null;

interface Merge {
	title: string;
	/** The name of the result in the message about different sizes. */
	result: string;
	/** The first source determines the size of the new texture, and its coordinates. */
	textures: readonly Texture[];
	/** Red, green, blue and alpha. */
	sources: readonly [Source, Source, Source, Source];
}

const from = (texture: Texture | null, channel: NonNullable<Source>["channel"]): Source => texture && { texture, channel };

/** Only textures with files can be packed together. */
export const getMergeable = (texture: unknown): Texture | null => (isTexture(texture) ? texture : null);

const isPresent = (texture: Texture | null): texture is Texture => texture !== null;

/** Packs occlusion, roughness and metallic into one texture. Returns whether it was created. */
export async function mergeIntoOrm(editor: EditorWindow, material: PBRMaterial): Promise<boolean> {
	const [metallic, reflectance, ambient] = [material.metallicTexture, material.metallicReflectanceTexture, material.ambientTexture].map(
		getMergeable,
	) as [Texture | null, Texture | null, Texture | null]; // as many as are listed
	const merged = await merge(editor, material.getScene(), {
		title: "Save ORM Texture",
		result: "an ORM texture",
		textures: [metallic, reflectance, ambient].filter(isPresent),
		sources: [
			// If only the red channel is used, the others may contain something else, such as roughness.
			from(ambient, material.useAmbientInGrayScale ? "red" : "grey") ?? from(metallic, "red"),
			from(metallic, "green"),
			from(reflectance, "grey") ?? from(metallic, material.useMetallnessFromMetallicTextureBlue ? "blue" : "red"),
			from(metallic, "alpha"),
		],
	});
	if (!merged) {
		return false;
	}
	material.ambientTexture = null;
	material.metallicReflectanceTexture = null;
	material.metallicTexture = merged;
	material.useRoughnessFromMetallicTextureGreen &&= metallic !== null;
	material.useMetallnessFromMetallicTextureBlue = true;
	// Without an occlusion texture, red keeps the values of the metallic texture.
	material.useAmbientOcclusionFromMetallicTextureRed ||= ambient !== null;
	tellFollowers(material);
	return true;
}

/** Packs specular colour and glossiness into one texture. Returns whether it was created. */
export async function mergeIntoSpecularGlossiness(editor: EditorWindow, material: PBRMaterial): Promise<boolean> {
	const reflectivity = getMergeable(material.reflectivityTexture);
	const microSurface = getMergeable(material.microSurfaceTexture);
	const merged = await merge(editor, material.getScene(), {
		title: "Save Specular-glossiness Texture",
		result: "a specular-glossiness texture",
		textures: [reflectivity, microSurface].filter(isPresent),
		sources: [from(reflectivity, "red"), from(reflectivity, "green"), from(reflectivity, "blue"), from(microSurface, "grey")],
	});
	if (!merged) {
		return false;
	}
	material.microSurfaceTexture = null;
	material.reflectivityTexture = merged;
	material.useMicroSurfaceFromReflectivityMapAlpha = true;
	tellFollowers(material);
	return true;
}

function getFile({ name }: Texture): string {
	const path = getAssetPath(name);
	if (!path) {
		throw new Error(`"${name}" is not a file of this project.`);
	}
	return path;
}

/** Null when the textures don't match, or no file was chosen. */
async function merge(editor: EditorWindow, scene: Scene, { title, result, textures, sources }: Merge): Promise<Texture | null> {
	const first = textures[0]!; // a merge is offered for two at least
	const sizes = await Promise.all(textures.map((texture) => images.metadata(getFile(texture))));
	const { width, height } = sizes[0]!;
	if (sizes.some((size) => size.width !== width || size.height !== height)) {
		showAlert("Can't merge textures", `Textures must have the same dimensions to be combined into ${result}.`);
		return null;
	}
	if (textures.some((texture) => !liesLike(texture, first))) {
		showAlert(
			"Can't merge textures",
			`Textures must have the same scale, offset, rotation, wrapping and texture coordinates to be combined into ${result}.`,
		);
		return null;
	}
	const pixels = packPixels(
		width,
		height,
		(await Promise.all(sources.map((source) => source && readChannel(source, first)))) as unknown as Packing,
	);
	const path = saveSingleFileDialog({
		title,
		filters: [{ name: "PNG Image", extensions: ["png"] }],
		defaultPath: paths.dirname(getFile(first)),
	});
	if (!path) {
		return null;
	}
	await files.write(path, await images.png(pixels, width, height, 4));
	const merged = loadLike(first, path, scene);
	void checkProjectCachedCompressedTextures(editor);
	return merged;
}

const channelIndices = { red: 0, green: 1, blue: 2, alpha: 3 };

async function readChannel({ texture, channel }: NonNullable<Source>, first: Texture): Promise<Channel> {
	const channels = channel === "grey" ? 1 : 4;
	const { data } = await images.raw(getFile(texture), { channels });
	return {
		data,
		step: channels,
		at: channel === "grey" ? 0 : channelIndices[channel],
		isUpsideDown: standsOnItsHead(texture) !== standsOnItsHead(first),
	};
}

/** A vertically flipped source is flipped back when it is packed; any other difference would be visible. */
const liesLike = (texture: Texture, first: Texture): boolean =>
	placement.every((property) =>
		property === "vScale" ? Math.abs(texture.vScale) === Math.abs(first.vScale) : texture[property] === first[property],
	);

function loadLike(texture: Texture, path: string, scene: Scene): Texture {
	// The new file may have replaced one that the scene shows.
	scene.getEngine().removeTextureFromCache(path);
	const copy = new Texture(path, scene, { invertY: texture.invertY });
	layLike(copy, texture);
	return configureImportedTexture(copy);
}
