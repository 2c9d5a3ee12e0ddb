import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { useState } from "react";
import { type AssetName, getFirstExtension } from "../../../assets/index.ts";
import type { AssetWindowName } from "../../../assets/kind.ts";
import { openAssetWindow } from "../../../assets/open.ts";
import { normalizedGlob } from "../../../tools/fs.ts";
import { getProjectAssetsRootUrl } from "../../../tools/project-configuration.ts";
import { Button } from "../../../ui/button.tsx";
import { SpinnerUIComponent } from "../../../ui/spinner.tsx";
import { Searched } from "../../fields/search.ts";

/** The file of a project that a graph came from, and the window that edits it. */
interface GraphFile {
	kind: AssetName;
	window: AssetWindowName;
	customType: string;
	isOf(record: PlainRecord): boolean;
	/** Where several files can be of it, as after a copy by hand: the one that counts. */
	findOriginal?(projectFolder: string): Promise<string | undefined>;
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

export async function findFile({ kind, customType, isOf, findOriginal }: GraphFile): Promise<string | null> {
	const root = getProjectAssetsRootUrl();
	const original = root && (await findOriginal?.(root));
	const others = root ? await normalizedGlob(paths.join(root, `assets/**/*${getFirstExtension(kind)}`)) : [];
	for (const path of original ? [original, ...others] : others) {
		const record = await files.readJson<PlainRecord | null>(path).catch(() => null);
		if (record?.["customType"] === customType && isOf(record)) {
			return path;
		}
	}
	return null;
}
