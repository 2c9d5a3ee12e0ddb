import { getAssetKind } from "../../../../assets/kind.ts";
import type { FileInspectorObject } from "../../../../tools/assets/file-inspector-object.ts";
import { getObjectKey } from "../../../../ui/object-key.ts";
import type { ObjectInspector } from "../object-inspector.ts";

/** Shows the contents of a file from the assets browser, read again each time. Nothing can be edited here. */
function EditorFileInspector({ object }: { object: FileInspectorObject }) {
	const Preview = getAssetKind(object.absolutePath)?.Preview;
	return Preview ? <Preview key={getObjectKey(object)} object={object} /> : null;
}

/** Plug-ins may bring objects of their own. */
export const isShownFile = (object: unknown): object is FileInspectorObject =>
	(object as Partial<FileInspectorObject> | null)?.isFileInspectorObject === true;

export const inspector: ObjectInspector<FileInspectorObject> = {
	accepts: isShownFile,
	rows: [{ kind: "component", component: EditorFileInspector }],
};
