import { beforeEach, expect, test, vi } from "vitest";
import { Color3, Material, NodeMaterial, NodeMaterialBlock, NullEngine, type PlainRecord, Scene } from "../../index.ts";

let scene: Scene;
let graph: NodeMaterial;

beforeEach(() => {
	scene = new Scene(new NullEngine());
	graph = new NodeMaterial("graph", scene);
	graph.setToDefault();
	graph.editorData = { locations: [{ blockId: graph.attachedBlocks[0]!.id, x: 5, y: 6 }] };
	graph.build();
});

test("a graph comes back from its record with ids, values and layout", () => {
	graph.getInputBlocks()[0]!.value = new Color3(0.1, 0.2, 0.3);
	const record = graph.serialize();
	expect(Material.Parse(structuredClone(record), scene)!.serialize()).toEqual(record);
});

test("an input whose value a file leaves out, or gives as something else, has one of its type", () => {
	const record = graph.serialize();
	const { value: _value, ...blank } = record["blocks"][0];
	for (const block of [blank, { ...blank, value: 0.5 }, { ...blank, value: null, inputs: null }]) {
		graph.parseSerializedObject({ ...record, blocks: [block, ...record["blocks"].slice(1)] });
		expect(graph.getInputBlocks()[0]!.value).toEqual(new Color3(0, 0, 0));
	}
});

test("materials with equal graphs share a painting", () => {
	const copy = graph.clone("copy");
	expect(copy.painting).toBe(graph.painting);
	copy.attachedBlocks.unshift(new NodeMaterialBlock("TextureBlock"));
	copy.build();
	expect(copy.painting, "one that leads nowhere").toBe(graph.painting);
	copy.attachedBlocks[2]!.connections.clear();
	copy.build();
	expect(copy.painting).not.toBe(graph.painting);
});

test.each([
	[
		"a cycle",
		(blocks: PlainRecord[]) =>
			blocks.push({ customType: "KORVALE.AddBlock", name: "Sum", id: 99, inputs: [{ name: "left", blockId: 99, output: "output" }] }),
		"depends on itself",
	],
	["an unknown block", (blocks: PlainRecord[]) => blocks.push({ customType: "KORVALE.Dream", id: 99 }), "Dream"],
	["a lost connection", (blocks: PlainRecord[]) => void (blocks[1]!["inputs"][0].blockId = 99), "isn't there"],
	["no pixel", (blocks: PlainRecord[]) => void blocks.pop(), "colour of a pixel"],
])("a file with %s isn't read, and says why; the graph that was there stays", (_name, spoil, reason) => {
	const report = vi.spyOn(console, "error").mockImplementation(() => {});
	const record = structuredClone(graph.serialize());
	record["blocks"].splice(2, 0, { customType: "KORVALE.TextureBlock", id: 50, texture: { name: "wood.png" } });
	spoil(record["blocks"]);
	const count = scene.materials.length;
	expect(Material.Parse(record, scene)).toBeNull();
	expect(report.mock.calls.flat().join()).toContain(reason);
	expect(scene.materials.length).toBe(count);
	const before = graph.serialize();
	expect(() => graph.parseSerializedObject(record)).toThrow(reason);
	expect(graph.serialize()).toEqual(before);
	expect(scene.textures).toEqual([]);
	report.mockRestore();
});

test("a block takes only connections that it has", () => {
	expect(() => new NodeMaterialBlock("AddBlock").connect("middle", new NodeMaterialBlock("InputBlock"))).toThrow("middle");
});

test("a graph with more pictures than a graphics card takes says so at a block", () => {
	const pictures = Array.from({ length: 17 }, () => new NodeMaterialBlock("TextureBlock"));
	const sums = pictures.slice(1).reduce((sums: NodeMaterialBlock[], picture) => {
		return [...sums, new NodeMaterialBlock("AddBlock").connect("left", sums.at(-1) ?? pictures[0]!).connect("right", picture)];
	}, []);
	graph.attachedBlocks = [...pictures, ...sums, new NodeMaterialBlock("FragmentOutputBlock").connect("rgb", sums.at(-1)!)];
	expect(() => graph.build()).toThrow(expect.objectContaining({ block: pictures[16], message: expect.stringContaining("17 pictures") }));
});
