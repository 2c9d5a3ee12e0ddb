/*
 * Shows a scene in a dialog named after the file. The box around the view gives it a size, since
 * `SceneView` only fills the space it gets.
 */
import { paths } from "desktop-shell/page";
import { showAlert } from "../../ui/show-dialog.tsx";
import { type FillScene, SceneView } from "./scene-view.tsx";

/** `note` is shown below the view. */
export function openViewer(absolutePath: string, fill: FillScene, note?: string): void {
	const view = (
		<>
			<div className="h-[50vh] w-[50vw]">
				<SceneView fill={fill} />
			</div>
			{note && <p className="pt-2 text-center">{note}</p>}
		</>
	);
	showAlert(paths.basename(absolutePath), view, true);
}
