import { AssetWindow } from "../asset-window.tsx";

/** One scene of a project in a window of its own. */
export default function SceneEditorWindow({ scenePath }: { appPath: string; scenePath: string; projectPath: string }) {
	return <AssetWindow title="Scene" filePath={scenePath} />;
}
