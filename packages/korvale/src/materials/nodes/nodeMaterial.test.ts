/*
 * Checks graph-defined materials: that they survive saving and reading, share compiled shaders,
 * refuse graphs that can't be drawn, and report those too big for a graphics card. Each test
 * starts from a new scene and the default graph, whose blocks are an input, a light and the
 * output, in that order, so tests pick blocks by index. They edit `attachedBlocks` or a serialized
 * record directly; the shader and the risk follow only after `build`, and `parseSerializedObject`
 * leaves building to its caller.
 */
import { beforeEach, expect, test, vi } from "vitest";
import {
	BlockValueTypes,
	Color3,
	Material,
	NodeMaterial,
	NodeMaterialBlock,
	NullEngine,
	type PlainRecord,
	Scene,
	Texture,
	Vector3,
} from "../../index.ts";

let scene: Scene;
let graph: NodeMaterial;

beforeEach(() => {
	scene = new Scene(new NullEngine());
	graph = new NodeMaterial("graph", scene);
	graph.setToDefault();
	// Gives the record a layout that refers to a block by id, so the round trip below covers
	// `editorData` too.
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
		// Black, not the 0.8 grey that `setToDefault` gave: the block object is kept, but its old
		// value isn't.
		expect(graph.getInputBlocks()[0]!.value).toEqual(new Color3(0, 0, 0));
	}
});

test("a block that has kept its id and class stays the same object when the graph is read anew, and so does its texture", () => {
	const textureBlock = new NodeMaterialBlock("TextureBlock");
	textureBlock.texture = new Texture("wood.png", scene);
	const sum = new NodeMaterialBlock("AddBlock").connect("left", textureBlock, "rgb");
	// The sum stands before the texture it reads, so reading has to cope with wires to blocks
	// further down the list.
	graph.attachedBlocks.push(sum, textureBlock);
	const [color, light] = graph.attachedBlocks as [NodeMaterialBlock, NodeMaterialBlock];
	const record = graph.serialize();
	record["blocks"][0].value = [0.1, 0.2, 0.3];
	// Same id, other class: this block must be replaced by a new object, while the output's wire
	// to that id still resolves.
	record["blocks"][1] = {
		...record["blocks"][1],
		customType: "KORVALE.AddBlock",
		inputs: [{ name: "left", blockId: color.id, output: "output" }],
	};
	const { texture } = textureBlock;
	graph.parseSerializedObject(record);
	expect(graph.attachedBlocks[0]).toBe(color);
	expect(graph.attachedBlocks[1]).not.toBe(light);
	expect(color.value).toEqual(new Color3(0.1, 0.2, 0.3));
	expect(graph.attachedBlocks.at(-1)).toBe(textureBlock);
	// Parsing made a second texture from the record; it has to be disposed and the first one put
	// back, so the scene lists just one.
	expect([textureBlock.texture, scene.textures]).toEqual([texture, [texture]]);
	// Wires are read between the newly parsed blocks, then must be redirected to the objects that
	// were kept.
	expect(sum.connections.get("left")!.block).toBe(textureBlock);
	expect(graph.attachedBlocks[1]!.connections.get("left")!.block).toBe(color);
	expect(graph.serialize()).toEqual(record);
});

test("materials with equal graphs share a painting", () => {
	const copy = graph.clone("copy");
	expect(copy.customShader).toBe(graph.customShader);
	// Now the list is texture, colour, light, output, so index 2 below is the light. The texture
	// feeds nothing, so the shader stays the same object.
	copy.attachedBlocks.unshift(new NodeMaterialBlock("TextureBlock"));
	copy.build();
	expect(copy.customShader, "one that leads nowhere").toBe(graph.customShader);
	copy.attachedBlocks[2]!.connections.clear();
	copy.build();
	expect(copy.customShader).not.toBe(graph.customShader);
});

test.each([
	[
		"a cycle",
		(blocks: PlainRecord[]) =>
			blocks.push({ customType: "KORVALE.AddBlock", name: "Sum", id: 99, inputs: [{ name: "left", blockId: 99, output: "output" }] }),
		"depends on itself",
	],
	["an unknown block", (blocks: PlainRecord[]) => blocks.push({ customType: "KORVALE.Dream", id: 99 }), "Dream"],
	["no pixel", (blocks: PlainRecord[]) => void blocks.pop(), "colour of a pixel"],
])("a file with %s isn't read, and says why; the graph that was there stays", (_name, spoil, reason) => {
	const report = vi.spyOn(console, "error").mockImplementation(() => {});
	const record = structuredClone(graph.serialize());
	// Goes in before the output, so `pop` in the last case still removes the output. It also gives
	// the failed reading a texture to clean up, which the check of `scene.textures` relies on.
	record["blocks"].splice(2, 0, { customType: "KORVALE.TextureBlock", id: 50, texture: { name: "wood.png" } });
	spoil(record["blocks"]);
	const count = scene.materials.length;
	// `Parse` reports the problem and returns null, and its half-made material has to leave the
	// scene; `parseSerializedObject` throws instead.
	expect(Material.Parse(record, scene)).toBeNull();
	expect(report.mock.calls.flat().join()).toContain(reason);
	expect(scene.materials.length).toBe(count);
	const before = graph.serialize();
	expect(() => graph.parseSerializedObject(record)).toThrow(reason);
	expect(graph.serialize()).toEqual(before);
	expect(scene.textures).toEqual([]);
	report.mockRestore();
});

