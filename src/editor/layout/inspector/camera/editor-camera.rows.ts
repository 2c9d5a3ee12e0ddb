/*
 * Lists the fields for the camera of the editor itself: speed, field of view, pan sensitivity, and
 * a button that opens the preferences for its keys. Unlike the inspectors for free and arc-rotate
 * cameras, it has no rows for name, transforms, scripts or custom metadata. Pan sensitivity is
 * limited to 0.1 to 50, so the field can't set it to zero.
 */
import { isEditorCamera } from "../../../../tools/guards/nodes.ts";
import type { EditorCamera } from "../../../nodes/camera.ts";
import type { ObjectInspector } from "../object-inspector.ts";
import { titleRow, viewSection } from "./common-rows.tsx";

const panTooltip = "Controls how responsive the camera panning is. Higher values make panning more sensitive.";

/** The camera with which the user flies through the edited scene. */
export const inspector: ObjectInspector<EditorCamera> = {
	accepts: isEditorCamera,
	rows: [
		titleRow("Editor Camera"),
		{ kind: "section", title: "Common", rows: [{ kind: "number", label: "Speed", property: "speed" }] },
		viewSection,
		{
			kind: "section",
			title: "Controls",
			rows: [
				{
					kind: "number",
					label: "Pan Sensitivity",
					property: "panSensitivityMultiplier",
					isAside: true, // a preference
					tooltip: panTooltip,
					min: 0.1,
					max: 50,
					step: 0.5,
				},
			],
		},
		{
			kind: "section",
			title: "Keys",
			rows: [
				{
					kind: "buttons",
					buttons: [{ text: "Configure in preferences...", run: (_camera, editor) => editor.setState({ editPreferences: true }) }],
				},
			],
		},
	],
};
