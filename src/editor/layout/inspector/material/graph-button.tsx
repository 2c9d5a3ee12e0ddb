/*
 * Draws the button that opens the file of a node material in a separate window. A click searches
 * the project's material files for the one with the same uniqueId and sends its path to the main
 * process, or shows a toast if there is none. Independently of that, each build of the material
 * redraws the rows.
 */
import { files, paths } from "desktop-shell/page";
import type { Material, NodeMaterial, PlainRecord } from "korvale";
import { useEffect, useState } from "react";
import { normalizedGlob } from "../../../../tools/fs.ts";
import { getProjectAssetsRootUrl } from "../../../../tools/project-configuration.ts";
import { Button } from "../../../../ui/button.tsx";
import { SpinnerUIComponent } from "../../../../ui/spinner.tsx";
import { toast } from "../../../../ui/toaster.tsx";
import type { EditorWindow } from "../../../editor-window.ts";
import { useRowsRedraw } from "../../../fields/rows.tsx";
import { Searched } from "../../../fields/search.ts";
import { sendToMainProcess } from "../../../messages.ts";

/** Opens the graph of a node material in its window, and shows the inputs of a graph that was built anew. */
export function GraphButton({ object }: { editor: EditorWindow; object: Material }) {
	const material = object as NodeMaterial; // only its table shows this
	const [isSearching, setSearching] = useState(false);
	const redraw = useRowsRedraw();
	// Removing the observer when the material changes or the button goes away keeps an old
	// material from redrawing these rows.
	useEffect(() => {
		const observer = material.onBuildObservable.add(redraw);
		return () => void material.onBuildObservable.remove(observer);
	}, [material, redraw]);
	const open = async () => {
		// Disables the button, so a second click can't start another search.
		setSearching(true);
		try {
			const filePath = await findFile(material);
			if (filePath) {
				sendToMainProcess("main:open-window", "build/src/editor/windows/nme", {
					filePath,
					rootUrl: getProjectAssetsRootUrl() ?? undefined,
				});
			} else {
				toast.error("This material has no file yet. Export it first.");
			}
		} finally {
			// Runs after a failed search too; otherwise the button would stay disabled.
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

/**
 * Reads the files one by one and stops at the first match. Without a project there is nothing to
 * search and the result is null.
 */
async function findFile({ uniqueId }: NodeMaterial): Promise<string | null> {
	const root = getProjectAssetsRootUrl();
	for (const path of root ? await normalizedGlob(paths.join(root, "assets/**/*.material")) : []) {
		// A file that can't be read or parsed counts as no match, so it doesn't end the search.
		const record = await files.readJson<PlainRecord | null>(path).catch(() => null);
		if (record?.["customType"] === "KORVALE.NodeMaterial" && record["uniqueId"] === uniqueId) {
			return path;
		}
	}
	return null;
}
