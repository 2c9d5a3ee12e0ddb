import { paths } from "desktop-shell/page";
import type { ReactNode } from "react";
import { FileInspectorObject } from "../../../../tools/assets/file-inspector-object.ts";
import { getObjectKey } from "../../../../ui/object-key.ts";
import type { ObjectInspector } from "../object-inspector.ts";
import { EditorInspectorImageComponent } from "./image.tsx";
import { EditorInspectorMarkdownComponent } from "./markdown.tsx";
import { EditorInspectorSoundComponent } from "./sound.tsx";

type Preview = (props: { object: FileInspectorObject }) => ReactNode;

const previews: [extensions: string[], Preview: Preview][] = [
	[[".png", ".webp", ".jpg", ".bmp", ".jpeg"], EditorInspectorImageComponent],
	[[".md"], EditorInspectorMarkdownComponent],
	[[".mp3", ".wav", ".wave"], EditorInspectorSoundComponent],
];

/** Shows a file of the assets browser by what it holds, read afresh each time. Nothing can be edited here. */
function EditorFileInspector({ object }: { object: FileInspectorObject }) {
	const extension = paths.extname(object.absolutePath).toLowerCase();
	const Preview = previews.find(([extensions]) => extensions.includes(extension))?.[1];
	return Preview ? <Preview key={getObjectKey(object)} object={object} /> : null;
}

export const inspector: ObjectInspector<FileInspectorObject> = {
	accepts: (object): object is FileInspectorObject => object instanceof FileInspectorObject,
	rows: [{ kind: "component", component: EditorFileInspector }],
};
