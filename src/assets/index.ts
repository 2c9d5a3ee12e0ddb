import { basename, extname } from "desktop-shell/paths";
import { SceneLoader } from "korvale";

/*
 * Kinds of assets: the only list. It says what a kind is on the disk, and is free of page code: moves and the packer read it.
 *
 * A new kind is a line here, and a file beside this one that exports an `AssetKind` (kind.ts) under the same name: its thumbnail,
 * how it is made, dropped, applied to objects, read anew and opened. Browser, menus, drops, slots and exports find it there.
 *
 * Its editor opens by the kind's `open`:
 * - in a tab of the editor window: `open: { tab: { title: "Ragdoll Editor", load } }`, where `load` imports the editor's module
 *   (`() => import(…)`). The default export of that module is a component that takes `AssetEditorProps`. Nothing else knows it.
 * - in a window of its own: `open: { window: "gui" }`, one of the table in src/tools/editor-windows.ts. Its page is a line in
 *   src/editor/windows/index.tsx.
 */

export interface AssetFacts {
	/** In lower case, with their dots. If several kinds list the same one, the first kind gets it. */
	extensions: readonly string[];
	/** What slots call such files. */
	title?: string;
	/** Folders with this extension are one asset to the user: a single cell that can't be opened as a folder. */
	isPackage?: true;
	/** The file contains paths of other assets, which are updated when those move. */
	namesOthers?: true;
	/** Scenes and games refer to the content of such a file by this value in it, wherever the file lies. */
	foundBy?: "id" | "uniqueId";
	/** Games get a copy. */
	isExported?: true;
	/** Its graph can hold textures, which optimized games get as files of their own. */
	holdsTextures?: true;
}

// Menus offer to make them in this order.
const facts = {
	scene: { extensions: [".scene"], title: "Scene files", isPackage: true, namesOthers: true },
	material: {
		extensions: [".material"],
		title: "Material files",
		foundBy: "uniqueId",
		namesOthers: true,
		isExported: true,
		holdsTextures: true,
	},
	nodeParticleSystemSet: {
		extensions: [".npss"],
		title: "Node Particle System Set files",
		foundBy: "id",
		namesOthers: true,
		isExported: true,
		holdsTextures: true,
	},
	navmesh: { extensions: [".navmesh"], title: "NavMesh files", isPackage: true, isExported: true },
	cinematic: { extensions: [".cinematic"], title: "Cinematic files", namesOthers: true, isExported: true },
	ragdoll: { extensions: [".ragdoll"], title: "Ragdoll configuration files", namesOthers: true, isExported: true },
	gui: { extensions: [".gui"], title: "GUI files", foundBy: "uniqueId", namesOthers: true, isExported: true },
	image: { extensions: [".png", ".jpg", ".jpeg", ".webp"], title: "Image files", isExported: true },
	bitmap: { extensions: [".bmp"], isExported: true },
	drawing: { extensions: [".svg"] },
	favicon: { extensions: [".ico"] },
	environment: { extensions: [".env"], isExported: true },
	panorama: { extensions: [".hdr"], isExported: true },
	exr: { extensions: [".exr"], isExported: true },
	targa: { extensions: [".tga"], isExported: true },
	textureData: { extensions: [".dds"], isExported: true },
	/** Only models bring such textures. */
	modelTexture: { extensions: [".ktx2", ".avif", ".gif"], isExported: true },
	colorTable: { extensions: [".3dl"], isExported: true },
	/** The engine's own models. */
	korvale: { extensions: [".korvale"], namesOthers: true },
	gltf: { extensions: [".gltf"], namesOthers: true },
	model: {
		/** Whatever a loader reads. */
		get extensions() {
			return SceneLoader.GetExtensions();
		},
	},
	blend: { extensions: [".blend"] },
	sound: { extensions: [".mp3", ".wav", ".wave"], isExported: true },
	/** May be a video as well. */
	ogg: { extensions: [".ogg"], isExported: true },
	json: { extensions: [".json"], isExported: true },
	script: { extensions: [".js"] },
	jsx: { extensions: [".jsx"] },
	typescript: { extensions: [".ts", ".tsx"] },
	shader: { extensions: [".fx"] },
	style: { extensions: [".css"] },
	markdown: { extensions: [".md"] },
	project: { extensions: [".kvleditor"] },
	lightProfile: { extensions: [".ies"] },
} satisfies Record<string, AssetFacts>;

export type AssetName = keyof typeof facts;

const kinds = new Map<string, AssetFacts>(Object.entries(facts));

/** For kinds that come from elsewhere. */
export const addAssetFacts = (name: string, facts: AssetFacts): unknown => kinds.set(name, facts);

export const listAssetNames = (): string[] => [...kinds.keys()];

/** The extension that new files of a kind get. */
export const getFirstExtension = (name: string): string => kinds.get(name)!.extensions[0]!; // callers name a kind of the list

export const getExtension = (path: string): string => extname(path).toLowerCase();

const find = (path: string) => {
	const extension = getExtension(path);
	return [...kinds].find(([, { extensions }]) => extensions.includes(extension));
};

/** Undefined for files of no known kind, which are plain items everywhere. */
export const findAssetName = (path: string): string | undefined => find(path)?.[0];
export const findAssetFacts = (path: string): AssetFacts | undefined => find(path)?.[1];

export const isAsset = (path: string, ...names: AssetName[]): boolean =>
	names.some((name) => facts[name].extensions.includes(getExtension(path)));

/** What a slot for this kind accepts. */
export function getSlot(name: string): { title: string; extensions: readonly string[] } | undefined {
	const { title, extensions } = kinds.get(name) ?? {};
	if (!title || !extensions) {
		return undefined;
	}
	return { title, extensions: name === "image" ? [...extensions, ...facts.bitmap.extensions] : extensions };
}

/** Folders with these extensions are single assets. */
export const getPackageExtensions = (): string[] =>
	[...kinds.values()].filter(({ isPackage }) => isPackage).flatMap(({ extensions }) => extensions);

export const isPackage = (path: string): boolean => findAssetFacts(path)?.isPackage ?? false;

/** The outermost package folder on the way to a file, if it lies in one. */
export function findPackage(path: string): string | undefined {
	const parts = path.split("/");
	const extensions = getPackageExtensions();
	const index = parts.findIndex((part, index) => index < parts.length - 1 && extensions.includes(getExtension(part)));
	return index < 0 ? undefined : parts.slice(0, index + 1).join("/");
}

/** Whether games get a copy of a file. Files in a scene folder are part of the exported scene instead. */
export const isExportedAsset = (path: string): boolean =>
	!basename(path).startsWith("editor_preview") && (findAssetFacts(findPackage(path) ?? path)?.isExported ?? false);

/** Whether a file, by its name in a folder, contains paths of other assets. */
export function namesOthers(name: string): boolean {
	if (findAssetFacts(name)?.namesOthers) {
		return true;
	}
	const packaged = name.endsWith(".json") && findPackage(name);
	return packaged ? (findAssetFacts(packaged)?.namesOthers ?? false) : false;
}
