import { files, paths } from "desktop-shell/page";
import { type AbstractMesh, type AssetContainer, type Node, type TransformNode, Vector3 } from "korvale";
import { reloadAsset } from "../../assets/reload.ts";
import { AssetCopier } from "../../project/asset-copier.ts";
import { linkToSourceAsset } from "../../project/reload/meshes.ts";
import { findAvailableFilename } from "../../tools/fs.ts";
import { type assetsTools, assetTypes } from "../descriptions/assets.ts";
import type { HandlersOf, MCPToolHandler } from "../handler.ts";
import { freePath } from "../new-file.ts";
import { checkIsThere, resolveOptionalParent, toNodeSummary } from "../objects.ts";
import { requirePermission } from "../outside-files.ts";
import { findInProject, getProjectFolder, resolveProjectPath } from "../project.ts";
import { toVector3 } from "../properties.ts";
import { checkIsOpen, showChanged } from "../show.ts";

const importable =
	".png .webp .jpg .bmp .jpeg .mp3 .wav .wave .ogg .mp4 .webm .ogg .gltf .glb .obj .korvale .stl .3ds .fbx .gif .hdr .env .dds .ktx .ktx2 .npss .material .gui .ply .splat .spz .sog".split(
		" ",
	);
const besideGltf = ".bin .png .webp .jpg .bmp .jpeg .ktx .ktx2 .dds".split(" ");

const extensionOf = (path: string) => paths.extname(path).toLowerCase();
const getType = (path: string) => Object.entries(assetTypes).find(([, extensions]) => extensions.includes(extensionOf(path).slice(1)))?.[0];

const isPreview = (name: string) => /^editor_preview.*\.(png|jpg|jpeg|bmp)$/.test(name);
const findPreview = async (folder: string) => (await files.list(folder)).find(({ name }) => isPreview(name))?.name;

