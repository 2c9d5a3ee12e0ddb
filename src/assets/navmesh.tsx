import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { Route } from "lucide-react";
import { assetEditors } from "./asset-editors.ts";
import type { AssetKind } from "./kind.ts";
import { icon } from "./pictures/pictures.tsx";

/** Folder → id of the tab that edits it. Two editors would write over each other's mesh. */
const openNavmeshes = new Map<string, string>();

export const navmesh: AssetKind = {
	Picture: icon(Route, { className: "rounded-lg ring-2 ring-orange-500 ring-inset" }),
	async open(editor, absolutePath) {
		const { navmesh: NavMeshEditor } = assetEditors;
		const opened = openNavmeshes.get(absolutePath);
		if (opened) {
			editor.layout.selectTab(opened);
		} else if (NavMeshEditor) {
			const id = crypto.randomUUID();
			// At once: a second double click may come while the file is read.
			openNavmeshes.set(absolutePath, id);
			const close = () => void openNavmeshes.delete(absolutePath);
			try {
				const configuration = await files.readJson<PlainRecord>(paths.join(absolutePath, "config.json"));
				editor.layout.addLayoutTab(
					<NavMeshEditor editor={editor} absolutePath={absolutePath} configuration={configuration} onClose={close} />,
					{ id, title: "NavMesh Editor", enableClose: true, setAsActiveTab: true, neighborId: "inspector" },
				);
			} catch (error) {
				close();
				throw error;
			}
		}
	},
};
