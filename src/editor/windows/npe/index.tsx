import { AssetWindow } from "../asset-window.tsx";

export default function NodeParticleEditorWindow({ filePath }: { filePath: string; rootUrl: string }) {
	return <AssetWindow title="Node Particle System Editor" filePath={filePath} />;
}
