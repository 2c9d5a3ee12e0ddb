import { Camera } from "korvale";

export type View = Pick<Camera, "mode" | "orthoLeft" | "orthoRight" | "orthoTop" | "orthoBottom">;

/** The projection mode of a camera together with its bounds as a single value, so that undo restores both. */
export class CameraView {
	constructor(private readonly _camera: Camera) {}

	get view(): View {
		const { mode, orthoLeft, orthoRight, orthoTop, orthoBottom } = this._camera;
		return { mode, orthoLeft, orthoRight, orthoTop, orthoBottom };
	}

	set view(view: View) {
		Object.assign(this._camera, view);
	}

	/** Bounds that haven't been set start with the present view. */
	withMode(mode: number): View {
		const { view } = this;
		if (mode === Camera.ORTHOGRAPHIC_CAMERA) {
			const engine = this._camera.getScene().getEngine();
			const [x, y] = [engine.getRenderWidth() / 2, engine.getRenderHeight() / 2];
			view.orthoLeft ??= -x;
			view.orthoRight ??= x;
			view.orthoTop ??= y;
			view.orthoBottom ??= -y;
		}
		return { ...view, mode };
	}
}
