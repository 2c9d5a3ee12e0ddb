import { followMaterials } from "../../project/reload/material-copies.ts";
import { completeLinks } from "../../project/reload/scene-links.ts";
import { limitShadowsByRange } from "../../tools/light/shadows.ts";
import { updateIblShadowsRenderPipeline } from "../../tools/rendering/ibl-shadows.ts";
import { drawMenusOnce } from "../../tools/scene/menus.ts";
import { onEditedObservable, onRedoObservable, onUndoObservable } from "../../tools/undoredo.ts";
import type { EditorWindow } from "../editor-window.ts";
import { keepSelectionTogether } from "./select-object.ts";

/** All edits of one frame. */
export interface Edits {
	/** Each was made in the place where it shows, such as a field of the inspector. */
	readonly areShown: boolean;
	/** What they changed, brought or took away; null when somebody hasn't said it. */
	readonly objects: ReadonlySet<object> | null;
}

type Follower = (editor: EditorWindow, edits: Edits) => unknown;

/** The observers of edits. Each brings up to date what it is named after. To add one, put it in here. */
const followers: Record<string, Follower> = {
	// It would show by itself, a moment later.
	viewport: ({ layout: { preview } }) => preview.engine?.wake(),
	// The maps themselves are kept current by the engine, but an edit may have brought a light.
	shadows: ({ layout: { preview } }) => preview.scene && limitShadowsByRange(preview.scene),
	iblShadows: ({ layout: { preview } }) => preview.scene && updateIblShadowsRenderPipeline(preview.scene),
	links: (editor) => editor.layout.preview.scene && void completeLinks(editor),
	// Linked scenes have copies of materials and menus of the scene itself.
	linkedMaterials: ({ layout: { preview } }, { objects }) => preview.scene && void followMaterials(preview.scene, objects),
	linkedMenus: ({ layout: { preview } }) => preview.scene && drawMenusOnce(preview.scene),
	tree: ({ layout }) => void layout.graph.refresh(),
	selection: (editor, { areShown }) => !areShown && keepSelectionTogether(editor),
	// Drawn anew, it would take the keys from the field that is being left for the next one.
	inspector: ({ layout }, { areShown }) => !areShown && layout.inspector.refresh(),
	animations: ({ layout }) => layout.animations.refresh(),
	icons: ({ layout }) => layout.preview.icons?.forceUpdate(),
	cameraPreview: ({ layout: { preview } }) => preview.previewCamera && preview.forceUpdate(),
};

/** Lets the followers hear of the edits, once a frame. */
export function followEdits(editor: EditorWindow): void {
	let areShown = true;
	let objects: Set<object> | null = new Set();
	let isWaiting = false;

	const tell = () => {
		const edits = { areShown, objects };
		areShown = true;
		objects = new Set();
		isWaiting = false;
		for (const follow of Object.values(followers)) {
			follow(editor, edits);
		}
	};
	const wait = () => {
		if (!isWaiting) {
			isWaiting = true;
			requestAnimationFrame(tell);
		}
	};
	onEditedObservable.add(({ isShown, isAside, step }) => {
		if (!isAside) {
			areShown &&= isShown;
			objects = objects && step?.objects ? new Set([...objects, ...step.objects]) : null;
			wait();
		}
	});
	// Plug-ins that change the scene in other ways notify these themselves.
	for (const observable of [onUndoObservable, onRedoObservable]) {
		observable.add(() => {
			areShown = false;
			// After a step of the history its objects are known.
			objects = isWaiting ? objects : null;
			wait();
		});
	}
}
