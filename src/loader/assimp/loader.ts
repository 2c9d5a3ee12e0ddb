import { files, paths } from "desktop-shell/page";
import { BuildInContainer, CreateContainerPlugin, type SceneLoaderPlugin } from "korvale";
import { convertedExtensions } from "../../tools/model-converter/convert.ts";
import type { ConvertedModel, ConvertedPicture } from "../../tools/model-converter/model.ts";
import { listPictureNames, type PictureSource, type PictureSources } from "./build-material.ts";
import { buildModel } from "./build-model.ts";

const mimeTypes: Record<string, string> = { jpg: "image/jpeg" };

type Convert = (path: string) => Promise<ConvertedModel[]>;

const isFileHere = async (path: string) => Boolean((await files.stat(path).catch(() => null))?.isFile);

export const assimpLoaderName = "Korvale Editor AssimpJS Loader";

/** Reads the formats that go through the converter. `convert` says where that runs, `isFile` finds pictures beside the model.
 * Option: `onMissingPicture` (name → nothing). */
export function createAssimpJSLoader(convert: Convert, isFile = isFileHere): SceneLoaderPlugin {
	return CreateContainerPlugin({
		name: assimpLoaderName,
		extensions: Object.fromEntries(convertedExtensions.map((extension) => [extension, { isBinary: true, takesAddress: true }])),
		async load({ scene, data, rootUrl, fileName, options }) {
			const models = await convert(data as string); // as asked for
			const folder = paths.normalize(rootUrl);
			const pictures = await Promise.all(models.map((model) => findPictures(model, folder, fileName, isFile, options.onMissingPicture)));
			return BuildInContainer(scene, () => {
				for (const [index, model] of models.entries()) {
					buildModel(model, pictures[index]!, scene);
				}
			});
		},
	});
}

/** Before anything is built: while the scene collects nothing, there must be no waiting. */
async function findPictures(
	{ materials, pictures }: ConvertedModel,
	folder: string,
	fileName: string,
	isFile: typeof isFileHere,
	onMissing?: (name: string) => void,
): Promise<PictureSources> {
	const found = new Map<string, PictureSource>();
	await Promise.all(
		listPictureNames(materials).map(async (name) => {
			const inside = /^\*\d+$/.test(name) ? pictures[Number(name.slice(1))] : undefined;
			const source = inside
				? readInside(inside, `data:${folder}/${fileName}${name}`)
				: await findFile(folder, name.replaceAll("\\", "/"), isFile);
			if (source) {
				found.set(name, source);
			} else {
				onMissing?.(name);
			}
		}),
	);
	return found;
}

function readInside({ extension, bytes }: ConvertedPicture, url: string): PictureSource | null {
	return bytes.length > 0 ? { bytes, mimeType: mimeTypes[extension] ?? `image/${extension}`, url } : null;
}

/**
 * Many files name their pictures by places on the computer where they were made; they lie beside the model now. Some formats
 * write all names in capitals.
 */
async function findFile(folder: string, name: string, isFile: typeof isFileHere): Promise<PictureSource | null> {
	const ownName = paths.basename(name);
	for (const path of [name, ownName, ownName.toLowerCase()].map((given) => paths.join(folder, given))) {
		if (await isFile(path)) {
			return { path };
		}
	}
	return null;
}
