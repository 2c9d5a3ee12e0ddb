/*
 * Shows as a switch whether a mesh casts shadows; the switch edits a throwaway object, and
 * onChange carries the value to the mesh.
 */
import type { AbstractMesh } from "korvale";
import { castsShadows, setCastsShadows } from "../../../edits/cast-shadows.ts";
import { EditorInspectorSwitchField } from "../../../fields/switch.tsx";

export const CastShadows = ({ object: mesh }: { object: AbstractMesh }) => (
	<EditorInspectorSwitchField
		label="Cast Shadows"
		object={{ isOn: castsShadows(mesh) }}
		property="isOn"
		noUndoRedo
		onChange={(isOn) => setCastsShadows(mesh, isOn)}
	/>
);
