import { AssetWindow } from "../asset-window.tsx";

export default function NodeMaterialEditorWindow({ filePath }: { filePath: string; rootUrl: string }) {
	return <AssetWindow title="Node Material Editor" filePath={filePath} />;
}
