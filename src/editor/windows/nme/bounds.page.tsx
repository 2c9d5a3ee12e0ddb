/*
 * Draws the fields of a single number block without their window and clicks a switch as a user
 * would. The results come from the serialized block, so they tell what a file would hold and not
 * what the fields show.
 */
import { BlockValueTypes, NodeMaterialBlock, NullEngine, Scene } from "korvale";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { undo } from "../../../tools/undoredo.ts";
import { Rows } from "../../fields/rows.tsx";
import { getMaterialRows, makeMaterialGraph } from "./material-graph.ts";

/** The bound that the file holds after one click on its switch, after another, and after an undo of that. */
export function switchBound(name: string, property: "min" | "max", value: number): unknown[] {
	const scene = new Scene(new NullEngine());
	// The bound switches only appear for a number that is shown in the inspector.
	const block = Object.assign(new NodeMaterialBlock("InputBlock"), { type: BlockValueTypes.Float, value, visibleInInspector: true });
	const rows = getMaterialRows(makeMaterialGraph("", scene), scene, block);
	const page = document.body.appendChild(document.createElement("div"));
	const root = createRoot(page);
	flushSync(() => root.render(<Rows rows={rows} object={block} editor={null} />));
	// JSON leaves out keys that are `undefined`, so a removed bound reads as `undefined` here.
	const read = () => JSON.parse(JSON.stringify(block.serialize()))[property];
	const click = () => {
		flushSync(() => page.querySelector<HTMLElement>(`[role=switch][aria-label="${name}"]`)!.click());
		return read();
	};
	const found = [click(), click()];
	undo();
	found.push(read());
	root.unmount();
	page.remove();
	return found;
}
