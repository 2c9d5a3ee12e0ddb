import type { EditorWindows } from "../../../tools/editor-windows.ts";
import { AssetWindow } from "../asset-window.tsx";
import { openNothingYet } from "../not-yet.ts";

export default function NodeParticleEditorWindow({ filePath, rootUrl }: EditorWindows["nodeParticleSystemSet"]) {
	return (
		<AssetWindow title="Node Particle System Editor" rootUrl={rootUrl} file={openNothingYet(filePath)}>
			{null}
		</AssetWindow>
	);
}
