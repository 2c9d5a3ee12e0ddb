/*
 * Answers the asset tools of the MCP server: listing the project's assets, reading their previews,
 * placing models in the scene, importing and reloading. Handlers here pass a caller's path through
 * `resolveProjectPath` before they touch the file, and the paths in a listing count from the
 * project folder. Placing a model waits for its files, so scene and parent are checked again after
 * the load. A model with a single root is then linked to its source, which is what `reload_asset`
 * later looks for.
 */
import { files, paths } from "desktop-shell/page";
import { type AbstractMesh, type AssetContainer, type Node, type Scene, type TransformNode, Vector3 } from "korvale";
import { reloadAsset } from "../../assets/reload.ts";
import { listNamedFiles } from "../../loader/named-files.ts";
import { linkToSourceAsset, listFollowedModels } from "../../project/reload/followed-model.ts";
import { keepSize } from "../../tools/node/parent-space.ts";
import { type assetsTools, assetTypes } from "../descriptions/assets.ts";
import type { HandlersOf, MCPToolHandler } from "../handler.ts";
import { checkIsThere, resolveOptionalParent, toNodeSummary } from "../objects.ts";
import { findInProject, getProjectFolder, resolveProjectPath } from "../project.ts";
import { toVector3 } from "../properties.ts";
import { checkIsOpen, showChanged } from "../show.ts";
import { importAsset } from "./import-asset.ts";

const extensionOf = (path: string) => paths.extname(path).toLowerCase();
/**
 * The extension lists have no leading dot, so `Wall.PNG` is looked up as `png`. The first type
 * that lists it wins, and an unknown extension gives undefined.
 */
const getType = (path: string) => Object.entries(assetTypes).find(([, extensions]) => extensions.includes(extensionOf(path).slice(1)))?.[0];

const isPreview = (name: string) => /^editor_preview.*\.(png|jpg|jpeg|bmp)$/.test(name);
const findPreview = async (folder: string) => (await files.list(folder)).find(({ name }) => isPreview(name))?.name;

const list: MCPToolHandler = async (_scene, { type, folder }) => {
	const project = getProjectFolder();
	const base = folder ? await resolveProjectPath(folder) : paths.join(project, "assets");
	// Keeps the promise rather than its result: the assets are handled at once, so those of one
	// folder share a single listing even while it is still running.
	const previews = new Map<string, Promise<boolean>>();
	const hasPreview = (path: string) => {
		const own = paths.dirname(path);
		// A folder that can't be listed counts as one without a preview, so it doesn't fail the
		// whole listing.
		const known = previews.get(own) ?? findPreview(own).then(Boolean, () => false);
		previews.set(own, known);
		return known;
	};
	const extensions = Object.values(assetTypes).flat();
	// Makes the pattern match in any case, as `getType` does: `mp3` becomes `[mM][pP]3`.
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
				// `path` counts from `base`, which may be a subfolder. The caller gets it from the
				// project folder, as the other tools expect it.
				const relative = paths.relative(project, absolute);
				return { name: paths.basename(path), path: relative, type: getType(path), hasPreview: await hasPreview(absolute) };
			}),
		),
	};
};

/** In pieces: a large image has more bytes than a call may have arguments. */
function toBase64(bytes: Uint8Array): string {
	let text = "";
	// 70,000 bytes are read in pieces of 32,768, 32,768 and 4,464, since `subarray` stops at the
	// end of the data.
	for (let start = 0; start < bytes.length; start += 0x8000) {
		text += String.fromCharCode(...bytes.subarray(start, start + 0x8000));
	}
	// The text is encoded as a whole: 32,768 isn't a multiple of 3, so pieces encoded one by one
	// would have padding in the middle.
	return btoa(text);
}

const preview: MCPToolHandler = async (_scene, { path }) => {
	const asset = await resolveProjectPath(path);
	const isFolder = (await files.stat(asset))?.isFolder;
	const folder = isFolder ? asset : paths.dirname(asset);
	// An image is its own preview. Other assets take the preview image in their folder, and an
	// asset that is itself a folder takes the one inside it.
	const name = /^\.(png|jpe?g|bmp)$/.test(extensionOf(asset)) ? paths.basename(asset) : await findPreview(folder);
	const imagePath = name && paths.join(folder, name);
	if (!imagePath || !(await files.exists(imagePath))) {
		throw new Error(`No preview found for asset: ${path}`);
	}
	const extension = extensionOf(imagePath).slice(1);
	// Both `jpg` and `jpeg` have the type `image/jpeg`.
	return { imageBase64: toBase64(await files.read(imagePath)), mimeType: `image/${/^(png|bmp)$/.test(extension) ? extension : "jpeg"}` };
};

