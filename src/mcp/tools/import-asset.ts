/*
 * Copies a file, which may lie outside the project, into its assets folder, together with the
 * files that a model names beside itself. The kind of file is checked and permission obtained
 * before a model is searched for companions, and the targets are settled before copying starts.
 * Imports run one after the other through a shared promise, because the choice of a free name
 * holds only while no other import writes.
 */
import { files, paths } from "desktop-shell/page";
import { reloadAsset } from "../../assets/reload.ts";
import { listNamedFiles } from "../../loader/named-files.ts";
import { AssetCopier } from "../../project/asset-copier.ts";
import { findAvailableFilename } from "../../tools/fs.ts";
import type { MCPToolHandler } from "../handler.ts";
import { freePath } from "../new-file.ts";
import { requirePermission } from "../outside-files.ts";
import { getProjectFolder, resolveProjectPath } from "../project.ts";

const importable =
	".png .webp .jpg .bmp .jpeg .mp3 .wav .wave .ogg .mp4 .webm .ogg .gltf .glb .obj .korvale .stl .3ds .fbx .gif .hdr .env .dds .ktx .ktx2 .npss .material .gui .ply .splat .spz .sog".split(
		" ",
	);
/** A model could name any file of the computer. */
const besideModels = ".bin .mtl .png .webp .jpg .bmp .jpeg .tga .ktx .ktx2 .dds".split(" ");

/**
 * With its dot and in lower case, as the lists above have them.
 */
const extensionOf = (path: string) => paths.extname(path).toLowerCase();

async function findSource(project: string, sourcePath: unknown): Promise<string> {
	if (typeof sourcePath !== "string" || !sourcePath) {
		throw new Error("The absolute path of the file to import is required in `sourcePath`.");
	}
	// Accepts Windows separators. A relative path counts from the project folder.
	const given = sourcePath.replaceAll("\\", "/");
	const source = paths.normalize(paths.isAbsolute(given) ? given : paths.join(project, given));
	if (!(await files.stat(source))?.isFile) {
		throw new Error(`No file found at ${sourcePath}. Only files can be imported.`);
	}
	return source;
}

async function findTarget(project: string, folder: unknown): Promise<string> {
	// The folder may be given with or without `assets` in front: `\assets\rocks` becomes `rocks`,
	// and so does `rocks` itself. A name such as `assetsOld` isn't cut, as the match ends at a
	// slash or at the end.
	const within = String(folder)
		.replaceAll("\\", "/")
		.replace(/^\/+/, "")
		.replace(/^assets(\/|$)/, "");
	const asked = paths.join("assets", within);
	return asked === "assets"
		? paths.join(project, asked)
		: resolveProjectPath(asked, "assets").catch(() => {
				throw new Error("The destination `folder` must be located in the assets folder of the project.");
			});
}

/** The files that a model needs, by their paths from its folder, and the names of those that don't lie there. */
async function listCompanions(source: string): Promise<{ companions: string[]; missing: string[] }> {
	const folder = paths.dirname(source);
	// A set, since two names in a model can lead to the same file.
	const companions = new Set<string>();
	const missing: string[] = [];
	for (const [name, path] of await listNamedFiles(source)) {
		// A companion has to lie in the model's folder or below and be of a kind that models use.
		// A file that exists but fails this is reported as missing, too.
		if (path && paths.isInside(folder, path) && besideModels.includes(extensionOf(path))) {
			companions.add(paths.relative(folder, path));
		} else {
			missing.push(name);
		}
	}
	return { companions: [...companions], missing };
}

async function areEqual(path: string, other: string): Promise<boolean> {
	// Comparing sizes first spares reading files that differ anyway. A target that doesn't exist
	// has no size, so it is unequal to a source that does.
	const [size, otherSize] = (await Promise.all([files.stat(path), files.stat(other)])).map((status) => status?.size);
	if (size !== otherSize) {
		return false;
	}
	const [bytes, otherBytes] = await Promise.all([files.read(path), files.read(other)]);
	return bytes.every((byte, index) => byte === otherBytes[index]);
}

