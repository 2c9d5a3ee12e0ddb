/*
 * Shows a mesh's levels of detail in the inspector: a switch, the distance between levels, a row
 * for each level, and a place to drop more meshes. The list is read from the mesh at each render,
 * while the switch and the spacing are state objects made at the first one. The fields change
 * these objects in place, and the edit functions carry changes over to the mesh. The checkbox in a
 * row has nothing to do with drawing: it sets whether that level's mesh is serialized.
 */
import type { Mesh } from "korvale";
import { Trash2 } from "lucide-react";
import { useState } from "react";
import { isNodeSerializable, setNodeSerializable } from "../../../../tools/node/metadata.ts";
import { Button } from "../../../../ui/button.tsx";
import { Checkbox } from "../../../../ui/checkbox.tsx";
import { useRedraw } from "../../../../ui/use-redraw.ts";
import { graphNodeDragType, useDropZone } from "../../../dragged.ts";
import type { EditorWindow } from "../../../editor-window.ts";
import { tellFollowers } from "../../../edits/edit.ts";
import { addLevels, LevelSpacing, removeAllLevels, removeLevel } from "../../../edits/levels-of-detail.ts";
import { EditorInspectorNumberField } from "../../../fields/number.tsx";
import { Searched } from "../../../fields/search.ts";
import { EditorInspectorSectionField } from "../../../fields/section.tsx";
import { EditorInspectorSwitchField } from "../../../fields/switch.tsx";
import { recordEdit } from "../../../fields/value.ts";

/** The coarser meshes that are drawn in the place of this one from afar. */
export function LevelsOfDetail({ editor, object: mesh }: { editor: EditorWindow; object: Mesh }) {
	const levels = mesh.getLODLevels();
	// Starts switched on if the mesh already has levels. Being separate from the mesh, it can also
	// be on while there are none, which is how the drop area appears for a first level.
	const [state] = useState({ isEnabled: levels.length > 0 });
	const [spacing] = useState(() => new LevelSpacing(mesh));
	const redraw = useRedraw();
	const zone = useDropZone(graphNodeDragType, () => addLevels(editor, mesh));
	// The distance field has `noUndoRedo`, so the finished change is recorded here instead, as one
	// edit. If `finish` returns nothing, no edit is recorded. Recorded values are written back
	// through the same spacing object.
	const finishSpacing = () => {
		const edit = spacing.finish();
		if (edit) {
			recordEdit({ object: mesh, property: "levels" }, ...edit, (written) => spacing.write(written));
		}
	};
	return (
		<EditorInspectorSectionField title="LODs">
			<EditorInspectorSwitchField
				label="Enabled"
				object={state}
				property="isEnabled"
				noUndoRedo
				onChange={(isEnabled) => {
					// Switching on leaves the mesh as it is. Switching off removes the levels, if
					// this render found any.
					if (!isEnabled && levels.length > 0) {
						removeAllLevels(mesh);
					}
					// The switch has changed `state` in place, which React does not notice by
					// itself.
					redraw();
				}}
			/>
			{state.isEnabled && (
				<>
					<EditorInspectorNumberField
						label="Linear Distance"
						tooltip="Defines the distance that separates each LODs"
						object={spacing}
						property="distance"
						step={1}
						noUndoRedo
						onFinishChange={finishSpacing}
					/>
					{levels.map((level) => (
						<Level key={level.mesh?.uniqueId ?? "none"} mesh={level.mesh} onRemove={() => removeLevel(mesh, level.mesh)} />
					))}
					<Searched label="LOD meshes">
						<div
							data-testid="lod-drop"
							className={`rounded-md border border-dashed p-3 text-center text-muted-foreground ${zone.isOver ? "border-ring bg-selection" : ""}`}
							{...zone.handlers}
						>
							Drop LOD meshes here to add them to the list of LODs.
						</div>
					</Searched>
				</>
			)}
		</EditorInspectorSectionField>
	);
}

/** A click on it decides whether the exported scene has the mesh. */
function Level({ mesh, onRemove }: { mesh: Mesh | null; onRemove: () => void }) {
	// The checkbox state is read from the mesh, not kept here, so each change needs a redraw.
	const redraw = useRedraw();
	const name = mesh?.name ?? "Nothing";
	// A level may have no mesh. Its row is then called "Nothing", with an unchecked, disabled
	// checkbox and counts of 0, but it can still be removed.
	const isExported = mesh !== null && isNodeSerializable(mesh);
	return (
		<Searched label={name}>
			<div className="flex items-center gap-2 rounded-md px-1 hover:bg-accent/40">
				<label className="flex min-w-0 flex-1 items-center gap-2">
					<Checkbox
						aria-label={`Export ${name}`}
						checked={isExported}
						disabled={!mesh}
						onCheckedChange={() => {
							setNodeSerializable(mesh!, !isExported); // disabled without one
							tellFollowers(mesh!);
							redraw();
						}}
					/>
					<span className="flex min-w-0 flex-col">
						<span className="truncate">{name}</span>
						<span className="truncate text-sm text-muted-foreground">
							{`${mesh?.getTotalVertices() ?? 0} vertices, ${mesh?.getTotalIndices() ?? 0} indices`}
						</span>
					</span>
				</label>
				<Button variant="ghost" size="icon" aria-label={`Remove ${name}`} onClick={onRemove}>
					<Trash2 className="size-4" />
				</Button>
			</div>
		</Searched>
	);
}