const listImported = ({ meshes, transformNodes, lights }: AssetContainer): Node[] => [...meshes, ...transformNodes, ...lights];

/** A model of several parts stays together. */
function moveTogether(roots: readonly Node[], parent: Node | null, { position }: TransformNode, target: Vector3 | null): void {
	for (const root of roots) {
		root.parent = parent;
		keepSize(root);
	}
	// Computed once, before a root moves, because `position` belongs to one of them. With the
	// first root at x = 2, another at x = 3 and a target of x = 10, the offset is 8 and they end
	// at 10 and 11.
	const offset = target?.subtract(position);
	for (const root of roots) {
		// A root can be a light without a position.
		if (offset && "position" in root && root.position instanceof Vector3) {
			root.position.addInPlace(offset);
		}
	}
}

const instantiate: MCPToolHandler = async (scene, { path, name, position, ...named }, { editor }) => {
	const absolute = await resolveProjectPath(path);
	// Parent and position are resolved before the load, so a wrong argument fails while nothing
	// has been imported.
	const parent = resolveOptionalParent(scene, named);
	const target = position === undefined ? null : toVector3(position);
	checkIsOpen(editor, scene);
	const missing: string[] = [];
	const container = await editor.layout.preview.importSceneFile(absolute, false, (names) => missing.push(...names));
	if (!container) {
		throw new Error(`Failed to load mesh asset: ${path}${await explainFailure(absolute)}`);
	}
	// The load takes time, in which another scene may have been opened or the parent deleted.
	checkIsOpen(editor, scene);
	if (parent) {
		checkIsThere(parent);
	}
	const nodes = listImported(container);
	const roots = nodes.filter((node) => !node.parent);
	// Many models have a root without geometry.
	const root: TransformNode | AbstractMesh | undefined = [...container.meshes, ...container.transformNodes].find((node) => !node.parent);
	if (root) {
		// Only a model with one root can be followed, because a reload refuses a file with several
		// nodes at its top.
		if (roots.length === 1) {
			linkToSourceAsset(root, paths.relative(getProjectFolder(), absolute));
		}
		root.name = name || root.name;
		moveTogether(roots, parent, root, target);
		showChanged(editor, root);
	}
	return { rootNodeId: root?.id ?? null, createdNodes: nodes.map(toNodeSummary), ...(missing.length > 0 && { missing }) };
};

/** Why a model may not have been loaded, as far as its files show. */
async function explainFailure(model: string): Promise<string> {
	if (!(await files.exists(model))) {
		return ". There is no such file in the project.";
	}
	// Entries without a path are the files that the model names but that weren't found.
	const missing = [...(await listNamedFiles(model))].flatMap(([name, path]) => (path ? [] : [name]));
	return missing.length > 0 ? `. It lacks ${missing.join(", ")}, which must lie beside it.` : "";
}

const explainNoReload = (scene: Scene, path: string): string =>
	listFollowedModels(scene).has(path)
		? "The new version can't be read, or has several nodes at its top, so the scene keeps the former one."
		: "Nothing in the scene follows this file: only models do that were placed by instantiate_mesh_asset. Others keep what they had when they were dropped.";

export const assetsHandlers: HandlersOf<typeof assetsTools> = {
	list_assets: list,
	get_asset_preview: preview,
	instantiate_mesh_asset: instantiate,
	import_asset: importAsset,
	async reload_asset(scene, { path }, { editor }) {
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
		// A null type means that reloading doesn't apply to this kind of asset. A mesh with a
		// count of 0 is a different case, which `explainNoReload` explains.
		if (answer.type === null) {
			return { ...answer, message: `The scene never uses the content of ${paths.extname(absolute)} assets directly: nothing to reload.` };
		}
		return answer.type === "mesh" && answer.reloaded === 0 ? { ...answer, message: explainNoReload(scene, answer.path) } : answer;
	},
};
