import { FolderOpen } from "lucide-react";
import { createContext, useContext } from "react";
import { type DialogOptions, openSingleFileDialog } from "../../tools/dialog.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-configuration.ts";
import { Button } from "../../ui/button.tsx";

/** True around fields of windows without an assets browser, from which files could be dragged. */
export const ChoosesFiles = createContext(false);

export interface ChooseFileButtonProps {
	/** Of the field, for screen readers. */
	name: string;
	filters?: DialogOptions["filters"];
	onChoose: (absolutePath: string) => unknown;
}

/** Gives a slot a file where none can be dropped on it. */
export function ChooseFileButton({ name, filters, onChoose }: ChooseFileButtonProps) {
	if (!useContext(ChoosesFiles)) {
		return null;
	}
	const choose = () => {
		const root = getProjectAssetsRootUrl();
		const path = openSingleFileDialog({ title: `Choose ${name}`, filters, defaultPath: root ? `${root}assets/` : undefined });
		if (path) {
			onChoose(path);
		}
	};
	return (
		<Button variant="ghost" size="icon" className="size-6" title="Choose a file" aria-label={`Choose ${name}`} onClick={choose}>
			<FolderOpen className="size-3.5" />
		</Button>
	);
}
