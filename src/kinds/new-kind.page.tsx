import "../ui/theme.css";
import type { TargetCamera } from "korvale";
import { createRoot } from "react-dom/client";
import { Beacon } from "../../tests/support/beacon.ts";
import { handleCommandKeys } from "../editor/commands.ts";
import { EditorGraph } from "../editor/layout/graph/graph.tsx";
import { EditorPreview } from "../editor/layout/preview/preview.tsx";
import type { Editor } from "../editor/main.tsx";
import { giveNewIds } from "../tools/new-ids.ts";

// The editor's own viewport and scene tree, with a kind of object that neither of them has heard of.

const layout = {
	console: { log() {}, warn() {}, error: console.error },
	inspector: { setEditedObject() {}, refresh() {} },
} as unknown as Editor["layout"]; // as far as the two panels need it
const editor = { path: "/", state: { plugins: [] }, props: {}, layout } as unknown as Editor;
document.addEventListener("keydown", (event) => handleCommandKeys(editor, event));

const host = document.createElement("main");
host.style.cssText = "position: fixed; inset: 0; display: grid; grid-template-columns: 200px 1fr";
document.body.append(host);
createRoot(host).render(
	<>
		<EditorGraph editor={editor} ref={(graph) => void (graph && Object.assign(layout, { graph }))} />
		<EditorPreview editor={editor} ref={(preview) => void (preview && Object.assign(layout, { preview }))} />
	</>,
);

export const isReady = (): boolean => layout.preview?.scene !== undefined;

export function addBeacon(name: string, ...position: [x: number, y: number, z: number]): void {
	const beacon = giveNewIds(new Beacon(name, layout.preview.scene!));
	beacon.position.set(...position);
	// As when a scene is opened.
	layout.preview.setRenderScene(true);
	void layout.graph.refresh();
}

export const selected = (): unknown[] => layout.graph.getSelectedNodes().map(({ nodeData }) => (nodeData as Beacon).name);

/** How far the line of sight passes by a position. */
export function missesBy(...position: [x: number, y: number, z: number]): number {
	const camera = layout.preview.scene!.activeCamera as TargetCamera;
	const [x, y, z] = camera.target.asArray();
	return Math.hypot(x! - position[0], y! - position[1], z! - position[2]);
}
