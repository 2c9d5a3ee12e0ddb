import type { Scene } from "korvale";

/**
 * A game begins in the scene that was loaded for it, but its scripts may open the next one, which they draw themselves. Tells which
 * one its player sees from then on. The result ends that.
 */
export function followVisibleScene(first: Scene, show: (scene: Scene) => void): () => void {
	const engine = first.getEngine();
	const known = new Set([first]);
	let visible = first;
	let drawn = first;
	const watch = (scene: Scene) =>
		scene.onAfterRenderObservable.add(() => {
			// Others lie over the view, such as a menu in a scene of its own.
			drawn = scene.autoClear ? scene : drawn;
		});
	watch(first);
	const observer = engine.onEndFrameObservable.add(() => {
		for (const scene of engine.scenes.filter((scene) => !known.has(scene))) {
			known.add(scene);
			watch(scene);
		}
		if (drawn !== visible) {
			visible = drawn;
			show(visible);
		}
	});
	return () => void engine.onEndFrameObservable.remove(observer);
}
