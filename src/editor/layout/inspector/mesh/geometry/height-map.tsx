/*
 * Shows a ground's height map as a thumbnail with a button to remove it, or a hint when there is
 * none, and takes an image dropped on it. The name is read from the mesh's metadata at each render
 * and not kept here. Changes go through applyHeightMap and removeHeightMap, which write the
 * metadata as an edit that can be undone.
 */
import type { Mesh } from "korvale";
import { CircleHelp, X } from "lucide-react";
import { useEffect } from "react";
import { getAssetPath } from "../../../../../tools/project-configuration.ts";
import { Button } from "../../../../../ui/button.tsx";
import { assetsDragType, useDropZone } from "../../../../dragged.ts";
import type { EditorWindow } from "../../../../editor-window.ts";
import { Searched } from "../../../../fields/search.ts";
import { applyHeightMap, checkHeightMap, removeHeightMap } from "./ground.ts";

/** The slot for the height map, which gives a ground its hills. */
export function HeightMapSlot({ editor, object: ground }: { editor: EditorWindow; object: Mesh }) {
	const name: string | undefined = ground.metadata?.["heightMapTexturePath"];
	const zone = useDropZone(assetsDragType, (path) => applyHeightMap(editor, ground, path));
	// Runs when the slot appears or gets another ground. If the file has changed since it was
	// read, the remembered image is dropped and the next build reads it again; a name that failed
	// before may also be tried again.
	useEffect(() => void checkHeightMap(ground).catch(() => {}), [ground]); // a window that closes
	return (
		<Searched label="HeightMap">
			<fieldset
				aria-label="HeightMap"
				className={`flex w-full min-w-0 items-center gap-2 rounded-md p-1 ${zone.isOver ? "bg-selection outline-1 outline-ring" : "bg-muted/50"}`}
				{...zone.handlers}
			>
				<span className="grid size-16 shrink-0 place-content-center overflow-hidden field">
					{name ? (
						<img src={getAssetPath(name) ?? undefined} alt="" draggable={false} className="size-16 object-contain" />
					) : (
						<CircleHelp className="size-6 text-muted-foreground" />
					)}
				</span>
				<span className="min-w-0 flex-1" title={name}>
					{name ? "HeightMap Properties" : "Drag'n'drop HeightMap texture here"}
				</span>
				{name && (
					<Button variant="ghost" size="icon" aria-label="Remove height map" onClick={() => removeHeightMap(editor, ground)}>
						<X className="size-4" />
					</Button>
				)}
			</fieldset>
		</Searched>
	);
}
