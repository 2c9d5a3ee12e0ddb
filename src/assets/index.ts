import { paths } from "desktop-shell/page";
import { SceneLoader } from "korvale";

/*
 * Kinds of assets: the only list. It says what a kind is on the disk, and is free of page code: moves and the packer read it.
 *
 * A new kind is a line here, and a file beside this one that exports an `AssetKind` (kind.ts) under the same name: its picture,
 * how it is made, dropped, applied to objects, read anew and opened. Browser, menus, drops, slots and exports find it there.
 *
 * Its editor opens by the kind's `open`:
 * - in a tab of the editor window: `open: { tab: { title: "Ragdoll Editor", load } }`, where `load` imports the editor's module
 *   (`() => import(…)`). The default export of that module is a component that takes `AssetEditorProps`. Nothing else knows it.
 * - in a window of its own: `open: { window: "gui" }`, one of the table in src/tools/editor-windows.ts. Its page is a line in
 *   src/editor/windows/index.tsx.
 */

export interface AssetFacts {
	/** In lower case, with their dots. */
	extensions: readonly string[];
	/** Folders with this ending are one thing to the user: a single cell, that nobody browses. */
	isPackage?: true;
}

// Menus offer to make them in this order.
const facts = {
	scene: { extensions: [".scene"], isPackage: true },
	material: { extensions: [".material"] },
	nodeParticleSystemSet: { extensions: [".npss"] },
	navmesh: { extensions: [".navmesh"], isPackage: true },
	cinematic: { extensions: [".cinematic"] },
	ragdoll: { extensions: [".ragdoll"] },
	gui: { extensions: [".gui"] },
	image: { extensions: [".png", ".jpg", ".jpeg", ".webp"] },
	bitmap: { extensions: [".bmp"] },
	drawing: { extensions: [".svg", ".ico"] },
	environment: { extensions: [".env"] },
	panorama: { extensions: [".hdr"] },
	exr: { extensions: [".exr"] },
	model: {
		/** Whatever a loader reads. */
		get extensions() {
			return SceneLoader.GetExtensions();
		},
	},
	blend: { extensions: [".blend"] },
	sound: { extensions: [".mp3", ".wav", ".wave"] },
	json: { extensions: [".json"] },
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

const listed = new Map<string, AssetFacts>(Object.entries(facts));

/** For kinds that come from elsewhere. */
export const addAssetFacts = (name: string, facts: AssetFacts): unknown => listed.set(name, facts);

export const getExtension = (path: string): string => paths.extname(path).toLowerCase();

export const listAssetNames = (): string[] => [...listed.keys()];

/** Undefined for files of no kind, which are plain items everywhere. */
export function findAssetName(path: string): string | undefined {
	const extension = getExtension(path);
	return [...listed].find(([, { extensions }]) => extensions.includes(extension))?.[0];
}

export const isAsset = (path: string, name: AssetName): boolean => facts[name].extensions.includes(getExtension(path));

/** Folders with these endings are single assets. */
export const getPackageExtensions = (): string[] =>
	[...listed.values()].filter(({ isPackage }) => isPackage).flatMap(({ extensions }) => extensions);

export const isPackage = (path: string): boolean => getPackageExtensions().includes(getExtension(path));
