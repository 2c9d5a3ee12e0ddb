import type { BaseTexture, PlainRecord, Scene } from "korvale";
import { createGui } from "korvale-editor-tools";
import { AdvancedDynamicTexture } from "korvale-gui";
import { listOwn } from "../tools/scene/contents.ts";
import { readEach } from "./files/read-each.ts";
import { toFileText } from "./files/records.ts";
import type { AssetRecords, SceneFileKind } from "./files/scene-file-kind.ts";

const folder = "gui";

/** Paths at which GUI layouts were last found, below the project's assets. */
const paths = new WeakMap<BaseTexture, string>();

/** GUIs whose layouts were gone when their scene was opened, with the paths at which these may come back, below the assets. */
export const missingLayouts = new WeakMap<BaseTexture, string>();

/** Lays a GUI over the whole view. Null for layouts that belong elsewhere. */
export const createFullscreenGui = (layout: PlainRecord, scene: Scene, rootUrl: string): AdvancedDynamicTexture | null =>
	layout.guiType === "fullscreen" ? createGui(layout, scene, rootUrl) : null;

/** The layout with this number, which stays when its file is moved: the one at the last known path before its copies. */
function findLayoutPath(layouts: AssetRecords, uniqueId: number, previousPath: string | undefined): string | undefined {
	const hasNumber = (path: string) => {
		const layout = layouts.get(path);
		return layout !== undefined && !(layout instanceof Error) && layout.uniqueId === uniqueId;
	};
	if (previousPath !== undefined && hasNumber(previousPath)) {
		return previousPath;
	}
	return [...layouts.keys()].find(hasNumber) ?? previousPath;
}

const getNumber = (name: string) => Number.parseInt(name.slice(folder.length + 1), 10);

/** Stands in the tree for a GUI whose layout is gone, so that it can be removed. */
const createEmptyLayout = (name: string): PlainRecord => ({
	uniqueId: getNumber(name),
	guiType: "fullscreen",
	content: { root: { className: "Container", name: "root" } },
});

/** A scene folder only names the layouts of its GUIs, in files called by their numbers. */
export const guiFiles: SceneFileKind<BaseTexture> = {
	folders: [folder],
	async load(entries, loading) {
		const names = entries.toSorted((a, b) => Number.parseInt(a, 10) - Number.parseInt(b, 10)).map((entry) => `${folder}/${entry}`);
		const layouts = names.length > 0 ? await loading.readAssets(".gui") : new Map<string, never>();
		const places = new Map<BaseTexture | null, number>();
		await readEach(names, "GUI", loading, (record, name) => {
			const path = findLayoutPath(layouts, getNumber(name), record.relativePath);
			const layout = layouts.get(path ?? "") ?? createEmptyLayout(name);
			if (!layouts.has(path ?? "")) {
				loading.warn(`The GUI "${record.name}" is empty: "assets/${record.relativePath}" is missing. Bring it back, or remove the GUI.`);
			}
			if (layout instanceof Error) {
				throw layout;
			}
			if (loading.lists.textures.some(({ uniqueId }) => uniqueId === layout.uniqueId)) {
				throw new Error("the scene has this GUI already");
			}
			const gui = loading.make(() => createFullscreenGui(layout, loading.scene, loading.rootUrl));
			if (gui) {
				gui.name = record.name ?? gui.name;
				paths.set(gui, path!);
				if (!layouts.has(path!)) {
					missingLayouts.set(gui, path!);
				}
				places.set(gui, record.place ?? places.size);
				loading.claim(name);
			}
		});
		const getPlace = ({ texture }: { texture: BaseTexture | null }) => places.get(texture) ?? 0;
		loading.lists.layers.sort((a, b) => getPlace(a) - getPlace(b));
	},
	startSaving(saving, scene) {
		// Later ones lie on top. Without a place, they follow each other by their numbers.
		const menus = listOwn(scene, "layers").flatMap(({ texture }) => (texture instanceof AdvancedDynamicTexture ? texture : []));
		const isSorted = menus.every(({ uniqueId }, index) => index === 0 || menus[index - 1]!.uniqueId <= uniqueId);
		let reading: Promise<AssetRecords> | undefined;
		return {
			async save(gui) {
				// Without a list of the assets, the last known paths count.
				reading ??= saving.readAssets(".gui").catch(() => new Map());
				const path = findLayoutPath(await reading, gui.uniqueId, paths.get(gui));
				if (path !== undefined) {
					paths.set(gui, path);
					const getText = () =>
						toFileText({ relativePath: path, name: gui.name, ...(!isSorted && { place: menus.indexOf(gui as AdvancedDynamicTexture) }) });
					await saving.save(folder, `${gui.uniqueId}.json`, `Failed to write gui node ${gui.name}`, getText);
				}
			},
		};
	},
};
