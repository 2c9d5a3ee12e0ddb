import type { Node } from "korvale";

/**
 * For parts of a node that finish loading later. If the node was removed from the scene meanwhile, they stay out until an undo
 * brings it back, and for good once it is disposed.
 */
export function joinWith(node: Node, parts: { leave(): unknown; join(): unknown }): void {
	if (node._isInScene) {
		parts.join();
		return;
	}
	parts.leave();
	const { onBeforeRenderObservable: frames } = node.getScene();
	const observer = frames.add(() => {
		if (node._isInScene || node.isDisposed()) {
			frames.remove(observer);
		}
		if (node._isInScene) {
			parts.join();
		}
	});
}
