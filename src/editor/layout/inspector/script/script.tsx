/*
 * Shows the scripts of an object as a list that can be reordered, with an area below it for
 * dropping new ones. The list is read from the object's metadata at each render, so changes are
 * written there first and the component is redrawn afterwards. While the object belongs to the
 * running game, a notice replaces the drop area.
 */
import { isOfGame } from "../../../../tools/activity.ts";
import { noteOtherEdit } from "../../../../tools/undoredo.ts";
import { getObjectKey } from "../../../../ui/object-key.ts";
import { ReorderableList } from "../../../../ui/reorderable-list.tsx";
import { useRedraw } from "../../../../ui/use-redraw.ts";
import { assetsDragType, useDropZone } from "../../../dragged.ts";
import type { EditorWindow } from "../../../editor-window.ts";
import type { ComponentRow } from "../../../fields/row-kinds.ts";
import { EditorInspectorSectionField } from "../../../fields/section.tsx";
import { attachScripts, getScripts, removeScript, type Scripted } from "./attach.ts";
import { InspectorScriptField } from "./field.tsx";

/** The "Scripts" section: what runs on an object in the game. Scripts are dropped on it. */
export function ScriptInspectorComponent({ editor, object }: { editor: EditorWindow; object: Scripted }) {
	// React doesn't see changes inside the object's metadata, so a new order must ask for a render
	// itself.
	const redraw = useRedraw();
	const { isOver, handlers } = useDropZone(assetsDragType, (_, all) => attachScripts(object, all), { onlyOwn: true });
	// An object of the running game gets no drop handlers, so the section takes no new scripts
	// until the game is stopped.
	const isFixed = isOfGame(object);
	return (
		<EditorInspectorSectionField title="Scripts" dropHandlers={isFixed ? undefined : handlers}>
			<ReorderableList
				className="gap-1"
				items={getScripts(object) ?? []}
				getKey={getObjectKey}
				onReorder={(scripts) => {
					// Metadata exists here, since the scripts that were moved came from it. The
					// new order must be stored before the redraw, which reads the list again.
					object.metadata!["scripts"] = scripts;
					noteOtherEdit({ isShown: true, object });
					redraw();
				}}
				renderItem={(script) => (
					<InspectorScriptField
						// Another script at this index has a file of its own.
						key={script.key}
						script={script}
						editor={editor}
						object={object}
						onRemove={() => removeScript(object, script)}
					/>
				)}
			/>
			{isFixed ? (
				<p className="text-center text-muted-foreground">
					The game read its scripts and their values when it began. Stop it to change them.
				</p>
			) : (
				<div
					className={`rounded-md border border-dashed p-3 text-center text-muted-foreground ${isOver ? "border-ring bg-selection" : "border-input"}`}
				>
					Drag'n'drop a script here
				</div>
			)}
		</EditorInspectorSectionField>
	);
}

/** For the tables of all objects that can carry scripts. */
export const scriptsRow: ComponentRow<Scripted> = { kind: "component", component: ScriptInspectorComponent };
