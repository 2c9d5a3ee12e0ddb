import { paths } from "desktop-shell/page";
import { FolderOpen } from "lucide-react";
import { createContext, useContext } from "react";
import { AssetCopier } from "../../project/asset-copier.ts";
import { hasRecorded } from "../../project/moves/asset-moves.ts";
import { type DialogOptions, openSingleFileDialog } from "../../tools/dialog.ts";
import { findAvailableFilename } from "../../tools/fs.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-configuration.ts";
import { reasonOf } from "../../tools/reason.ts";
import { Button } from "../../ui/button.tsx";
import { toast } from "../../ui/toaster.tsx";

/** True around fields of windows without an assets browser, from which files could be dragged. */
export const ChoosesFiles = createContext(false);

/** Games and colleagues only have what lies among the assets. Anything else is copied there, under a name that no asset has or had. */
export async function keepAmongAssets(path: string): Promise<string> {
	const root = getProjectAssetsRootUrl();
	if (!root || path.startsWith(`${root}assets/`)) {
		return path;
	}
	const folder = `${root}assets`;
	const extension = paths.extname(path);
	let name = paths.basename(path, extension);
	let copy: string;
	do {
		copy = await findAvailableFilename(folder, name, extension);
		name = `${paths.basename(copy, extension)} copy`;
	} while (await hasRecorded(root, (former) => former === `assets/${copy}`));
	await new AssetCopier(root).copy(path, `${folder}/${copy}`);
	return `${folder}/${copy}`;
}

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
	const choose = async () => {
		const root = getProjectAssetsRootUrl();
		const path = openSingleFileDialog({ title: `Choose ${name}`, filters, defaultPath: root ? `${root}assets/` : undefined });
		if (path) {
			try {
				onChoose(await keepAmongAssets(path));
			} catch (error) {
				toast.error(`"${paths.basename(path)}" can't be copied into the project`, { description: reasonOf(error) });
			}
		}
	};
	return (
		<Button
			variant="ghost"
			size="icon"
			className="size-6"
			title="Choose a file"
			aria-label={`Choose ${name}`}
			onClick={() => void choose()}
		>
			<FolderOpen className="size-3.5" />
		</Button>
	);
}