const list: MCPToolHandler = async (_scene, { type, folder }) => {
	const project = getProjectFolder();
	const base = folder ? await resolveProjectPath(folder) : paths.join(project, "assets");
	const previews = new Map<string, Promise<boolean>>();
	const hasPreview = (path: string) => {
		const own = paths.dirname(path);
		const known = previews.get(own) ?? findPreview(own).then(Boolean, () => false);
		previews.set(own, known);
		return known;
	};
	const extensions = Object.values(assetTypes).flat();
	const inAnyCase = (extension: string) => extension.replace(/[a-z]/g, (letter) => `[${letter}${letter.toUpperCase()}]`);
	const found = await findInProject(
		base,
		extensions.map((extension) => `.${inAnyCase(extension)}`),
	);
	// Files inside of a scene folder, or another asset that is a folder, aren't assets themselves.
	const assets = found.filter((path) => !/\.(scene|navmesh)\//.test(path) && (!type || getType(path) === type));
	return {
		assets: await Promise.all(
			assets.map(async (path) => {
				const absolute = paths.join(base, path);
				const relative = paths.relative(project, absolute);
				return { name: paths.basename(path), path: relative, type: getType(path), hasPreview: await hasPreview(absolute) };
			}),
		),
	};
};

/** In pieces: a large image has more bytes than a call may have arguments. */
function toBase64(bytes: Uint8Array): string {
	let text = "";
	for (let start = 0; start < bytes.length; start += 0x8000) {
		text += String.fromCharCode(...bytes.subarray(start, start + 0x8000));
	}
	return btoa(text);
}

const preview: MCPToolHandler = async (_scene, { path }) => {
	const asset = await resolveProjectPath(path);
	const isFolder = (await files.stat(asset))?.isFolder;
	const folder = isFolder ? asset : paths.dirname(asset);
	const name = /^\.(png|jpe?g|bmp)$/.test(extensionOf(asset)) ? paths.basename(asset) : await findPreview(folder);
	const imagePath = name && paths.join(folder, name);
	if (!imagePath || !(await files.exists(imagePath))) {
		throw new Error(`No preview found for asset: ${path}`);
	}
	const extension = extensionOf(imagePath).slice(1);
	return { imageBase64: toBase64(await files.read(imagePath)), mimeType: `image/${/^(png|bmp)$/.test(extension) ? extension : "jpeg"}` };
};

const listImported = ({ meshes, transformNodes, lights }: AssetContainer): Node[] => [...meshes, ...transformNodes, ...lights];

/** A model of several parts stays together. */
function moveTogether(roots: readonly Node[], parent: Node | null, offset?: Vector3): void {
	for (const root of roots) {
		root.parent = parent;
		if (offset && "position" in root && root.position instanceof Vector3) {
			root.position.addInPlace(offset);
		}
	}
}

const instantiate: MCPToolHandler = async (scene, { path, name, position, ...named }, { editor }) => {
	const absolute = await resolveProjectPath(path);
	const parent = resolveOptionalParent(scene, named);
	const target = position === undefined ? null : toVector3(position);
	checkIsOpen(editor, scene);
	const container = await editor.layout.preview.importSceneFile(absolute);
	if (!container) {
		throw new Error(`Failed to load mesh asset: ${path}${await explainFailure(absolute)}`);
	}
	checkIsOpen(editor, scene);
	if (parent) {
		checkIsThere(parent);
	}
	const nodes = listImported(container);
	const roots = nodes.filter((node) => !node.parent);
	// Many models have a root without geometry.
	const root: TransformNode | AbstractMesh | undefined = [...container.meshes, ...container.transformNodes].find((node) => !node.parent);
	if (root) {
		if (roots.length === 1) {
			linkToSourceAsset(root, paths.relative(getProjectFolder(), absolute));
		}
		root.name = name || root.name;
		moveTogether(roots, parent, target?.subtract(root.position));
		showChanged(editor, root);
	}
	return { rootNodeId: root?.id ?? null, createdNodes: nodes.map(toNodeSummary) };
};

/** The files that a .gltf file refers to. Empty when it can't be read. */
async function getGltfResources(path: string): Promise<string[]> {
	try {
		const { buffers = [], images = [] } = await files.readJson<{ buffers?: { uri?: string }[]; images?: { uri?: string }[] }>(path);
		return [...buffers, ...images].flatMap(({ uri }) => (uri && !/^(data:|[a-z]+:\/\/)/i.test(uri) ? decodeURIComponent(uri) : []));
	} catch {
		return [];
	}
}

/** Why a model may not have been loaded, as far as its files show. */
async function explainFailure(model: string): Promise<string> {
	if (!(await files.exists(model))) {
		return ". There is no such file in the project.";
	}
	const beside = extensionOf(model) === ".gltf" ? await getGltfResources(model) : [];
	const areThere = await Promise.all(beside.map((path) => files.exists(paths.join(paths.dirname(model), path))));
	const missing = beside.filter((_, index) => !areThere[index]);
	return missing.length > 0 ? `. It lacks ${missing.join(", ")}, which must lie beside it.` : "";
}

const importFile: MCPToolHandler = async (_scene, { sourcePath, folder = "", name, overwrite = false }, { editor, signal }) => {
	const project = getProjectFolder();
	if (typeof sourcePath !== "string" || !sourcePath) {
		throw new Error("The absolute path of the file to import is required in `sourcePath`.");
	}
	const given = sourcePath.replaceAll("\\", "/");
	const source = paths.normalize(paths.isAbsolute(given) ? given : paths.join(project, given));
	if (!(await files.stat(source))?.isFile) {
		throw new Error(`No file found at ${sourcePath}. Only files can be imported.`);
	}
	const within = String(folder)
		.replaceAll("\\", "/")
		.replace(/^\/+/, "")
		.replace(/^assets(\/|$)/, "");
	const asked = paths.join("assets", within);
	const target =
		asked === "assets"
			? paths.join(project, asked)
			: await resolveProjectPath(asked, "assets").catch(() => {
					throw new Error("The destination `folder` must be located in the assets folder of the project.");
				});
	const fileName = typeof name === "string" && name ? name : paths.basename(source);
	if (/[/\\]/.test(fileName)) {
		throw new Error("`name` must be a file name, use `folder` to choose where the file is copied.");
	}
	const extension = paths.extname(fileName) || paths.extname(source);
	const base = paths.basename(fileName, paths.extname(fileName));
	// A link may lead out of the project.
	const extensions = [extension, paths.extname(source), paths.extname(await files.realPath(source))];
	if (!extensions.every((extension) => importable.includes(extension.toLowerCase()))) {
		throw new Error(`Only assets can be imported: ${importable.join(", ")}.`);
	}
	await requirePermission(source);
	const beside = extension.toLowerCase() === ".gltf" ? await getGltfResources(source) : [];
	const own = beside.length === 0 ? target : paths.join(target, overwrite ? base : await findAvailableFilename(target, base, ""));
	const copy = paths.join(own, overwrite ? `${base}${extension}` : await findAvailableFilename(own, base, extension));
	const companions = beside
		.map((path) => [paths.join(paths.dirname(source), path), paths.join(own, path)] as const)
		.filter(
			([from, to]) => paths.isInside(paths.dirname(source), from) && paths.isInside(own, to) && besideGltf.includes(extensionOf(from)),
		);
	for (const [from] of companions) {
		await requirePermission(from, source); // it may be a link
	}
	// Whoever no longer waits for the user's answer may have asked again.
	signal?.throwIfAborted();
	await freePath(editor, own === target ? copy : own);
	const newcomers = new AssetCopier(project);
	const copyTo = async (from: string, to: string) => {
		await files.createFolder(paths.dirname(to));
		await newcomers.copy(from, to);
	};
	await copyTo(source, copy);
	const resources: string[] = [];
	for (const [from, to] of companions) {
		if (await files.exists(from)) {
			await copyTo(from, to);
			resources.push(paths.relative(project, to));
		}
	}
	void editor.layout.assets.refresh();
	const { reloaded } = overwrite ? await reloadAsset(editor, copy) : { reloaded: 0 };
	return { path: paths.relative(project, copy), absolutePath: copy, resources, reloaded };
};

let running: Promise<unknown> = Promise.resolve();

/** One after the other: two at once would find the same name free. */
const importNext: MCPToolHandler = (...call) => {
	const done = running.then(() => importFile(...call));
	running = done.catch(() => {});
	return done;
};

export const assetsHandlers: HandlersOf<typeof assetsTools> = {
	list_assets: list,
	get_asset_preview: preview,
	instantiate_mesh_asset: instantiate,
	import_asset: importNext,
	async reload_asset(_scene, { path }, { editor }) {
		getProjectFolder();
		if (typeof path !== "string" || !path) {
			throw new Error("The path of the asset to reload is required in `path`.");
		}
		const absolute = await resolveProjectPath(path);
		if (!(await files.exists(absolute))) {
			throw new Error(`No asset found at ${path}.`);
		}
		const answer = await reloadAsset(editor, absolute);
		void editor.layout.assets.refresh();
		const message = `The scene never uses the content of ${paths.extname(absolute)} assets directly: nothing to reload.`;
		return answer.type === null ? { ...answer, message } : answer;
	},
};
