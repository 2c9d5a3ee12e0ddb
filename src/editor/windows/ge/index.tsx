import type { EditorWindows } from "../../../tools/editor-windows.ts";
import { AssetWindow } from "../asset-window.tsx";
import { openNothingYet } from "../not-yet.ts";

export default function GuiEditorWindow({ filePath, projectPath }: EditorWindows["gui"]) {
	return (
		<AssetWindow title="GUI Editor" rootUrl={`${projectPath}/`} file={openNothingYet(filePath)}>
			{null}
		</AssetWindow>
	);
}
