// Materials and particles can embed images, or name them by URL. Games get each as a file of its own.

type Values = Record<string, unknown>;

/** What the work on images needs from its caller. */
export interface ImageTools {
	files: { exists(path: string): Promise<boolean>; write(path: string, content: Uint8Array): Promise<void> };
	measure(image: Uint8Array): Promise<{ format: string; width: number; height: number }>;
	md5(bytes: Uint8Array): Promise<string>;
	/** Rejects with what is wrong with the answer. */
	download(url: string): Promise<Uint8Array>;
	fail(message: string): void;
}

export interface ExtractedTextureAsset {
	baseSize: { width: number; height: number };
	/** From the folder of the exported scenes. */
	relativePath: string;
}

/** Below the folder of the exported scenes. */
export const extractedTexturesFolder = "assets/editor-generated_extracted-textures";

const extensions: Record<string, string> = { png: ".png", jpeg: ".jpg", jpg: ".jpg" };

/** Of any kind: the download says which ones it doesn't take. */
const isWebUrl = (text: unknown): text is string => typeof text === "string" && /^[a-z][a-z\d+.-]+:\/\//i.test(text);
const isEmbedded = (text: unknown): text is string => typeof text === "string" && text.startsWith("data:");
const isRecord = (value: unknown): value is Values => typeof value === "object" && value !== null;

/** An image that is embedded in Base64. Null: its text is of another kind, or the reason has been told. */
export async function extractTextureAssetFromDataString(
	tools: ImageTools,
	{ dataString, assetsDirectory }: { dataString: string; assetsDirectory: string },
): Promise<ExtractedTextureAsset | null> {
	const [header = "", payload = ""] = dataString.split(",");
	if (header.split(";")[1] !== "base64") {
		return null;
	}
	try {
		return await store(
			tools,
			Uint8Array.from(atob(payload), (character) => character.charCodeAt(0)),
			assetsDirectory,
		);
	} catch (error) {
		tools.fail(`Failed to extract an embedded texture: ${error instanceof Error ? error.message : error}`);
		return null;
	}
}

export async function extractTextureAssetFromUrl(
	tools: ImageTools,
	{ url, assetsDirectory }: { url: string; assetsDirectory: string },
): Promise<ExtractedTextureAsset | null> {
	try {
		return await store(tools, await tools.download(url), assetsDirectory);
	} catch (error) {
		tools.fail(`Failed to extract texture from url "${url}": ${error instanceof Error ? error.message : error}`);
		return null;
	}
}

/** Named by its content, so that an image that many use is one file. */
async function store(tools: ImageTools, image: Uint8Array, folder: string): Promise<ExtractedTextureAsset | null> {
	const [{ format, width, height }, digest] = await Promise.all([tools.measure(image), tools.md5(image)]);
	if (!Object.hasOwn(extensions, format)) {
		tools.fail(`Unsupported embedded texture format while extracting texture: ${format}`);
		return null;
	}
	const name = digest + extensions[format];
	if (!(await tools.files.exists(`${folder}/${name}`))) {
		await tools.files.write(`${folder}/${name}`, image);
	}
	return { baseSize: { width, height }, relativePath: `${extractedTexturesFolder}/${name}` };
}

function extract(tools: ImageTools, source: unknown, assetsDirectory: string): Promise<ExtractedTextureAsset | null> {
	return isWebUrl(source)
		? extractTextureAssetFromUrl(tools, { url: source, assetsDirectory })
		: isEmbedded(source)
			? extractTextureAssetFromDataString(tools, { dataString: source, assetsDirectory })
			: Promise.resolve(null);
}

const addBaseSize = (record: Values, baseSize: object) => {
	record.metadata = { ...(record.metadata as object | null), baseSize };
};

const findBlocks = ({ blocks }: Values, ...types: string[]): Values[] =>
	Array.isArray(blocks) ? blocks.filter((block) => isRecord(block) && types.includes(String(block.customType))) : [];

/** Changes the record; returns the paths of the new files. */
export async function extractNodeMaterialTextures(
	tools: ImageTools,
	{ materialData, assetsDirectory }: { materialData: Values; assetsDirectory: string },
): Promise<string[]> {
	const paths: string[] = [];
	const extractFrom = async ({ texture }: Values) => {
		const asset = isRecord(texture) ? await extract(tools, texture.name, assetsDirectory) : null;
		if (asset) {
			Object.assign(texture as Values, { name: asset.relativePath, url: asset.relativePath });
			addBaseSize(texture as Values, asset.baseSize);
			paths.push(asset.relativePath);
		}
	};
	await Promise.all(findBlocks(materialData, "KORVALE.TextureBlock", "KORVALE.ImageSourceBlock").map(extractFrom));
	return paths;
}

export async function extractParticleSystemTextures(
	tools: ImageTools,
	particleSystem: Values,
	{ assetsDirectory }: { assetsDirectory: string },
): Promise<ExtractedTextureAsset | null> {
	const { texture } = particleSystem;
	const asset = isRecord(texture) ? await extract(tools, texture.name, assetsDirectory) : null;
	if (asset) {
		Object.assign(texture as Values, { name: asset.relativePath, url: asset.relativePath });
	}
	return asset;
}

/** Returns the paths of all images that the set uses, new or not. */
export async function extractNodeParticleSystemSetTextures(
	tools: ImageTools,
	{ particlesData, assetsDirectory }: { particlesData: Values; assetsDirectory: string },
): Promise<string[]> {
	const paths: string[] = [];
	const extractFrom = async (block: Values) => {
		const isLinked = isWebUrl(block.url);
		if (!isLinked && !isEmbedded(block.textureDataUrl)) {
			if (typeof block.url === "string" && block.url) {
				paths.push(block.url);
			}
			return;
		}
		const asset = await extract(tools, isLinked ? block.url : block.textureDataUrl, assetsDirectory);
		if (!asset) {
			return;
		}
		if (!isLinked) {
			delete block.textureDataUrl;
		}
		block.url = asset.relativePath;
		addBaseSize(block, asset.baseSize);
		paths.push(asset.relativePath);
	};
	await Promise.all(findBlocks(particlesData, "KORVALE.ParticleTextureSourceBlock").map(extractFrom));
	return paths;
}
