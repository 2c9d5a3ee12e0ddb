import type { BaseTexture, PlainRecord, Scene } from "korvale";
import { resolveGuiImage } from "korvale-editor-tools";
import { AdvancedDynamicTexture } from "korvale-gui";
import { isVisibleName } from "./files/file-for-each.ts";
import { toFileText } from "./files/records.ts";
import type { AssetRecords, SceneFileKind } from "./files/scene-file-kind.ts";

const folder = "gui";

/** Paths at which GUI layouts were last found, below the project's assets. */
const paths = new WeakMap<BaseTexture, string>();

/** Lays a GUI over the whole view. Null for layouts that belong elsewhere. */
export function createGui({ guiType, name, content, uniqueId }: PlainRecord, scene: Scene, rootUrl: string): AdvancedDynamicTexture | null {
	if (guiType !== "fullscreen") {
		return null;
	}
	const gui = AdvancedDynamicTexture.CreateFullscreenUI(name, true, scene);
	try {
		gui.parseContent(content, resolveGuiImage(rootUrl));
	} catch (error) {
		gui.dispose();
		throw error;
	}
	// The layout's file is found by this number, wherever it is moved.
	gui.uniqueId = uniqueId;
	return gui;
}

/** The layout with this number: the one at the last known path before its copies. */
function findLayoutPath(layouts: AssetRecords, uniqueId: number, previousPath: string | undefined): string | undefined {
	const hasNumber = (path: string) => {
		const layout = layouts.get(path);
		return layout !== undefined && !(layout instanceof Error) && layout.uniqueId === uniqueId;
	};
	return previousPath !== undefined && hasNumber(previousPath) ? previousPath : ([...layouts.keys()].find(hasNumber) ?? previousPath);
}

/** A scene folder only names the layouts of its GUIs, in files called by their numbers. */
export const guiFiles: SceneFileKind<BaseTexture> = {
	folders: [folder],
	async load(entries, loading) {
		const names = entries.filter(isVisibleName).map((entry) => `${folder}/${entry}`);
		const layouts = names.length > 0 ? await loading.readAssets(".gui") : new Map<string, never>();
		for await (const { name, content } of loading.read(names)) {
			try {
				const record = loading.parse(name, content);
				const path = findLayoutPath(layouts, Number.parseInt(name.slice(folder.length + 1), 10), record.relativePath);
				const layout = layouts.get(path ?? "") ?? new Error(`"assets/${record.relativePath}" is missing`);
				if (layout instanceof Error) {
					throw layout;
				}
				if (loading.lists.textures.some(({ uniqueId }) => uniqueId === layout.uniqueId)) {
					throw new Error("the scene has this GUI already");
				}
				const gui = loading.make(() => createGui(layout, loading.scene, loading.rootUrl));
				if (gui) {
					gui.name = record.name ?? gui.name;
					paths.set(gui, path!);
					loading.claim(name);
				}
			} catch (error) {
				loading.fail("GUI", name, error);
			}
			loading.step();
			await loading.yielder.yieldIfDue();
		}
	},
	startSaving(saving) {
		let reading: Promise<AssetRecords> | undefined;
		return {
			async save(gui) {
				// Without a list of the assets, the last known paths count.
				reading ??= saving.readAssets(".gui").catch(() => new Map());
				const path = findLayoutPath(await reading, gui.uniqueId, paths.get(gui));
				if (path !== undefined) {
					paths.set(gui, path);
					const getText = () => toFileText({ relativePath: path, name: gui.name });
					await saving.save(folder, `${gui.uniqueId}.json`, `Failed to write gui node ${gui.name}`, getText);
				}
			},
		};
	},
};
