/*
 * Stacks what the navmesh tab shows while a folder can be edited: toolbar and title stay at the
 * top, and the two lists and the inspector scroll below them. It keeps no state of its own. The
 * same editor object goes to every part, and the progress of a generation only to the inspector.
 */
import type { EditorWindow } from "../../editor-window.ts";
import { useKeyboardScope } from "../../keyboard-scope.ts";
import type NavMeshEditor from "./editor.tsx";
import type { GenerationProgress } from "./generate/generate-nav-mesh.ts";
import { NavMeshEditorMeshesList, NavMeshEditorObstacles } from "./meshes-lists.tsx";
import { NavMeshEditorInspector } from "./parameters.tsx";
import { NavMeshEditorToolbar } from "./toolbar.tsx";

interface PanelsProps {
	editor: EditorWindow;
	navMeshEditor: NavMeshEditor;
	/**
	 * Null while no generation runs, which is one of the two conditions for an enabled rebuild
	 * button.
	 */
	generationProgress: GenerationProgress | null;
}

/** All that the tab shows of a folder that can be edited. */
export const NavMeshEditorPanels = ({ editor, navMeshEditor, generationProgress }: PanelsProps) => (
	<div ref={useKeyboardScope({ isOwnStep: (step) => navMeshEditor.isOwnStep(step) })} className="flex h-full flex-col">
		<NavMeshEditorToolbar navMeshEditor={navMeshEditor} />
		<h2 className="py-2 text-center text-lg font-semibold">Navmesh Editor</h2>
		<div className="flex min-h-0 flex-1 flex-col gap-2 overflow-y-auto px-2 pb-2">
			<NavMeshEditorMeshesList editor={editor} navMeshEditor={navMeshEditor} />
			<NavMeshEditorObstacles editor={editor} navMeshEditor={navMeshEditor} />
			<NavMeshEditorInspector editor={editor} navMeshEditor={navMeshEditor} generationProgress={generationProgress} />
		</div>
	</div>
);
