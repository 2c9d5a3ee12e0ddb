import { GridSpinner } from "../../ui/spinner.tsx";

/** The body of the notice that stands while a project is saved. */
export function EditorSaveProjectProgressComponent() {
	return (
		<div className="flex items-center gap-4">
			<GridSpinner />
			<span>Saving...</span>
		</div>
	);
}
