/*
 * Defines how the editor treats a scene among the assets, from its creation and thumbnail to its
 * menu, dropping and opening. A scene is a folder, so the order of the steps matters: edits are
 * saved before a copy is taken, and a new scene gets its name only when its files are complete.
 * Saves drive the rest: a notice makes the thumbnail look at its picture again, and news from
 * another window updates the links here and may start an export.
 */
import { application, files, paths } from "desktop-shell/page";
import { type PlainRecord, type Scene, Vector3 } from "korvale";
import { useEffect } from "react";
import logo from "../../assets/icon.svg";
import type { EditorWindow } from "../editor/editor-window.ts";
import { createObjects } from "../editor/edits/create-objects.ts";
import { expectArrival } from "../editor/edits/late-arrival.ts";
import type { Editor } from "../editor/main.tsx";
import { openScene } from "../editor/open-scene.ts";
import { getDraftPath } from "../project/drafts.ts";
import { exportSavedScene } from "../project/export/export.ts";
import { createSceneLink } from "../project/load/scene-link.ts";
import { freeNames } from "../project/moves/move-assets.ts";
import { copyScene } from "../project/moves/scene-paths.ts";
import { reloadSceneLinks } from "../project/reload/scene-links.ts";
import { saveProject } from "../project/save/save.ts";
import { writeSceneView } from "../project/scene-view.ts";
import { isPlainName } from "../tools/assets/file-name.ts";
import { listen } from "../tools/listen.ts";
import { onScenePreviewSavedObservable } from "../tools/observables.ts";
import { reasonOf } from "../tools/reason.ts";
import { hasUnsavedEdits } from "../tools/undoredo.ts";
import { openEditorWindow } from "../tools/window-messages.ts";
import { showConfirm, showPrompt, showSaveQuestion } from "../ui/dialog.tsx";
import { useImageUrl } from "../ui/image-url.ts";
import { toast } from "../ui/toaster.tsx";
import type { AssetKind, AssetProps, DropTarget } from "./kind.ts";
import { createAsset, toJson } from "./new-asset.ts";

export const scene: AssetKind = {
	create: [[{ text: "Scene", make: addScene }]],
	Thumbnail: SceneThumbnail,
	async getMenu({ editor, path }) {
		const attributes = await readAttributes(path);
		// Only a real true ticks the entry. A missing file or a text such as "true" doesn't.
		const isLeftOut = attributes["doNotExport"] === true;
		return [
			[
				{ text: "Duplicate", run: () => duplicateScene(editor, path) },
				{ text: "Edit...", run: () => openSceneWindow(editor, path) },
			],
			[
				{
					text: "Do not export",
					isChecked: isLeftOut,
					// The whole file is replaced, so the other attributes are spread in first and
					// the new value comes last to win over the old one.
					run: () => files.write(paths.join(path, "attributes.json"), toJson({ ...attributes, doNotExport: !isLeftOut })),
				},
			],
		];
	},
	drop: dropScene,
	reload: { type: "scene", fromFile: reloadSceneLinks, fromNews: followSavedScene },
	open: (editor, path) => openScene(editor, path),
};

async function dropScene(editor: Editor, path: string, target: DropTarget): Promise<void> {
	// Called before the first wait, so at the moment of the drop, and handed on once the link has
	// loaded.
	const arrival = expectArrival(editor);
	const stopShowing = editor.layout.preview.showInformation(`Linking ${paths.basename(path)}...`);
	try {
		const link = await createSceneLink(editor, path);
		if (link) {
			// Added to the link's own position: a link at (0, 1, 0) that is dropped at (5, 0, 2)
			// ends at (5, 1, 2). Without a point it stays where it was made.
			link.position.addInPlace(target.point ?? Vector3.Zero());
			createObjects(editor, () => [link], arrival, target);
		}
	} catch (error) {
		editor.layout.console.error(`"${path}" can't be linked: ${reasonOf(error)}`);
		toast.error(`"${paths.basename(path)}" can't be linked. See the console.`);
	} finally {
		// Also reached without a link and after a failure, so the information doesn't outlast the
		// attempt.
		stopShowing();
	}
}

/**
 * Returns how many links were updated. The caller in reload.ts notifies the panels only if that is
 * above zero.
 */
async function followSavedScene(editor: EditorWindow, scenePath: string): Promise<number> {
	if (editor.layout.preview.loadedScenePath === scenePath) {
		const name = paths.basename(scenePath);
		toast.warning(`Another window has saved "${name}". A save here will replace what was changed there in the same objects.`, {
			id: `${scenePath} was saved elsewhere`,
			// The user is probably looking at the other window now.
			duration: Number.POSITIVE_INFINITY,
			closeButton: true,
		});
	}
	// Done for the open scene too, after its warning. If this rejects, nothing is exported and
	// followOtherWindows writes the reason to the console.
	const count = await reloadSceneLinks(editor, scenePath);
	if (count > 0 && !hasUnsavedEdits()) {
		// The game of a project that runs beside the editor shows what this scene links.
		exportSavedScene(editor);
	}
	return count;
}

