/*
 * Draws the switch by which a point or spot light enters or leaves the clustered container. The
 * current state is computed on each render and given to the field in a temporary object, so a
 * write to that object doesn't reach the light. The change itself is made by setClustered in
 * onChange.
 */
import type { PointLight, SpotLight } from "korvale";
import { canBeClustered, isClusteredLight } from "../../../../tools/light/cluster.ts";
import type { EditorWindow } from "../../../editor-window.ts";
import { setClustered } from "../../../edits/set-clustered.ts";
import { EditorInspectorSwitchField } from "../../../fields/switch.tsx";

const refusal = "Clustered lighting is not supported for this light. Please remove shadows and textures applied by this light";

/** Moves the light into the container of lights that are drawn together, and out of it. */
export function ClusterSwitch({ editor, object: light }: { editor: EditorWindow; object: PointLight | SpotLight }) {
	// One check both disables the switch and brings up the tooltip, so the reason is there exactly
	// while the switch is locked.
	const isRefused = !canBeClustered(light);
	return (
		<EditorInspectorSwitchField
			label="Is Clustered Lighting Enabled"
			object={{ isClustered: isClusteredLight(light, editor) }}
			property="isClustered"
			noUndoRedo
			disabled={isRefused}
			tooltip={isRefused ? refusal : undefined}
			onChange={(isClustered) => setClustered(editor, light, isClustered)}
		/>
	);
}
