import { paths } from "desktop-shell/page";
import { BuildInContainer, CreateContainerPlugin, Matrix, type SceneLoaderPlugin } from "korvale";
import { createLimiter } from "../../tools/limiter.ts";
import { convertedExtensions } from "../model-converter/convert.ts";
import type { ConvertedImage, ConvertedModel } from "../model-converter/model.ts";
import { findNamedImage, type ListFolder, listFolder } from "../named-files.ts";
import { type ImageFile, type ImageFiles, listImageNames } from "./build-material.ts";
import { buildModel } from "./build-model.ts";

const mimeTypes: Record<string, string> = { jpg: "image/jpeg" };

type Convert = (path: string) => Promise<ConvertedModel[]>;

/** Each takes many times the size of its file, in the process that all windows depend on. */
const conversions = createLimiter(2);

/** The loader reads the file itself. */
const reading: SceneLoaderPlugin["extensions"][string] = { isBinary: true, takesUrl: true };

export const assimpLoaderName = "Korvale Editor AssimpJS Loader";

/**
 * Reads the formats that need the converter. `convert` says where that runs. Options: `onMissing` (name → nothing); `list`
 * (folder → entries) finds images around the model; `isInCentimetres`: as scenes measure, whatever the file's own unit is.
 */
export function createAssimpJSLoader(convert: Convert): SceneLoaderPlugin {
	return CreateContainerPlugin({
		name: assimpLoaderName,
		extensions: Object.fromEntries(convertedExtensions.map((extension) => [extension, reading])),
		async load({ scene, data, rootUrl, fileName, options }) {
			const models = await conversions(async () => {
				if (scene.isDisposed) {
					throw new Error("the scene was closed");
				}
				return convert(data as string); // an ArrayBuffer was requested
			});
			const folder = paths.normalize(rootUrl);
			const { list = listFolder, onMissing, isInCentimetres } = options;
			const images = await Promise.all(models.map((model) => findImages(model, folder, fileName, list, onMissing)));
			if (isInCentimetres) {
				models.forEach(measureInCentimetres);
			}
			return BuildInContainer(scene, () => {
				for (const [index, model] of models.entries()) {
					buildModel(model, images[index]!, scene);
				}
			});
		},
	});
}

/** Scales the top node alone: skins and animations of models that are in scenes already fit the same file. */
function measureInCentimetres({ nodes: [top], unit }: ConvertedModel): void {
	if (top) {
		top.matrix = Matrix.FromArray(top.matrix)
			.multiply(Matrix.Scaling(unit, unit, unit))
			.asArray();
	}
}

/** Before anything is built: from then on there must be no `await`, because the scene doesn't register new objects. */
async function findImages(
	{ materials, images }: ConvertedModel,
	folder: string,
	fileName: string,
	list: ListFolder,
	onMissing?: (name: string) => void,
): Promise<ImageFiles> {
	const found = new Map<string, ImageFile>();
	await Promise.all(
		listImageNames(materials).map(async (name) => {
			const inside = /^\*\d+$/.test(name) ? images[Number(name.slice(1))] : undefined;
			const path = inside ? null : await findNamedImage(`${folder}/${fileName}`, name, list);
			const source = inside ? readInside(inside, `data:${folder}/${fileName}${name}`) : path && { path };
			if (source) {
				found.set(name, source);
			} else {
				onMissing?.(name);
			}
		}),
	);
	return found;
}

function readInside({ extension, bytes }: ConvertedImage, url: string): ImageFile | null {
	return bytes.length > 0 ? { bytes, mimeType: mimeTypes[extension] ?? `image/${extension}`, url } : null;
}
