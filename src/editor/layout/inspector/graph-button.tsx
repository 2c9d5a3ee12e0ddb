import { useState } from "react";
import { type AssetName, getFirstExtension } from "../../../assets/index.ts";
import type { AssetWindowName } from "../../../assets/kind.ts";
import { openAssetWindow } from "../../../assets/open.ts";
import { readNumberedFiles } from "../../../project/numbered-files.ts";
import { getProjectAssetsRootUrl } from "../../../tools/project-configuration.ts";
import { Button } from "../../../ui/button.tsx";
import { SpinnerUIComponent } from "../../../ui/spinner.tsx";
import { Searched } from "../../fields/search.ts";

/** The file of a project that a graph came from, and the window that edits it. */
interface GraphFile {
	kind: AssetName;
	window: AssetWindowName;
	customType: string;
	/** By which scenes know it. Copies that were made by hand have the same. */
	number: number | string | undefined;
}

/** Opens a graph in its window. */
export function GraphButton({ file, onMissing }: { file: GraphFile; onMissing?: () => void }) {
	const [isSearching, setSearching] = useState(false);
	const open = async () => {
		setSearching(true);
		try {
			const filePath = await findFile(file);
			if (filePath) {
				openAssetWindow(file.window, filePath);
			} else {
				onMissing?.();
			}
		} finally {
			setSearching(false);
		}
	};
	return (
		<Searched label="Edit...">
			<Button className="w-full" disabled={isSearching} onClick={() => void open()}>
				{isSearching && <SpinnerUIComponent width="16px" />}
				Edit...
			</Button>
		</Searched>
	);
}

export async function findFile({ kind, customType, number }: GraphFile): Promise<string | null> {
	const root = getProjectAssetsRootUrl();
	const copies = root ? await readNumberedFiles(root, getFirstExtension(kind), []) : null;
	const [original] = copies?.get(number)?.filter(({ record }) => record["customType"] === customType) ?? [];
	return original?.path ?? null;
}
