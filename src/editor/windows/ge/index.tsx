import { AssetWindow } from "../asset-window.tsx";
import { openNothingYet } from "../not-yet.ts";

export default function GuiEditorWindow({ filePath, projectPath }: { filePath: string; projectPath: string }) {
	return (
		<AssetWindow title="GUI Editor" rootUrl={`${projectPath}/`} file={openNothingYet(filePath)}>
			{null}
		</AssetWindow>
	);
}
