import { completeLinks } from "../../project/reload/scene-links.ts";
import { limitShadowsByRange } from "../../tools/light/shadows.ts";
import { updateIblShadowsRenderPipeline } from "../../tools/rendering/ibl-shadows.ts";
import { onEditedObservable, onRedoObservable, onUndoObservable } from "../../tools/undoredo.ts";
import type { EditorWindow } from "../editor-window.ts";
import { keepSelectionTogether } from "./select-object.ts";

/** All edits of one frame. */
export interface Edits {
	/** Each was made in the place where it shows, such as a field of the inspector. */
	readonly areShown: boolean;
}

type Follower = (editor: EditorWindow, edits: Edits) => unknown;

/** Each brings up to date what it is named after. To add one, put it in here. */
const followers: Record<string, Follower> = {
	// It would show by itself, a moment later.
	viewport: ({ layout: { preview } }) => preview.engine?.wake(),
	// The maps themselves are kept current by the engine, but an edit may have brought a light.
	shadows: ({ layout: { preview } }) => preview.scene && limitShadowsByRange(preview.scene),
	surroundingsShadows: ({ layout: { preview } }) => preview.scene && updateIblShadowsRenderPipeline(preview.scene),
	links: (editor) => editor.layout.preview.scene && void completeLinks(editor),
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
	let isWaiting = false;

	const tell = () => {
		const edits = { areShown };
		areShown = true;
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
	onEditedObservable.add(({ isShown, isAside }) => {
		if (!isAside) {
			areShown &&= isShown;
			wait();
		}
	});
	// Plug-ins that change the scene by other ways notify these themselves.
	for (const observable of [onUndoObservable, onRedoObservable]) {
		observable.add(() => {
			areShown = false;
			wait();
		});
	}
}
