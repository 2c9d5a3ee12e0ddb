import type { Material, Mesh, MultiMaterial, PickingInfo } from "korvale";
import { isAsset } from "../../../../assets/index.ts";
import { Table, TableBody, TableCaption, TableCell, TableRow } from "../../../../ui/table.tsx";
import { useRedraw } from "../../../../ui/use-redraw.ts";
import { assetsDragType, useDropZone } from "../../../dragged.ts";
import type { EditorWindow } from "../../../editor-window.ts";
import { applyMaterialAssetToPart } from "../../../edits/apply-material.ts";
import { Searched } from "../../../fields/search.ts";
import { EditorInspectorSectionField } from "../../../fields/section.tsx";
import { MaterialRows } from "../material-slot.tsx";
import { MaterialOwner } from "./material-owner.ts";

/** For each multi-material: the selected part, and the click that has selected it. */
const chosen = new WeakMap<MultiMaterial, { part: number; click: PickingInfo | null }>();

/** A click on a mesh selects the part that was hit. Otherwise the selection is kept, even when the panel is rebuilt. */
function getChosenPart(material: MultiMaterial, click: PickingInfo | null | undefined): number {
	const known = chosen.get(material);
	if (click && click !== known?.click && click.pickedMesh?.material === material) {
		const part = (click.pickedMesh as Mesh).subMeshes[click.subMeshId]?.materialIndex ?? 0;
		chosen.set(material, { part, click });
		return part;
	}
	return known?.part ?? 0;
}

/** The materials of a mesh's parts. The selected one is edited below the list, and files can be dropped on each. */
export function MaterialParts({ editor, object: whole }: { editor: EditorWindow; object: MultiMaterial }) {
	const redraw = useRedraw();
	const chosenPart = getChosenPart(whole, editor.layout.preview.lastPickingInfo);
	const material = whole.subMaterials[chosenPart];
	const choose = (part: number) => {
		chosen.set(whole, { part, click: editor.layout.preview.lastPickingInfo ?? null });
		redraw();
	};
	return (
		<>
			<EditorInspectorSectionField title="Multi Material">
				<Searched label={whole.subMaterials.map(describePart).join(" ")}>
					<Table>
						<TableCaption>Select the material to edit.</TableCaption>
						<TableBody>
							{whole.subMaterials.map((material, part) => (
								<Part
									// biome-ignore lint/suspicious/noArrayIndexKey: only the index tells them apart, one material may stand in several
									key={part}
									part={part}
									material={material}
									isChosen={part === chosenPart}
									onChoose={() => choose(part)}
									onDrop={(path) => void applyMaterialAssetToPart(editor, whole, part, path)}
								/>
							))}
						</TableBody>
					</Table>
				</Searched>
			</EditorInspectorSectionField>
			{material ? (
				<MaterialOwner value={null}>
					<MaterialRows key={material.uniqueId} editor={editor} material={material} />
				</MaterialOwner>
			) : (
				<p className="text-center text-muted-foreground">No material</p>
			)}
		</>
	);
}

const describePart = (material: Material | null) => (material ? material.name || material.getClassName() : "None");

interface PartProps {
	part: number;
	material: Material | null;
	isChosen: boolean;
	onChoose: () => void;
	onDrop: (path: string) => void;
}

function Part({ part, material, isChosen, onChoose, onDrop }: PartProps) {
	const zone = useDropZone(assetsDragType, (path) => isAsset(path, "material") && onDrop(path));
	return (
		<TableRow
			aria-selected={isChosen}
			data-state={isChosen ? "selected" : undefined}
			className={zone.isOver ? "outline-1 outline-ring" : ""}
			onClick={onChoose}
			{...zone.handlers}
		>
			<TableCell className="w-8 text-muted-foreground">{part}</TableCell>
			<TableCell>
				<button type="button" className="w-full text-left">
					{describePart(material)}
				</button>
			</TableCell>
		</TableRow>
	);
}
