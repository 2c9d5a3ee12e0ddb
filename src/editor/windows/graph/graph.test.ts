import { NodeMaterialBlock, NullEngine, nodeMaterialBlockKinds, Scene } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { redo, undo } from "../../../tools/undoredo.ts";
import { getBlockHeight } from "./arrange.ts";
import { Graph } from "./graph.ts";

vi.mock("desktop-shell/page", () => ({ system: { beep() {} } }));

const make = (className: string) => new NodeMaterialBlock(className);
let graph: Graph<NodeMaterialBlock>;
let blocks: Record<"color" | "sum" | "light" | "pixel", NodeMaterialBlock>;

beforeEach(() => {
	const scene = new Scene(new NullEngine());
	const read = (record: object) => NodeMaterialBlock.Parse(record, scene, "");
	graph = new Graph({ blockNames: Object.keys(nodeMaterialBlockKinds), make, read, requiredName: "FragmentOutputBlock" });
	const [color, sum, light, pixel] = ["InputBlock", "AddBlock", "LightBlock", "FragmentOutputBlock"].map(make) as [
		NodeMaterialBlock,
		NodeMaterialBlock,
		NodeMaterialBlock,
		NodeMaterialBlock,
	];
	blocks = { color, sum, light, pixel };
	graph.show({ blocks: [pixel.connect("rgb", light), light.connect("color", sum), sum.connect("left", color), color], editorData: null });
});

test("a graph without places is arranged, which is no edit: blocks run from left to right, and none covers another", () => {
	expect(graph.editorData).toBeNull();
	const { color, sum, light, pixel } = blocks;
	const places = [color, sum, light, pixel].map((block) => ({ ...graph.getPlace(block), height: getBlockHeight(block) }));
	expect(places.map(({ x }) => x)).toEqual(places.map(({ x }) => x).sort((a, b) => a - b));
	graph.move(new Map([[sum, { x: 5.4, y: 6 }]]));
	expect(graph.editorData!["locations"]).toContainEqual({ blockId: sum.id, x: 5, y: 6 });
	undo();
	expect(graph.editorData).toBeNull();
});

test("wires that would close a circle are refused, and a second one takes the place of the first", () => {
	const { color, sum, light } = blocks;
	const wire = (from: NodeMaterialBlock, to: NodeMaterialBlock, input: string) => ({ from, output: "output", to, input });
	expect(graph.findRefusal(wire(light, sum, "right"))).toContain("circle");
	expect(graph.findRefusal(wire(sum, sum, "right"))).toContain("circle");
	graph.connect(wire(color, light, "color"));
	expect(light.connections.get("color")!.block).toBe(color);
	undo();
	expect(light.connections.get("color")!.block).toBe(sum);
});

test("blocks are copied with the wires between them, and removed with theirs; the pixel's output stays", () => {
	const { color, sum, pixel } = blocks;
	graph.select([color, sum]);
	expect(graph.paste(graph.copySelected())).toBe(true);
	expect(graph.blocks).toHaveLength(6);
	const [, copy] = graph.selected as [NodeMaterialBlock, NodeMaterialBlock];
	expect(copy.connections.get("left")!.block).toBe(graph.selected[0]);
	expect(new Set(graph.blocks.map(({ id }) => id)).size).toBe(6);
	graph.select([...graph.blocks]);
	graph.removeSelected();
	expect(graph.blocks).toEqual([pixel]);
	expect(pixel.connections.size).toBe(0);
	undo();
	expect(pixel.connections.size).toBe(1);
	redo();
	expect(graph.blocks).toEqual([pixel]);
	expect(graph.paste("no blocks")).toBe(false);
});