/** A second editor on this scene alone. */
function openSceneWindow({ state, path: appPath }: Editor, scenePath: string): void {
	openEditorWindow("scene", { appPath: appPath!, scenePath, projectPath: state.projectPath! }); // the viewport waited for the one, the browser for the other
}

/** What the project stores about a scene beside its content. Saves leave it alone. */
async function readAttributes(scenePath: string): Promise<PlainRecord> {
	const path = paths.join(scenePath, "attributes.json");
	// A scene without this file is normal and has no attributes.
	return (await files.exists(path)) ? files.readJson<PlainRecord>(path) : {};
}

/** The preview image that the last save took. */
function SceneThumbnail({ path }: AssetProps) {
	const { url, check } = useImageUrl(paths.join(path, "preview.png"));
	// A save keeps the path of the picture, so only this notice tells that its content is new. It
	// comes for other scenes too, hence the comparison, and also from other windows by way of
	// reload.ts. What listen returns is the cleanup of the effect.
	useEffect(() => listen(onScenePreviewSavedObservable, (scenePath) => scenePath === path && void check()), [path, check]);
	if (url) {
		return (
			<img
				src={url}
				alt=""
				draggable={false}
				className="size-full rounded-lg object-cover outline-2 outline-purple-500 -outline-offset-2"
			/>
		);
	}
	return <img src={logo} alt="" draggable={false} className="m-auto size-16" />;
}

async function duplicateScene(editor: Editor, path: string): Promise<void> {
	// Only the open scene can differ from its files, which are what gets copied.
	if (path === editor.layout.preview.loadedScenePath && hasUnsavedEdits()) {
		const isSaving = await showSaveQuestion(
			"Save before it is duplicated?",
			"The copy won't have what you have edited since the last save.",
		);
		// Null stops without a copy. After a save that didn't work there is none either, since it
		// would lack the edits that the user wanted in it.
		if (isSaving === null || (isSaving && !(await saveProject(editor)))) {
			return;
		}
	}
	const name = path.replace(/\.scene$/i, "");
	let copy = "";
	// For "main.scene" this tries "main 1.scene", then "main 2.scene", and takes the first that is
	// free, so gaps are filled. A copy of "main 1.scene" becomes "main 1 1.scene". The empty text
	// only lets the first round start.
	for (let number = 1; !copy || (await files.exists(copy)); number++) {
		copy = `${name} ${number}.scene`;
	}
	const projectFolder = paths.dirname(editor.state.projectPath!);
	await freeNames(editor, [paths.relative(projectFolder, copy)]);
	await copyScene(projectFolder, path, copy);
	// Refreshed first, so that the list can hold the copy when it is selected.
	await editor.layout.assets.refresh();
	editor.layout.assets.setSelectedFile(copy);
}

/** Creates an empty scene folder. When it is opened, the loader adds a first box, ground and sun. */
async function addScene(editor: Editor, folder: string): Promise<void> {
	const name = (await showPrompt("Scene Name", "Enter the name of the new scene", "New Scene"))?.trim();
	// A dismissed prompt and a name of mere blanks both end here without a message, while an
	// invalid name throws before anything is written.
	if (!name) {
		return;
	}
	if (!isPlainName(name)) {
		throw new Error(`"${name}" is not a valid folder name`);
	}
	const path = await createAsset(editor, folder, name, "scene", async (path) => {
		// The new scene starts with the fog and the camera of the one in the viewport, if there
		// are any.
		const { scene, camera } = editor.layout.preview;
		const configuration = toJson({
			newScene: true,
			metadata: {},
			environment: { environmentIntensity: 1 },
			fog: scene && describeFog(scene),
			editorCamera: camera?.serialize(),
		});
		// The assets browser shows the folder as soon as it has its name, with the picture that is in it by then.
		const draft = getDraftPath(path);
		await files.createFolder(draft);
		await files.write(paths.join(draft, "config.json"), configuration);
		const image = await files.read(paths.join(application.folder, "assets/new-scene-preview.png"));
		await files.write(paths.join(draft, "preview.png"), image);
		// A deleted scene may have had this name.
		await writeSceneView(paths.dirname(editor.state.projectPath!), path, null);
		// Has to stay last: if a step above fails, no half-made scene stands under the final name.
		await files.rename(draft, path);
	});
	if (await showConfirm("Open New Scene", "Do you want to open the new scene now?", { isHarmless: true })) {
		await openScene(editor, path, { isNew: true });
	}
}

function describeFog({ fogEnabled, fogMode, fogStart, fogEnd, fogDensity, fogColor }: Scene) {
	// The color is stored as a plain list of numbers instead of an object of the engine.
	return { fogEnabled, fogMode, fogStart, fogEnd, fogDensity, fogColor: fogColor.asArray() };
}
