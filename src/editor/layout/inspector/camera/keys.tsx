/*
 * Draws the section for the flight keys of a free camera and notes each change as an edit of that
 * camera.
 */
import type { FreeCamera } from "korvale";
import { noteOtherEdit } from "../../../../tools/undoredo.ts";
import { useRedraw } from "../../../../ui/use-redraw.ts";
import { FlightKeyFields } from "../../../fields/flight-keys.tsx";
import { EditorInspectorSectionField } from "../../../fields/section.tsx";

/** The keys with which the camera flies in the game. */
export function CameraKeys({ object: camera }: { object: FreeCamera }) {
	const redraw = useRedraw();
	// The camera stays the same object after a change, so React wouldn't redraw the fields by
	// itself.
	const change = () => {
		noteOtherEdit({ isShown: true, object: camera });
		redraw();
	};
	return (
		<EditorInspectorSectionField title="Keys">
			<FlightKeyFields camera={camera} onChange={change} isDivided />
		</EditorInspectorSectionField>
	);
}