test("a graph from which somebody has removed a connected block is read without that wire, and says which it was", () => {
	const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
	const record = graph.serialize();
	const material = Material.Parse({ ...record, name: "Rock", blocks: record["blocks"].slice(1) }, scene) as NodeMaterial;
	expect(material.attachedBlocks.map(({ name, connections }) => [name, [...connections.keys()]])).toEqual([
		["Light", []],
		["Pixel", ["rgb"]],
	]);
	expect(warn.mock.calls).toEqual([[expect.stringMatching(/"Rock".*"color" of "Light"/)]]);
	warn.mockRestore();
});

test("a block takes only connections that it has", () => {
	expect(() => new NodeMaterialBlock("AddBlock").connect("middle", new NodeMaterialBlock("InputBlock"))).toThrow("middle");
});

/** A sum of so many blocks. */
function addUp(count: number, make: () => NodeMaterialBlock): NodeMaterialBlock[] {
	// Parts come first, then the sums, then the output: 3 parts give 3 + 2 + 1 = 6 blocks. So the
	// tenth part is at index 9, which the limit tests use to find the reported block.
	const parts = Array.from({ length: count }, make);
	const blocks = [...parts];
	const sum = parts.reduce((left, right) => {
		const next = new NodeMaterialBlock("AddBlock").connect("left", left).connect("right", right);
		blocks.push(next);
		return next;
	});
	return [...blocks, new NodeMaterialBlock("FragmentOutputBlock").connect("rgb", sum)];
}

const makeVector = () => Object.assign(new NodeMaterialBlock("InputBlock"), { type: BlockValueTypes.Vector3, value: Vector3.One() });

test("a graph that WebGPU can't draw below every sky says so at a block, and is built", () => {
	const light = new NodeMaterialBlock("LightBlock");
	const show = (count: number) => {
		const blocks = addUp(count, () => new NodeMaterialBlock("TextureBlock"));
		const output = blocks.at(-1)!;
		// The light takes over the sum that fed the output; this must be read before the next line
		// rewires the output to the light.
		graph.attachedBlocks = [...blocks, light.connect("color", output.connections.get("rgb")!.block)];
		output.connect("rgb", light);
		graph.build();
		return graph.risk;
	};
	expect(show(9)).toBeNull();
	expect(show(10)).toMatchObject({ block: graph.attachedBlocks[9], message: expect.stringContaining("10 textures") });
	// The same ten textures without a light are no risk.
	graph.attachedBlocks = addUp(10, () => new NodeMaterialBlock("TextureBlock"));
	graph.build();
	expect(graph.risk).toBeNull();
});

test.each([
	["pictures", 13, () => new NodeMaterialBlock("TextureBlock"), "14 textures"],
	["values", 52, makeVector, "so many values"],
])("a graph with more %s than a graphics card takes says so at a block", (_, most, make, message) => {
	// The largest count still builds; one more fails at the first block past it, for pictures
	// index 13, the fourteenth.
	graph.attachedBlocks = addUp(most, make);
	graph.build();
	graph.attachedBlocks = addUp(most + 1, make);
	expect(() => graph.build()).toThrow(
		expect.objectContaining({ block: graph.attachedBlocks[most], message: expect.stringContaining(message) }),
	);
});

test.each<[holds: string, via: string | null, end: string, input: string]>([
	["color", null, "FragmentOutputBlock", "rgb"],
	["numbers", null, "PBRLightBlock", "roughness"],
	["numbers", "MultiplyBlock", "PBRLightBlock", "metallic"],
	["color", "MultiplyBlock", "PBRLightBlock", "color"],
	["normalMap", "MultiplyBlock", "NormalMapBlock", "color"],
	["numbers", null, "DiscardBlock", "value"],
])("a texture holds %s if it leads through %s to %s, %s", (holds, via, end, input) => {
	const texture = new NodeMaterialBlock("TextureBlock");
	const last = new NodeMaterialBlock(end);
	const output = end === "FragmentOutputBlock" ? last : new NodeMaterialBlock("FragmentOutputBlock");
	const middle = via ? new NodeMaterialBlock(via).connect("left", texture, "rgb") : null;
	last.connect(input, ...((middle ? [middle] : [texture, "rgb"]) as [NodeMaterialBlock, string?]));
	const light = new NodeMaterialBlock("PBRLightBlock");
	// A `DiscardBlock` gets no wire to the output, yet its texture is expected in the shader.
	if (end === "NormalMapBlock") {
		output.connect("rgb", light.connect("normal", last));
	} else if (end === "PBRLightBlock") {
		output.connect("rgb", last);
	}
	graph.attachedBlocks = [texture, output, last, light, ...(middle ? [middle] : [])];
	graph.build();
	expect(Object.values(graph.customShader!.textures)).toEqual([holds]);
});