/** Models of other kits, which lie there already, may need other files of the same names. */
async function needsOwnFolder(source: string, companions: string[], target: string, overwrite: boolean): Promise<boolean> {
	// A `.gltf` with companions gets a folder of its own even when no names collide.
	if (extensionOf(target) === ".gltf") {
		return companions.length > 0;
	}
	if (overwrite && (await files.exists(target))) {
		return false; // its earlier version lies there with its own files
	}
	const areTaken = await Promise.all(
		companions.map(async (companion) => {
			const path = paths.join(paths.dirname(target), companion);
			// Only different content under the same name is a conflict. If another kit already
			// brought the identical `textures/wall.png`, both models can share it.
			return (await files.exists(path)) && !(await areEqual(paths.join(paths.dirname(source), companion), path));
		}),
	);
	return areTaken.includes(true);
}

const importFile: MCPToolHandler = async (_scene, { sourcePath, folder = "", name, overwrite = false }, { editor, signal }) => {
	const project = getProjectFolder();
	const source = await findSource(project, sourcePath);
	const target = await findTarget(project, folder);
	const fileName = typeof name === "string" && name ? name : paths.basename(source);
	if (/[/\\]/.test(fileName)) {
		throw new Error("`name` must be a file name, use `folder` to choose where the file is copied.");
	}
	// A name without an extension takes that of the source: `Rock` for `stone.glb` becomes
	// `Rock.glb`.
	const extension = paths.extname(fileName) || paths.extname(source);
	const base = paths.basename(fileName, paths.extname(fileName));
	// A link may lead out of the project.
	const extensions = [extension, paths.extname(source), paths.extname(await files.realPath(source))];
	if (!extensions.every((extension) => importable.includes(extension.toLowerCase()))) {
		throw new Error(`Only assets can be imported: ${importable.join(", ")}.`);
	}
	await requirePermission(source);
	// Reads the model, so it comes after the permission for it.
	const { companions, missing } = await listCompanions(source);
	const from = (companion: string) => paths.join(paths.dirname(source), companion);
	for (const companion of companions) {
		await requirePermission(from(companion), source); // it may be a link
	}
	// The agent may have stopped waiting for the user's answer, and asked again.
	signal?.throwIfAborted();

	const needsFolder = await needsOwnFolder(source, companions, paths.join(target, `${base}${extension}`), overwrite);
	// When overwriting, the folder has the plain name, so importing again finds the earlier one.
	// Otherwise a free name is chosen.
	const own = needsFolder ? paths.join(target, overwrite ? base : await findAvailableFilename(target, base, "")) : target;
	const copy = paths.join(own, overwrite ? `${base}${extension}` : await findAvailableFilename(own, base, extension));
	// The model has to stay first: `resources` below is what follows it.
	const copies = [{ from: source, to: copy }];
	for (const companion of companions) {
		const to = paths.join(own, companion);
		// An identical companion that is already there isn't copied, and so isn't listed in
		// `resources` either.
		if (!(await areEqual(from(companion), to))) {
			copies.push({ from: from(companion), to });
		}
	}
	for (const { to } of copies) {
		await freePath(editor, to);
		await files.createFolder(paths.dirname(to));
	}
	// `copyAll` reports failures as results rather than throwing, so they have to be looked for
	// here.
	for (const result of await new AssetCopier(project).copyAll(copies)) {
		if (result.status === "rejected") {
			throw result.reason;
		}
	}
	const resources = copies.slice(1).map(({ to }) => paths.relative(project, to));
	void editor.layout.assets.refresh();
	// Only an overwritten file can already be in use in the scene.
	const { reloaded } = overwrite ? await reloadAsset(editor, copy) : { reloaded: 0 };
	return { path: paths.relative(project, copy), absolutePath: copy, resources, reloaded, ...(missing.length > 0 && { missing }) };
};

let running: Promise<unknown> = Promise.resolve();

/** One after the other: two at once would find the same name free. */
export const importAsset: MCPToolHandler = (...call) => {
	const done = running.then(() => importFile(...call));
	// The queue goes on after a failed import, while the caller still gets the error through
	// `done`.
	running = done.catch(() => {});
	return done;
};
