import { paths } from "desktop-shell/page";
import type { EditorWindow } from "../../editor-window.ts";
import { UnsavedDot, useWindowTitle } from "../../unsaved-dot.tsx";

/** The names of the open project and scene. Empty without a project. */
function describeWindow({ state, props }: Pick<EditorWindow, "state" | "props">): string {
	const scenePath = state.lastOpenedScenePath ?? props.editedScenePath;
	const names = [state.projectPath && paths.dirname(state.projectPath), scenePath].filter((path) => typeof path === "string");
	return names.map((path) => paths.basename(path)).join(" – ");
}

/** Shows the title in the title bar, and sets it for the system's list of windows. */
export function WindowTitle({ editor }: { editor: EditorWindow }) {
	const title = describeWindow(editor);
	useWindowTitle(title);
	return (
		<>
			<span className="truncate">{title}</span>
			<UnsavedDot />
		</>
	);
}
