import type { Camera, Node, Scene } from "korvale";
import { films } from "../cinematic/films.ts";

const moving = /^(position|rotation|target|alpha|beta|radius)/;

function isMovedByFilm(camera: Camera): boolean {
	const running = camera.getScene().animationGroups.filter((group) => films.has(group) && group.isStarted);
	const moved: object[] = [];
	for (let node: Node | null = running.length > 0 ? camera : null; node; node = node.parent) {
		moved.push(node);
	}
	return running.some((film) =>
		film.targetedAnimations.some(({ animation, target }) => moved.includes(target) && moving.test(animation.targetProperty)),
	);
}

/**
 * Lets the player control the active camera, and in its place each one that is active later, until a script calls `detachControl()`.
 * While a film moves the camera, the player can't.
 */
export function giveControls(scene: Scene, noPreventDefault: boolean): void {
	let controlled = scene.activeCamera;
	controlled?.attachControl(noPreventDefault);
	let isWanted = true;
	let filmed: Camera | null = null;
	scene.onBeforeAnimationsObservable.add(() => {
		const { activeCamera } = scene;
		if (controlled && !controlled.isDisposed()) {
			isWanted = controlled.isAttached;
		}
		if (activeCamera && activeCamera !== controlled) {
			if (isWanted) {
				controlled?.detachControl();
				activeCamera.attachControl(noPreventDefault);
			}
			controlled = activeCamera;
		}
		const nowFilmed = controlled && isMovedByFilm(controlled) ? controlled : null;
		if (nowFilmed !== filmed) {
			// Only the inputs: the camera itself still knows whether a script wants it to be controlled.
			if (filmed?.isAttached) {
				filmed.inputs.attachElement();
			}
			nowFilmed?.inputs.detachElement();
			filmed = nowFilmed;
		}
	});
}
