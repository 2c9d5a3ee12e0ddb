import { createSceneEditor, type SceneEditor } from "./scene-editor.ts";

export interface SelectingEditor extends SceneEditor {
	select(...objects: unknown[]): void;
}

/** An editor window as far as edits of the scene tree need it: the tree has only a selection. */
export function createSelectingEditor(): SelectingEditor {
	const window = createSceneEditor();
	const { preview, graph, inspector } = window.editor.layout;
	let selected: unknown[] = [];
	Object.assign(preview, { switchToCamera() {}, setCameraPreviewActive() {}, previewCamera: null });
	Object.assign(graph, {
		getSelectedNodes: () => selected.map((nodeData) => ({ nodeData })),
		isNodeSelected: (node: unknown) => selected.includes(node),
	});
	Object.assign(inspector, { refresh() {} });
	return {
		...window,
		select: (...objects) => {
			selected = objects;
		},
	};
}
