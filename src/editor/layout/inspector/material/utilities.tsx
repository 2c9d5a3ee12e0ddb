/*
 * Draws the export and remove buttons below a material. Export asks for a path, lets
 * `exportMaterial` write the file and consult the user through two callbacks, then reloads the
 * asset if asked to. Remove works on the mesh supplied by the surrounding owner context and goes
 * through `runEdit`, so it can be undone.
 */
import { paths } from "desktop-shell/page";
import type { AbstractMesh, Material } from "korvale";
import { reloadAsset } from "../../../../assets/reload.ts";
import { exportMaterial } from "../../../../project/export-material.ts";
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
	// Without an owner there is nothing to take the material off, and "Remove" is left out.
	// `MaterialParts` sets the owner to null for the parts of a multi-material.
	const mesh = useMaterialOwner();
	return (
		<Searched label="Export... Remove">
			<div className="flex gap-2">
				<Button variant="secondary" className="min-w-0 flex-1" onClick={() => void askForFile(editor, material)}>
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

async function askForFile(editor: EditorWindow, material: Material): Promise<void> {
	const root = getProjectAssetsRootUrl();
	const path = saveSingleFileDialog({
		title: "Export Material",
		filters: [{ name: "Material File", extensions: ["material"] }],
		defaultPath: root ? paths.join(root, "assets") : undefined,
	});
	// No path means that no file was chosen, so the export ends without a message.
	if (!path) {
		return;
	}
	// Read before the first await, so a scene loaded while a question is open does not change the
	// path passed on.
	const [name, scenePath] = [paths.basename(path), editor.layout.preview.loadedScenePath];
	const askToGoOn = (formerPath: string) => {
		const former = paths.basename(formerPath);
		const question = `"${material.name}" has changed since "${former}" was written. One of the two files follows this scene from now on.`;
		return showConfirm("Which file follows the scene?", question, { cancelText: `Still "${former}"`, confirmText: `"${name}"` });
	};
	// Both buttons are real choices here: the cancel button stands for "Only the file".
	const askToReplace = () => {
		const question = `All that wears the former "${name}" gets the look of "${material.name}", in this scene and in others.`;
		return showConfirm("Replace the material everywhere?", question, { cancelText: "Only the file", confirmText: "Everywhere" });
	};
	try {
		// A true result calls for the reload; a false one still counts as success and gets the
		// toast below.
		if (await exportMaterial(material, path, root, scenePath, { askToGoOn, askToReplace })) {
			await reloadAsset(editor, path);
		}
		toast.success("Material exported successfully!");
	} catch (error) {
		// Covers the reload as well as the export, since both are awaited in the same block.
		tellFailure(editor, error, `"${name}" could not be written: `);
	}
}

/** The scene keeps the material. */
async function takeOff(mesh: AbstractMesh): Promise<void> {
	if (!(await showConfirm("Remove Material", "Are you sure you want to remove this material?"))) {
		return;
	}
	// Taken before the edit runs, because the mesh no longer has the material afterwards and undo
	// needs it.
	const { material } = mesh;
	runEdit({ objects: [mesh], redo: () => assignMaterial(mesh, null), undo: () => assignMaterial(mesh, material) });
}
