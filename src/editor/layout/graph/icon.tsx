import { CircleHelp } from "lucide-react";
import type { ReactNode } from "react";
import { getKind, kinds } from "../../../kinds/index.ts";
import { isClusteredLightContainer, isNode } from "../../../tools/guards/nodes.ts";
import { isAdvancedDynamicTexture } from "../../../tools/guards/texture.ts";
import { listShown } from "../../../tools/scene/contents.ts";
import type { EditorWindow } from "../../editor-window.ts";
import { toggleEnabled, toggleMenu } from "../../edits/switches.ts";
import type { GraphTreeNode } from "./tree-node.ts";

function Glyph({ row }: { row: GraphTreeNode }) {
	// The rows of groups represent the scene, but have the icon of their contents.
	const kind = kinds.find(({ group }) => group?.id === row.id) ?? getKind(row.nodeData);
	const Icon = kind?.icon ?? CircleHelp;
	return <Icon className={`size-4 shrink-0 ${kind?.look ?? ""}`} />;
}

/** The icon of a row. For nodes and GUIs, it also shows whether the object is enabled, and a click changes that. */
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
	// In the edited scene, or in that of a running game.
	const scene = object.getScene();
	const layer = scene ? listShown(scene, "layers").find(({ texture }) => texture === object) : undefined;
	return layer ? (
		<Toggle isOn={layer.isEnabled} onToggle={() => toggleMenu(layer)}>
			{glyph}
		</Toggle>
	) : (
		glyph
	);
}

function Toggle({ isOn, onToggle, children }: { isOn: boolean; onToggle(): void; children: ReactNode }) {
	return (
		<button
			type="button"
			tabIndex={-1}
			aria-label={isOn ? "Disable" : "Enable"}
			title={isOn ? "Disable" : "Enable"}
			className={`rounded-sm hover:bg-foreground/15 hover:opacity-100 ${isOn ? "" : "opacity-20"}`}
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
