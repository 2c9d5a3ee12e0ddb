/*
 * Edits a width and a height side by side through the shared ComponentsField.
 */
import { type ComponentFieldOptions, ComponentsField } from "./vector.tsx";

const components = [{ name: "width" }, { name: "height" }];

export function EditorInspectorDimensionsField(props: ComponentFieldOptions) {
	return <ComponentsField {...props} components={components} />;
}
