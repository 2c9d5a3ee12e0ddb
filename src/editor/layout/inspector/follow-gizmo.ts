import { useEffect } from "react";
import { onGizmoNodeChangedObservable } from "../../../tools/observables.ts";
import type { Editor } from "../../main.tsx";

/** Shows the values that the gizmo left on the inspected object. */
export function useGizmoChanges(editor: Editor, object: object): void {
	useEffect(() => {
		const observer = onGizmoNodeChangedObservable.add((node) => node === object && editor.layout.inspector.refresh());
		return () => void onGizmoNodeChangedObservable.remove(observer);
	}, [editor, object]);
}
