/*
 * Offers a drop zone for an atlas file that several inspectors can share. Loading is left to the
 * `onDrop` of the owner; this component filters what is dropped and reports failures.
 */
import { isAsset } from "../../../../assets/index.ts";
import { reasonOf } from "../../../../tools/reason.ts";
import { cn } from "../../../../ui/class-names.ts";
import { showAlert } from "../../../../ui/dialog.tsx";
import { assetsDragType, useDropZone } from "../../../dragged.ts";
import type { EditorWindow } from "../../../editor-window.ts";

interface AtlasZoneProps {
	editor: EditorWindow;
	/** Of the present atlas, in the project. */
	path: string | null;
	/**
	 * Should reject if the atlas can't be used: the reason is then shown to the user, so owners
	 * needn't catch it themselves.
	 */
	onDrop(path: string): Promise<void>;
}

/** Takes an atlas from the assets browser, and says why it can't be read. */
export function AtlasZone({ editor, path, onDrop }: AtlasZoneProps) {
	const zone = useDropZone(assetsDragType, async (dropped) => {
		// Assets of other kinds are ignored without a message.
		if (isAsset(dropped, "json")) {
			await onDrop(dropped).catch((error) => {
				// The same reason goes to the console, where it remains after the alert is closed.
				const message = reasonOf(error);
				editor.layout.console.error(message);
				showAlert("Error", message);
			});
		}
	});
	return (
		<div
			{...zone.handlers}
			className={cn(
				"flex min-h-16 flex-col items-center justify-center gap-1 rounded-md border border-dashed p-2 text-center",
				zone.isOver && "border-primary bg-accent",
			)}
		>
			{path ?? "No Atlas JSON file assigned yet."}
			<span className="text-muted-foreground">Drag'n'drop an Atlas JSON file here.</span>
		</div>
	);
}
