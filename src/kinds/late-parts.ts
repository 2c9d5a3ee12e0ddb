import type { Node } from "korvale";

/**
 * For what arrives in the scene for a node that was removed while it loaded: it stays out until the node is back, and for
 * good when the node has ended.
 */
export function keepOutUntilBack(node: Node, parts: { leave(): unknown; join(): unknown }): void {
	if (node._isInScene) {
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
