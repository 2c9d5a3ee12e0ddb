/*
 * Shows a notice while several objects are selected and the inspector's object is one of them, and
 * follows each change of the selection.
 */
import { useSyncExternalStore } from "react";
import { listen } from "../../../tools/listen.ts";
import { onSelectionChangedObservable } from "../../../tools/observables.ts";
import { Badge } from "../../../ui/badge.tsx";
import type { Editor } from "../../main.tsx";

const followSelection = (redraw: () => void) => listen(onSelectionChangedObservable, redraw);

/** Of several selected objects, the inspector shows only one. */
export function SelectionNotice({ editor, object }: { editor: Editor; object: object }) {
	// The result is a string or false, which React compares by value. A new object at each call
	// would look like a change every time.
	const text = useSyncExternalStore(followSelection, () => {
		const selected = editor.layout.graph.getSelectedNodes();
		// If the inspector's object isn't selected, the length is 0 and no notice appears.
		const { length } = selected.some(({ nodeData }) => nodeData === object) ? selected : []; // it may also show a file
		const { name = "the scene" } = object as { name?: string };
		return length > 1 && `${length} selected. Fields and gizmo change only ${name}.`;
	});
	return (
		text && (
			<Badge variant="secondary" className="wrap-anywhere w-full justify-center rounded-lg text-center">
				{text}
			</Badge>
		)
	);
}
