import { GridSpinner } from "../../ui/spinner.tsx";

/** The content of the notice during a save. */
export function EditorSaveProjectProgressComponent() {
	return (
		<div className="flex items-center gap-4">
			<GridSpinner />
			<span>Saving...</span>
		</div>
	);
}
