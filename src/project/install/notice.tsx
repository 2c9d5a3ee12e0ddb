import { GridSpinner } from "../../ui/spinner.tsx";

/** The content of the notice while packages are installed. */
export function LoadScenePrepareComponent() {
	return (
		<div className="flex items-center gap-4">
			<GridSpinner />
			<span>Installing dependencies...</span>
		</div>
	);
}
