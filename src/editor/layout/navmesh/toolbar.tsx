import { MenuBar } from "../../../ui/menu-bar.tsx";
import type NavMeshEditor from "./editor.tsx";

export function NavMeshEditorToolbar({ navMeshEditor }: { navMeshEditor: NavMeshEditor }) {
	return (
		<div className="flex h-8 shrink-0 items-center border-b px-1">
			<MenuBar
				menus={[
					["File", [{ text: "Save", action: () => navMeshEditor.save() }]],
					["Edit", [{ text: "Update NavMesh", action: () => navMeshEditor.updateNavMesh() }]],
				]}
			/>
		</div>
	);
}
