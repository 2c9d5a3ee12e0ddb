/*
 * Shows the File and Edit menus of the navmesh tab and the name of its file. Both menu entries act
 * on the editor object passed in, which also says why an update is unavailable.
 */
import { MenuBar } from "../../../ui/menu-bar.tsx";
import { PanelToolbar } from "../../../ui/panel-toolbar.tsx";
import { AssetFileName } from "../../asset-file/asset-file-notes.tsx";
import type NavMeshEditor from "./editor.tsx";

export function NavMeshEditorToolbar({ navMeshEditor }: { navMeshEditor: NavMeshEditor }) {
	return (
		<PanelToolbar aria-label="Navigation mesh">
			<MenuBar
				menus={[
					["File", [{ text: "Save", action: () => navMeshEditor.save() }]],
					["Edit", [{ text: "Update NavMesh", disabledReason: navMeshEditor.disabledReason, action: () => navMeshEditor.updateNavMesh() }]],
				]}
			/>
			<AssetFileName file={navMeshEditor.file} />
		</PanelToolbar>
	);
}
