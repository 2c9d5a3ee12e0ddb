/*
 * Previews a sound file in the inspector with the browser's own player, which takes the absolute
 * path as its source.
 */
import { Music } from "lucide-react";
import type { FileInspectorObject } from "../../tools/assets/file-inspector-object.ts";
import { FilePreview } from "./header.tsx";

export function EditorInspectorSoundComponent({ object }: { object: FileInspectorObject }) {
	return (
		<FilePreview icon={Music} object={object}>
			<audio controls src={object.absolutePath} className="w-full" />
		</FilePreview>
	);
}
