/*
 * Sorts files dropped on the viewport by extension. Models, scenes and GUI files are loaded and
 * then handed to createObjects as new objects; all others are applied together to the mesh that
 * was hit, or to the scene if there was none. Each loader runs on its own, and creates objects
 * only once its file has been read.
 */
import { paths, system } from "desktop-shell/page";
import { type AssetContainer, type Node, Vector3 } from "korvale";
import { toast } from "sonner";
import { applyImportedGuiFile } from "../../../../project/load/gui.ts";
import { createSceneLink } from "../../../../project/load/scene-link.ts";
import { convertedExtensions } from "../../../../tools/model-converter/convert.ts";
import { reasonOf } from "../../../../tools/reason.ts";
import { isUndoRedoEnabled } from "../../../../tools/undoredo.ts";
import { applyAssets } from "../../../edits/apply-assets.ts";
import { createObjects } from "../../../edits/create-objects.ts";
import type { Editor } from "../../../main.tsx";
import { tellFailure } from "../../../tell-failure.ts";
import type { DropPlace } from "./drops.ts";

const modelExtensions: readonly string[] = [".glb", ".gltf", ".obj", ".korvale", ".ply", ".splat", ".spz", ".sog", ...convertedExtensions];

type DropAsset = (editor: Editor, path: string, place: DropPlace, isRemote: boolean) => unknown;

/** Files that come into the scene where they are dropped. */
const drops: { extensions: readonly string[]; drop: DropAsset }[] = [
	{ extensions: modelExtensions, drop: dropModel },
	{ extensions: [".scene"], drop: dropScene },
	{ extensions: [".gui"], drop: dropGui },
];

/** Other files do something to the mesh there, or to the scene. `isRemote`: the converter service reads the models. */
export function dropAssets(editor: Editor, files: readonly string[], place: DropPlace, isRemote: boolean): void {
	// Undo being off is the sign of a running game. An empty drop passes without a beep.
	if (files.length > 0 && !isUndoRedoEnabled()) {
		system.beep(); // a game runs
		return;
	}
	// Extensions are compared in lower case, so "Car.GLB" is found as ".glb". To bring in another
	// kind of file, add it to the table above, or it ends up in applyAssets.
	const find = (path: string) => drops.find(({ extensions }) => extensions.includes(paths.extname(path).toLowerCase()));
	for (const path of files) {
		// Not awaited: several files load side by side, and each appears when it is ready,
		// whatever their order in the drop.
		void find(path)?.drop(editor, path, place, isRemote);
	}
	applyAssets(
		editor,
		place.mesh ?? editor.layout.preview.scene,
		files.filter((path) => !find(path)),
	);
}

/** Its topmost objects: what is below them goes along. */
function listRoots({ meshes, transformNodes, lights, cameras }: AssetContainer): Node[] {
	// Moving a child as well as its parent would shift it twice.
	return [...meshes, ...transformNodes, ...lights, ...cameras].filter(({ parent }) => parent === null);
}

/**
 * Takes no place, since a GUI isn't put at a point of the scene.
 */
async function dropGui(editor: Editor, path: string): Promise<void> {
	try {
		const gui = await applyImportedGuiFile(editor, path);
		if (gui) {
			createObjects(editor, () => [gui]);
		}
	} catch (error) {
		tellFailure(editor, error, `"${paths.basename(path)}" can't be shown: `);
	}
}

async function dropScene(editor: Editor, path: string, { point }: DropPlace): Promise<void> {
	const stopShowing = editor.layout.preview.showInformation(`Linking ${paths.basename(path)}...`);
	try {
		const link = await createSceneLink(editor, path);
		if (link) {
			// Added to the link's own position instead of replacing it; without a point, the link
			// stays where it was loaded.
			link.position.addInPlace(point ?? Vector3.Zero());
			createObjects(editor, () => [link]);
		}
	} catch (error) {
		editor.layout.console.error(`"${path}" can't be linked: ${reasonOf(error)}`);
		toast.error(`"${paths.basename(path)}" can't be linked. See the console.`);
	} finally {
		// Runs after success, failure and an empty result alike, or the message would stay in the
		// viewport.
		stopShowing();
	}
}

async function dropModel(editor: Editor, path: string, { point }: DropPlace, isRemote: boolean): Promise<void> {
	const loaded = await editor.layout.preview.importSceneFile(path, isRemote);
	const roots = loaded ? listRoots(loaded) : [];
	for (const root of roots) {
		// Not every light has a position. The point is an offset: a root at (0, 5, 0) dropped at
		// (100, 0, 20) goes to (100, 5, 20), so the roots keep their distances from each other.
		if (point && "position" in root && root.position instanceof Vector3) {
			root.position.addInPlace(point);
		}
	}
	// One call for all roots, and none if the import gave nothing.
	if (roots.length > 0) {
		createObjects(editor, () => roots);
	}
}
