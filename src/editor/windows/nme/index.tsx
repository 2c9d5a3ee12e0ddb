import type { EditorWindows } from "../../../tools/editor-windows.ts";
import { AssetWindow } from "../asset-window.tsx";
import { openNothingYet } from "../not-yet.ts";

export default function NodeMaterialEditorWindow({ filePath, rootUrl }: EditorWindows["nodeMaterial"]) {
	return (
		<AssetWindow title="Node Material Editor" rootUrl={rootUrl} file={openNothingYet(filePath)}>
			{null}
		</AssetWindow>
	);
}
