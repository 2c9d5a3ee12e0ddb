import type { Scene, Vector3 } from "korvale";
import { useState } from "react";
import { registerUndoRedo } from "../../../../tools/undoredo.ts";
import { useRedraw } from "../../../../ui/use-redraw.ts";
import { EditorInspectorVectorField } from "../../../fields/vector.tsx";

/** The value that the field edits. It starts as a copy of the scene's gravity. */
class EditedGravity {
	readonly gravity: Vector3;
	private readonly _start: Vector3;

	constructor(real: Vector3) {
		this.gravity = real.clone();
		this._start = real.clone();
	}

	/** Something else may have changed it, such as an undo. */
	follow(real: Vector3) {
		if (!this._start.equals(real)) {
			this.reset(real);
		}
	}

	reset(real: Vector3) {
		this._start.copyFrom(real);
		this.gravity.copyFrom(real);
	}
}

/** Applied when an edit is complete, so that bodies don't react during the drag. */
export function GravityField({ object: scene }: { object: Scene }) {
	const engine = scene.getPhysicsEngine()!; // the section shows only with one
	const [edited] = useState(() => new EditedGravity(engine.gravity));
	const redraw = useRedraw();
	edited.follow(engine.gravity);
	const finish = () => {
		const [before, after] = [engine.gravity.clone(), edited.gravity.clone()];
		if (!after.equals(before)) {
			const apply = (gravity: Vector3) => () => engine.setGravity(gravity);
			registerUndoRedo({ objects: [scene], undo: apply(before), redo: apply(after), executeRedo: true });
		}
		edited.reset(engine.gravity);
		redraw();
	};
	return <EditorInspectorVectorField label="Gravity" object={edited} property="gravity" noUndoRedo onFinishChange={finish} />;
}
