import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { Bone, Clapperboard, Route } from "lucide-react";
import { getMovedPath } from "../../../../project/assets-cache.ts";
import { assetEditors } from "../asset-editors.ts";
import type { AssetKind } from "../asset-kind.ts";
import { icon } from "./pictures.tsx";

// Assets that open in a tab of the layout, once there is an editor for them in asset-editors.ts.

export const cinematicFile: AssetKind = {
	extensions: [".cinematic"],
	Picture: icon(Clapperboard),
	async open(editor, absolutePath) {
		const { cinematic: CinematicEditor } = assetEditors;
		if (CinematicEditor) {
			const cinematic = await files.readJson<PlainRecord>(absolutePath);
			editor.layout.addLayoutTab(<CinematicEditor editor={editor} absolutePath={absolutePath} cinematic={cinematic} />, {
				title: "Cinematic Editor",
				enableClose: true,
				setAsActiveTab: true,
			});
		}
	},
};

/** Folder → id of the tab that edits it. Two editors would write over each other's mesh. */
const openNavmeshes = new Map<string, string>();

export const navmeshFolder: AssetKind = {
	extensions: [".navmesh"],
	isPackage: true,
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

export const ragdollFile: AssetKind = {
	extensions: [".ragdoll"],
	Picture: icon(Bone, { className: "rounded-lg ring-2 ring-pink-500 ring-inset" }),
	async open(editor, absolutePath) {
		const { ragdoll: RagdollEditor } = assetEditors;
		if (RagdollEditor) {
			const data = await files.readJson<PlainRecord>(absolutePath);
			// Until the next save the file names the model by its old path.
			const current = { ...data, assetRelativePath: getMovedPath(data.assetRelativePath) };
			editor.layout.addLayoutTab(<RagdollEditor editor={editor} absolutePath={absolutePath} data={current} />, {
				title: "Ragdoll Editor",
				enableClose: true,
				setAsActiveTab: true,
				neighborId: "inspector",
			});
		}
	},
};
