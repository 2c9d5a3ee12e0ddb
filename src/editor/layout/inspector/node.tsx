/*
 * Renders the inspector of a node as fields: its name, those transform vectors it really has, and
 * its custom metadata. Renaming notifies an observable, so that other parts of the editor can
 * follow. The metadata is left out for the editor's own camera.
 */
import type { Node, TransformNode } from "korvale";
import { isVector3 } from "../../../tools/guards/math.ts";
import { isAnyTransformNode, isArcRotateCamera, isEditorCamera, isLight, isNode } from "../../../tools/guards/nodes.ts";
import { onNodeModifiedObservable } from "../../../tools/observables.ts";
import { EditorInspectorSectionField } from "../../fields/section.tsx";
import { EditorInspectorStringField } from "../../fields/string.tsx";
import { EditorInspectorVectorField } from "../../fields/vector.tsx";
import type { Editor } from "../../main.tsx";
import { CustomMetadataInspector } from "./custom-metadata.tsx";
import { useGizmoChanges } from "./follow-gizmo.ts";
import { getRotationInspector } from "./rotation.tsx";

/** Name, place and metadata: what every mesh, light and camera has. */
export function EditorNodeInspector({ editor, object }: { editor: Editor; object: Node }) {
	useGizmoChanges(editor, object);
	// Looks at the value, not the class, because nodes differ in the vectors they have. A property
	// that is missing or holds something else gives false, and its field is left out instead of
	// being bound to nothing.
	const has = (property: string) => isVector3((object as unknown as Record<string, unknown>)[property]);
	return (
		<>
			<EditorInspectorSectionField title="Common">
				<EditorInspectorStringField label="Name" object={object} property="name" onChange={() => onNodeModifiedObservable.notify(object)} />
			</EditorInspectorSectionField>
			<EditorInspectorSectionField title="Transforms">
				{has("position") && <EditorInspectorVectorField label="Position" object={object} property="position" />}
				{/* An orbiting camera turns by its place alone. */}
				{has("rotation") && !isArcRotateCamera(object) && getRotationInspector(object as TransformNode)}
				{has("scaling") && <EditorInspectorVectorField label="Scaling" object={object} property="scaling" />}
				{isLight(object) && has("direction") && <EditorInspectorVectorField label="Direction" object={object} property="direction" />}
			</EditorInspectorSectionField>
			{!isEditorCamera(object) && <CustomMetadataInspector object={object} />}
		</>
	);
}

// A static test for whether this component suits an object. Whatever `isAnyTransformNode` matches
// is refused, although it may be a node as well.
EditorNodeInspector.IsSupported = (object: unknown) => isNode(object) && !isAnyTransformNode(object);
