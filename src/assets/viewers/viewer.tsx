import { paths } from "desktop-shell/page";
import { showAlert } from "../../ui/show-dialog.tsx";
import { type FillScene, SceneView } from "./scene-view.tsx";

export function openViewer(absolutePath: string, fill: FillScene): void {
	const view = (
		<div className="h-[50vh] w-[50vw]">
			<SceneView fill={fill} />
		</div>
	);
	showAlert(paths.basename(absolutePath), view, true);
}
