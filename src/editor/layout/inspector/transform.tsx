/*
 * Renders the fields of a transform node or a scene link as a React component. Each render first
 * makes sure that the node has metadata, then binds the name and transforms to the node and the
 * static switch to that metadata. The guard and the rotation helper hang on the component function
 * as properties, so code that has the component can reach both.
 */
import type { TransformNode } from "korvale";
import { isTransformNode } from "../../../tools/guards/nodes.ts";
import { isSceneLinkNode } from "../../../tools/guards/scene.ts";
import { ensureNodeMetadata } from "../../../tools/node/metadata.ts";
import { onNodeModifiedObservable } from "../../../tools/observables.ts";
import { EditorInspectorSectionField } from "../../fields/section.tsx";
import { EditorInspectorStringField } from "../../fields/string.tsx";
import { EditorInspectorSwitchField } from "../../fields/switch.tsx";
import { EditorInspectorVectorField } from "../../fields/vector.tsx";
import type { Editor } from "../../main.tsx";
import { CustomMetadataInspector } from "./custom-metadata.tsx";
import { useGizmoChanges } from "./follow-gizmo.ts";
import { getRotationInspector } from "./rotation.tsx";

const staticGroupTooltip = (
	<>
		When checked, all descendants will be considered as static and their transforms will be frozen by default at runtime.
		<br />
		This is useful for optimization purposes when you know that a group of objects will not move during the game.
	</>
);

export function EditorTransformNodeInspector({ editor, object }: { editor: Editor; object: TransformNode }) {
	// As a hook, this has to run on each render, before anything is returned.
	useGizmoChanges(editor, object);
	// Must come before the JSX below, which reads object.metadata with a non-null assertion and
	// would otherwise hand the switch a missing object.
	ensureNodeMetadata(object);
	return (
		<>
			<EditorInspectorSectionField title="Common">
				<EditorInspectorStringField label="Name" object={object} property="name" onChange={() => onNodeModifiedObservable.notify(object)} />
			</EditorInspectorSectionField>
			<EditorInspectorSectionField title="Transforms">
				<EditorInspectorVectorField label="Position" object={object} property="position" />
				{getRotationInspector(object)}
				<EditorInspectorVectorField label="Scaling" object={object} property="scaling" />
				<EditorInspectorSwitchField
					label="Is Static Group"
					tooltip={staticGroupTooltip}
					object={object.metadata!}
					property="isStaticGroup"
				/>
			</EditorInspectorSectionField>
			<CustomMetadataInspector object={object} />
		</>
	);
}

// Takes an unknown value, so it can be asked about any object before the component is rendered
// with it.
EditorTransformNodeInspector.IsSupported = (object: unknown) => isTransformNode(object) || isSceneLinkNode(object);
EditorTransformNodeInspector.GetRotationInspector = getRotationInspector;
