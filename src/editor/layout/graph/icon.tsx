import type { Node } from "korvale";
import { Bone, Box, Camera, CircleHelp, Clapperboard, LampCeiling, Lightbulb, Link, Square } from "lucide-react";
import {
	isAbstractMesh,
	isCamera,
	isClusteredLightContainer,
	isLight,
	isNode,
	isSkeleton,
	isTransformNode,
} from "../../../tools/guards/nodes.ts";
import { isScene, isSceneLinkNode } from "../../../tools/guards/scene.ts";
import { updateAllLights } from "../../../tools/light/shadows.ts";
import type { Editor } from "../../main.tsx";
import { type GraphObject, type GraphTreeNode, skeletonsRowId } from "./tree-node.ts";

/** The first kind that fits gives the glyph. */
const glyphs: [test: (object: never) => boolean, glyph: typeof Box, classes?: string][] = [
	[isTransformNode, Square, "text-muted-foreground"],
	[isAbstractMesh, Box, "fill-current/20"],
	[isLight, Lightbulb, "fill-current/30 text-yellow-500"],
	[isClusteredLightContainer, LampCeiling, "text-yellow-500"],
	[isCamera, Camera, "text-sky-500"],
	[isSceneLinkNode, Link],
	[isSkeleton, Bone],
	[isScene, Clapperboard],
];

function Glyph({ object }: { object: GraphObject }) {
	const [, Icon, classes] = glyphs.find(([test]) => test(object as never)) ?? [null, CircleHelp];
	return <Icon className={`size-4 shrink-0 ${classes ?? ""}`} />;
}

/** A row's glyph. On scene nodes it also shows, and switches, whether the node is enabled. */
export function EditorGraphIcon({ editor, row }: { editor: Editor; row: GraphTreeNode }) {
	if (row.id === skeletonsRowId) {
		return <Bone className="size-4 shrink-0" />;
	}
	const object = row.nodeData;
	if (!isNode(object) && !isClusteredLightContainer(object)) {
		return <Glyph object={object} />;
	}
	return (
		<button
			type="button"
			aria-label={object.isEnabled() ? "Disable" : "Enable"}
			className={`cursor-pointer ${object.isEnabled() ? "" : "opacity-20"}`}
			onClick={(event) => {
				event.stopPropagation();
				toggleEnabled(editor, object);
			}}
			onDoubleClick={(event) => event.stopPropagation()}
		>
			<Glyph object={object} />
		</button>
	);
}

/** A click on one of several selected nodes switches them all to the same state. */
function toggleEnabled(editor: Editor, clicked: Node) {
	const { graph, preview } = editor.layout;
	const enabled = !clicked.isEnabled();
	const selected = graph.getSelectedNodes().map((row) => row.nodeData);
	for (const object of selected.includes(clicked) ? selected : [clicked]) {
		if (isNode(object) || isClusteredLightContainer(object)) {
			object.setEnabled(enabled);
		}
	}
	void graph.refresh();
	if (preview.scene) {
		updateAllLights(preview.scene);
	}
}
