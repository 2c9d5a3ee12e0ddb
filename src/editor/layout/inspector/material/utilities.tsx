import { files, paths } from "desktop-shell/page";
import type { AbstractMesh, Material, PlainRecord } from "korvale";
import { reloadAsset } from "../../../../assets/reload.ts";
import { toTextAsRead } from "../../../../kinds/files/unread-values.ts";
import { AssetCopier } from "../../../../project/asset-copier.ts";
import { rememberMaterial, toMaterialText } from "../../../../project/material-files.ts";
import { saveSingleFileDialog } from "../../../../tools/dialog.ts";
import { getProjectAssetsRootUrl } from "../../../../tools/project-configuration.ts";
import { Button } from "../../../../ui/button.tsx";
import { showConfirm } from "../../../../ui/dialog.tsx";
import { toast } from "../../../../ui/toaster.tsx";
import type { EditorWindow } from "../../../editor-window.ts";
import { assignMaterial } from "../../../edits/assign-material.ts";
import { runEdit } from "../../../edits/edit.ts";
import { Searched } from "../../../fields/search.ts";
import { tellFailure } from "../../../tell-failure.ts";
import { useMaterialOwner } from "./material-owner.ts";

/** Writes a material into a file of its own, and takes it off its mesh. */
export function MaterialUtilities({ editor, object: material }: { editor: EditorWindow; object: Material }) {
	const mesh = useMaterialOwner();
	return (
		<Searched label="Export... Remove">
			<div className="flex gap-2">
				<Button variant="secondary" className="min-w-0 flex-1" onClick={() => void exportMaterial(editor, material)}>
					Export...
				</Button>
				{mesh && (
					<Button variant="secondary" className="min-w-0 flex-1" onClick={() => void takeOff(mesh)}>
						Remove
					</Button>
				)}
			</div>
		</Searched>
	);
}

async function exportMaterial(editor: EditorWindow, material: Material): Promise<void> {
	const record: PlainRecord = JSON.parse(toMaterialText(material));
	const root = getProjectAssetsRootUrl();
	const path = saveSingleFileDialog({
		title: "Export Material",
		filters: [{ name: "Material File", extensions: ["material"] }],
		defaultPath: root ? paths.join(root, "assets") : undefined,
	});
	if (!path) {
		return;
	}
	try {
		// If the material has a file already, that keeps its id: of two files with the same id, the scene would only use one.
		const own = root ? await new AssetCopier(root).separateRecord(record, path) : record;
		const isInProject = root && paths.isInside(root, path);
		await files.write(path, `${toTextAsRead(isInProject ? own : record, "    ")}\n`);
		if (own === record) {
			rememberMaterial(material, record);
		} else if (isInProject) {
			await reloadAsset(editor, path);
		}
		toast.success("Material exported successfully!");
	} catch (error) {
		tellFailure(editor, error, `"${paths.basename(path)}" could not be written: `);
	}
}

/** The scene keeps the material. */
async function takeOff(mesh: AbstractMesh): Promise<void> {
	if (!(await showConfirm("Remove Material", "Are you sure you want to remove this material?"))) {
		return;
	}
	const { material } = mesh;
	runEdit({ objects: [mesh], redo: () => assignMaterial(mesh, null), undo: () => assignMaterial(mesh, material) });
}
