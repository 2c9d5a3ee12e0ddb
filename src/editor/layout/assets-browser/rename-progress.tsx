/*
 * Shows a spinner beside a fixed line of text, without props or state.
 */
import { SpinnerUIComponent } from "../../../ui/spinner.tsx";

export function EditorAssetsBrowserRenameProgressComponent() {
	return (
		<div className="flex items-center gap-2 font-bold">
			<SpinnerUIComponent width={16} color="gray" />
			Updating assets links...
		</div>
	);
}
