import type { PlainRecord } from "korvale";
import {
	Bone,
	Box,
	BoxDashed,
	BrickWall,
	Camera,
	CircleHelp,
	Clapperboard,
	Ghost,
	Image,
	Lightbulb,
	Link,
	type LucideIcon,
	ServerCog,
	Sparkle,
	Sparkles,
	Type,
	Volume2,
} from "lucide-react";
import type { ReactNode } from "react";
import {
	isAbstractMesh,
	isCamera,
	isClusteredLightContainer,
	isLight,
	isNode,
	isSkeleton,
	isTransformNode,
} from "../../../tools/guards/nodes.ts";
import { isGPUParticleSystem, isNodeParticleSystemSetMesh, isParticleSystem } from "../../../tools/guards/particles.ts";
import { isScene, isSceneLinkNode } from "../../../tools/guards/scene.ts";
import { isSoundNode } from "../../../tools/guards/sound.ts";
import { isSprite, isSpriteManagerNode, isSpriteMapNode } from "../../../tools/guards/sprites.ts";
import { isAdvancedDynamicTexture } from "../../../tools/guards/texture.ts";
import { updateAllLights } from "../../../tools/light/shadows.ts";
import type { EditorWindow } from "../../editor-window.ts";
import { type GraphObject, type GraphTreeNode, guiRowId, skeletonsRowId } from "./tree-node.ts";

/** The first kind that fits gives the glyph. */
const glyphs: [test: (object: unknown) => boolean, Icon: LucideIcon, look: string][] = [
	[isTransformNode, BoxDashed, "text-muted-foreground"],
	[isNodeParticleSystemSetMesh, ServerCog, ""],
	[isAbstractMesh, Box, "fill-current/20"],
	[isLight, Lightbulb, "fill-current text-amber-500"],
	[isClusteredLightContainer, Lightbulb, "text-amber-500"],
	[isCamera, Camera, "text-sky-500"],
	[isSceneLinkNode, Link, ""],
	[isAdvancedDynamicTexture, Type, ""],
	[isSoundNode, Volume2, ""],
	[isParticleSystem, Sparkle, ""],
	[isGPUParticleSystem, Sparkles, ""],
	[isSprite, Image, ""],
	[isSpriteMapNode, BrickWall, ""],
	[isSpriteManagerNode, Ghost, "fill-current/20"],
	[isSkeleton, Bone, ""],
	[isScene, Clapperboard, ""],
];

/** The group rows stand for the scene, but look like what is in them. */
const groupGlyphs: Record<string, LucideIcon> = { [skeletonsRowId]: Bone, [guiRowId]: Type };

function Glyph({ row }: { row: GraphTreeNode }) {
	const [, KindIcon, look] = glyphs.find(([test]) => test(row.nodeData)) ?? [null, CircleHelp, ""];
	const Icon = groupGlyphs[row.id] ?? KindIcon;
	return <Icon className={`size-4 shrink-0 ${look}`} />;
}

/** A row's glyph. On nodes and GUIs it also shows, and switches, whether the object is enabled. */
export function EditorGraphIcon({ editor, row }: { editor: EditorWindow; row: GraphTreeNode }): ReactNode {
	const object = row.nodeData;
	const glyph = <Glyph row={row} />;
	if (isNode(object) || isClusteredLightContainer(object)) {
		return (
			<Toggle isOn={object.isEnabled()} onToggle={() => toggleEnabled(editor, object)}>
				{glyph}
			</Toggle>
		);
	}
	if (!isAdvancedDynamicTexture(object)) {
		return glyph;
	}
	const layer: PlainRecord | undefined = editor.layout.preview.scene?.layers.find(({ texture }) => texture === object);
	const toggle = () => {
		layer!.isEnabled = !layer!.isEnabled;
		void editor.layout.graph.refresh();
	};
	return (
		layer && (
			<Toggle isOn={layer.isEnabled} onToggle={toggle}>
				{glyph}
			</Toggle>
		)
	);
}

function Toggle({ isOn, onToggle, children }: { isOn: boolean; onToggle(): void; children: ReactNode }) {
	return (
		<button
			type="button"
			tabIndex={-1}
			aria-label={isOn ? "Disable" : "Enable"}
			className={isOn ? "" : "opacity-20"}
			onClick={(event) => {
				event.stopPropagation();
				onToggle();
			}}
			onDoubleClick={(event) => event.stopPropagation()}
		>
			{children}
		</button>
	);
}

/** A click on one of several selected nodes switches them all to the same state. */
function toggleEnabled(editor: EditorWindow, clicked: GraphObject & { isEnabled(): boolean }) {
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
