/*
 * Describes sound nodes as an object kind and makes new ones for the menu. They are found among
 * the shown transform nodes. A new node has no sound, so it gets its speaker only once a file has
 * been loaded into it.
 */
import type { Node } from "korvale";
import { Volume2 } from "lucide-react";
import type { EditorWindow } from "../editor/editor-window.ts";
import { isAbstractMesh, isTransformNode } from "../tools/guards/nodes.ts";
import { isSoundNode } from "../tools/guards/sound.ts";
import { listShown } from "../tools/scene/contents.ts";
import { rememberList } from "../tools/scene/remember-list.ts";
import { fileForEach, readNodeOf } from "./files/file-for-each.ts";
import type { ObjectKind } from "./kind.ts";
import { SoundNode } from "./sound/sound-node.ts";
import { SpeakerViewportIcon } from "./viewport-icons.tsx";

export function addSoundNode(editor: EditorWindow, parent?: Node): SoundNode {
	const node = new SoundNode("New Sound Node", editor.layout.preview.scene!);
	node.parent = parent ?? null;
	return node;
}

export const soundNode: ObjectKind<SoundNode> = {
	classNames: ["SoundNode"],
	family: "transformNode",
	list: rememberList((scene) => listShown(scene, "transformNodes").filter(isSoundNode)),
	add: [
		{
			id: "add-sound-node",
			text: "Sound Node",
			// Undefined means that no parent is chosen; `addSoundNode` then sets null as the
			// parent.
			offeredBelow: (parent) => parent === undefined || isAbstractMesh(parent) || isTransformNode(parent),
			make: addSoundNode,
		},
	],
	file: fileForEach<SoundNode>({
		folder: "soundNodes",
		words: "sound node",
		read: readNodeOf("SoundNode"),
	}),
	icon: Volume2,
	viewportIcon: SpeakerViewportIcon,
	// Asks for the loaded sound, not the saved path: a node whose file is still on its way has no
	// speaker yet.
	hasViewportIcon: ({ sound, isSpatial }) => sound !== null && isSpatial,
};
