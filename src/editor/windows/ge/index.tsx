import { AssetWindow } from "../asset-window.tsx";

export default function GuiEditorWindow({ filePath }: { filePath: string; projectPath: string }) {
	return <AssetWindow title="GUI Editor" filePath={filePath} />;
}
