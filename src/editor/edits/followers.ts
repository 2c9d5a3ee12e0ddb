import { followNewShapes } from "../../kinds/mesh/new-shapes.ts";
import { followMaterials } from "../../project/reload/material-copies.ts";
import { completeLinks } from "../../project/reload/scene-links.ts";
import { limitShadowsByRange } from "../../tools/light/shadows.ts";
import { updateIblShadowsRenderPipeline } from "../../tools/rendering/ibl-shadows.ts";
import { drawMenusOnce } from "../../tools/scene/menus.ts";
import { onEditedObservable, onRedoObservable, onUndoObservable } from "../../tools/undoredo.ts";
import type { EditorWindow } from "../editor-window.ts";
import { keepSelectionTogether } from "./select-object.ts";
import { whenFree } from "./when-free.ts";

/** All edits of one frame. */
export interface Edits {
	/** All of them were made where their result is visible already, such as in a field of the inspector. */
	readonly areShown: boolean;
	/** The objects that were changed, added or removed; null if some edit didn't tell. */
	readonly objects: ReadonlySet<object> | null;
}

type Follower = (editor: EditorWindow, edits: Edits) => unknown;

/** Everything that is updated after edits; each entry is named after what it updates. To add one, put it here. */
const followers: Record<string, Follower> = {
	// It would also happen by itself, but a moment later.
	viewport: ({ layout: { preview } }) => preview.engine?.wake(),
	colliders: followNewShapes,
	// The engine updates the shadow maps themselves, but an edit may have added a light.
	shadows: ({ layout: { preview } }) => preview.scene && limitShadowsByRange(preview.scene),
	iblShadows: ({ layout: { preview } }) => preview.scene && updateIblShadowsRenderPipeline(preview.scene),
	links: (editor) => editor.layout.preview.scene && void completeLinks(editor),
	// Linked scenes have copies of the scene's own materials and GUIs.
	linkedMaterials: ({ layout: { preview } }, { objects }) => preview.scene && followMaterials(preview.scene, objects),
	linkedMenus: ({ layout: { preview } }) => preview.scene && drawMenusOnce(preview.scene),
	tree: ({ layout }) => void layout.graph.refresh(),
	selection: (editor, { areShown }) => !areShown && keepSelectionTogether(editor),
	// Its fields show their own edits, and there are hundreds of them.
	inspector: ({ layout }, { areShown }) => !areShown && layout.inspector.refresh(),
	animations: ({ layout }) => layout.animations.refresh(),
	icons: ({ layout }) => layout.preview.icons?.forceUpdate(),
	cameraPreview: ({ layout: { preview } }) => preview.previewCamera && preview.forceUpdate(),
};

/** Notifies the followers of all edits, once per frame. */
export function followEdits(editor: EditorWindow): void {
	let areShown = true;
	let areElsewhere = false;
	let objects: Set<object> | null = new Set();
	let isWaiting = false;

	let isPostponed = false;
	/** The object whose fields are in use may be gone. It stays selected until then, or the next key would mean another one. */
	const showWhenFree = () => {
		isPostponed = true;
		whenFree(editor.layout.inspector, () => {
			isPostponed = false;
			keepSelectionTogether(editor);
			editor.layout.inspector.refresh();
		});
	};

	const tell = () => {
		const edits = { areShown, objects };
		const isDue = areShown && areElsewhere && !isPostponed;
		areShown = true;
		areElsewhere = false;
		objects = new Set();
		isWaiting = false;
		for (const follow of Object.values(followers)) {
			follow(editor, edits);
		}
		if (isDue) {
			showWhenFree();
		}
	};
	const wait = () => {
		if (!isWaiting) {
			isWaiting = true;
			requestAnimationFrame(tell);
		}
	};
	onEditedObservable.add(({ isShown, isFromElsewhere = false, isAside, step }) => {
		if (!isAside) {
			areShown &&= isShown || isFromElsewhere;
			areElsewhere ||= isFromElsewhere;
			objects = objects && step?.objects ? new Set([...objects, ...step.objects]) : null;
			wait();
		}
	});
	// Plug-ins that change the scene in other ways notify these themselves.
	for (const observable of [onUndoObservable, onRedoObservable]) {
		observable.add(() => {
			areShown = false;
			// If the undone step was reported just before, its objects are known.
			objects = isWaiting ? objects : null;
			wait();
		});
	}
}
