import { GridSpinner } from "../ui/spinner.tsx";

/** The content of notices that stay until a job is done. */
const createNotice = (text: string) => () => (
	<div className="flex items-center gap-4">
		<GridSpinner />
		<span>{text}</span>
	</div>
);

export const EditorSaveProjectProgressComponent = createNotice("Saving...");
export const LoadScenePrepareComponent = createNotice("Installing dependencies...");
