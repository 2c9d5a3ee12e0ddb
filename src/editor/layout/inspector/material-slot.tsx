/*
 * Shows a material within the inspector of its mesh. The tables come from findInspectors, the same
 * lookup that serves selected objects, so a material needs no second description of its fields
 * here. A mesh without a material gets a drop zone and a menu instead, and a material that no
 * table accepts is named by its class.
 */
import type { AbstractMesh, Material } from "korvale";
import { isAsset } from "../../../assets/index.ts";
import { libraryMaterialCommands, materialCommands } from "../../../project/material-commands.ts";
import { isGameRunning } from "../../../tools/activity.ts";
import { Button } from "../../../ui/button.tsx";
import {
	DropdownMenu,
	DropdownMenuContent,
	DropdownMenuItem,
	DropdownMenuSeparator,
	DropdownMenuSub,
	DropdownMenuSubContent,
	DropdownMenuSubTrigger,
	DropdownMenuTrigger,
} from "../../../ui/dropdown-menu.tsx";
import { assetsDragType, useDropZone } from "../../dragged.ts";
import type { EditorWindow } from "../../editor-window.ts";
import { applyMaterialAssetToObject } from "../../edits/apply-material.ts";
import { createMaterial } from "../../edits/create-material.ts";
import { on, type Row } from "../../fields/row-kinds.ts";
import { Rows } from "../../fields/rows.tsx";
import { Searched } from "../../fields/search.ts";
import { EditorInspectorSectionField } from "../../fields/section.tsx";
import { MaterialOwner } from "./material/material-owner.ts";
import { findInspectors } from "./object-inspector.ts";

/** The material of a mesh, shown with the tables that accept it. A mesh without one can get it here. */
export function MaterialSlot({ editor, object: mesh }: { editor: EditorWindow; object: AbstractMesh }) {
	// Read from the mesh on each render, so a material that was added or removed changes the
	// branch when the inspector is next drawn.
	const { material } = mesh;
	if (!material) {
		return <EmptySlot editor={editor} mesh={mesh} />;
	}
	// MaterialRows would show nothing without a table, hence the test before it. MaterialOwner
	// makes the mesh known to the rows inside, which are otherwise given just the material.
	return findInspectors(material).length > 0 ? (
		<MaterialOwner value={mesh}>
			<MaterialRows editor={editor} material={material} />
		</MaterialOwner>
	) : (
		<EditorInspectorSectionField title="Material">
			<p className="text-center text-muted-foreground">Unsupported material type: {material.getClassName()}</p>
		</EditorInspectorSectionField>
	);
}

/** The rows of all matching tables; none for unknown kinds of materials. */
export function MaterialRows({ editor, material }: { editor: EditorWindow; material: Material }) {
	// Several tables may accept one material. Their rows then follow each other in the order in
	// which findInspectors returns them, each bound to this same material.
	const rows = findInspectors(material).map((inspector): Row<object> => on(() => material as never, inspector.rows)); // tested for it
	return <Rows rows={rows} object={material} editor={editor} />;
}

/**
 * Both ways to get a material end at the mesh: a dropped file is applied to it, and a menu command
 * creates one for it. Once the mesh has a material, MaterialSlot no longer draws this slot.
 */
function EmptySlot({ editor, mesh }: { editor: EditorWindow; mesh: AbstractMesh }) {
	const zone = useDropZone(assetsDragType, async (_, dropped) => {
		// Several files can be dropped at once. The first material among them is applied and the
		// rest is ignored: of an image and two materials, the first material is taken. Without any
		// material, nothing happens.
		const path = dropped.find((path) => isAsset(path, "material"));
		if (path) {
			await applyMaterialAssetToObject(editor, mesh, path);
		}
	});
	// Makes the menu item of one command, for the main list as well as for the library. The id is
	// the React key, so it must be unique within its list.
	const offer = ({ id, text, make }: (typeof materialCommands)[number]) => (
		<DropdownMenuItem key={id} onSelect={() => createMaterial(mesh, make)}>
			{text}
		</DropdownMenuItem>
	);
	// While the game is running, the button is disabled. This keeps the whole menu shut, with the
	// library inside it.
	return (
		<EditorInspectorSectionField title="Material">
			<Searched label="Create Material">
				<div
					data-testid="material-drop"
					className={`rounded-md border border-dashed p-3 text-center text-muted-foreground ${zone.isOver ? "border-ring bg-selection" : ""}`}
					{...zone.handlers}
				>
					No material
					<br />
					Drop material file or create material
				</div>
				<DropdownMenu>
					<DropdownMenuTrigger asChild>
						<Button variant="secondary" className="w-full" disabled={isGameRunning()}>
							Create Material
						</Button>
					</DropdownMenuTrigger>
					<DropdownMenuContent>
						{materialCommands.map(offer)}
						<DropdownMenuSeparator />
						<DropdownMenuSub>
							<DropdownMenuSubTrigger>Materials Library</DropdownMenuSubTrigger>
							<DropdownMenuSubContent>{libraryMaterialCommands.map(offer)}</DropdownMenuSubContent>
						</DropdownMenuSub>
					</DropdownMenuContent>
				</DropdownMenu>
			</Searched>
		</EditorInspectorSectionField>
	);
}
