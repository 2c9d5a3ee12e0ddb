/*
 * Checks the graph model by editing small graphs and comparing their blocks, selection and records
 * afterwards. Before each test, a material graph of four blocks in a row is shown anew, and its
 * blocks are put under short names; some tests make further graphs of their own. Records from
 * serialize() take the place of files: show() reads them, collect() gives them back. All graphs
 * share one undo history that outlives a test, so undo() takes back the latest edit, whichever
 * graph made it.
 */
import {
	BlockValueTypes,
	Color4,
	GraphError,
	NodeMaterialBlock,
	NodeParticleBlock,
	NullEngine,
	nodeMaterialBlockKinds,
	nodeParticleBlockKinds,
	type PlainRecord,
	Scene,
	Texture,
} from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { followMoves } from "../../../project/moves/follow.ts";
import { listUndone } from "../../../tools/scene/contents.ts";
import { clearUndoRedo, redo, stack, undo } from "../../../tools/undoredo.ts";
import { makeMaterialGraph } from "../nme/material-graph.ts";
import { findMixture } from "../npe/contents.ts";
import { makeEffectGraph } from "../npe/effect-graph.ts";
import { blockWidth, getBlockHeight } from "./arrange.ts";
import { followGraph } from "./follow.ts";
import { type Graph, getWireKey } from "./graph.ts";

// Vitest moves this call above the imports, so the modules loaded here already get this
// replacement.
vi.mock("desktop-shell/page", () => ({ system: { beep() {} } }));

let graph: Graph<NodeMaterialBlock>;
let blocks: Record<"color" | "sum" | "light" | "pixel", NodeMaterialBlock>;

/** Of new blocks, each connected to the one before. */
function makeRecord() {
	const [color, sum, light, pixel] = ["InputBlock", "AddBlock", "LightBlock", "FragmentOutputBlock"].map(
		(className) => new NodeMaterialBlock(className),
	) as [NodeMaterialBlock, NodeMaterialBlock, NodeMaterialBlock, NodeMaterialBlock];
	// connect() returns the block that it is called on, so this lists all four, the output first
	// and the colour last. Other tests rely on this order when they pick blocks by index.
	const made = [pixel.connect("rgb", light), light.connect("color", sum), sum.connect("left", color), color];
	return { customType: "KORVALE.NodeMaterial", uniqueId: 7, blocks: made.map((block) => block.serialize()) } as PlainRecord;
}

beforeEach(() => {
	graph = makeMaterialGraph("");
	graph.show(makeRecord());
	// show() makes its own block objects from the record, so edits must go to these, in the order
	// of makeRecord().
	const [pixel, light, sum, color] = graph.blocks as [NodeMaterialBlock, NodeMaterialBlock, NodeMaterialBlock, NodeMaterialBlock];
	blocks = { color, sum, light, pixel };
});

test("a graph without places is arranged, which is no edit: blocks run from left to right, and none covers another", () => {
	// Arranging sets positions, but doesn't mark the graph as moved by somebody, so collect() adds
	// none to the record.
	expect(graph.collect()).not.toHaveProperty("editorData");
	const { color, sum, light, pixel } = blocks;
	const positions = [color, sum, light, pixel].map((block) => ({ ...graph.getPosition(block), height: getBlockHeight(block) }));
	expect(positions.map(({ x }) => x)).toEqual(positions.map(({ x }) => x).sort((a, b) => a - b));
	// Rounds 5.4 to 5 and sets that mark, after which collect() writes the positions of all four
	// blocks, not just of this one.
	graph.move(new Map([[sum, { x: 5.4, y: 6 }]]));
	const stored = graph.collect();
	expect(stored["editorData"].locations).toContainEqual({ blockId: sum.id, x: 5, y: 6 });
	undo();
	expect(graph.collect()).not.toHaveProperty("editorData");

	// Somebody else has added a block, and no position for it.
	stored["blocks"].push(new NodeMaterialBlock("FogBlock").serialize());
	// Four blocks have a stored position and keep it. The fifth is arranged on its own and put
	// below the lowest of them, with a gap of 25.
	graph.show(stored);
	const fog = graph.getPosition(graph.blocks.at(-1)!);
	expect(graph.getPosition(graph.blocks[2]!)).toEqual({ x: 5, y: 6 });
	for (const block of graph.blocks.slice(0, -1)) {
		expect(fog.y).toBeGreaterThan(graph.getPosition(block).y + getBlockHeight(block));
	}
});

test("a new block covers no other and stays in view, as long as there is room", () => {
	const { x, y } = graph.getPosition(blocks.sum);
	const view = { from: { x: x - 300, y: y - 300 }, to: { x: x + 300, y: y + 300 } };
	const height = getBlockHeight(blocks.sum);
	for (const block of [blocks.color, blocks.light, blocks.pixel]) {
		// Each block is moved before the next one looks for room, because findRoom() avoids the
		// positions that all blocks have at that moment.
		graph.move(new Map([[block, graph.findRoom(view, getBlockHeight(block))!]]));
	}
	const positions = graph.blocks.map((block) => graph.getPosition(block));
	for (const position of positions) {
		expect(Math.hypot(position.x - x, position.y - y)).toBeLessThan(300);
		// Two blocks overlap when they are too close in both directions, so each position may find
		// only itself.
		expect(positions.filter((other) => Math.abs(other.x - position.x) < blockWidth && Math.abs(other.y - position.y) < height)).toEqual([
			position,
		]);
	}
	// The places tried start 15 to the right of the sum block's corner and end at 250 - 170 - 15 =
	// 65, all within its width of 170. The height leaves no room below it either.
	expect(graph.findRoom({ from: { x, y }, to: { x: x + 250, y: y + 150 } }, height)).toBeNull();
});

test("wires that would close a circle are refused, and a second one takes the place of the first", () => {
	const { color, sum, light } = blocks;
	const wire = (from: NodeMaterialBlock, to: NodeMaterialBlock, input: string) => ({ from, output: "output", to, input });
	// The light block already takes from the sum block, so the search back from it finds its
	// target. Types are compared first: only a wire that fits by type gets the answer about the
	// circle.
	expect(graph.findRefusal(wire(light, sum, "right"))).toContain("circle");
	expect(graph.findRefusal(wire(sum, sum, "right"))).toContain("circle");
	// Connections are kept by the name of the input, so this wire overwrites the one from the sum
	// block; the undo step has kept that one.
	graph.connect(wire(color, light, "color"));
	expect(light.connections.get("color")!.block).toBe(color);
	undo();
	expect(light.connections.get("color")!.block).toBe(sum);
});

test("a wire that ends where nothing is leads to a new block that fits, and one undo takes both away", () => {
	const { light } = blocks;
	// The loose end is an input, so the new block has to be the one that gives.
	const end = { block: light, plug: "normal", isInput: true };
	const found = graph.listNewBlocks(end).map(({ block }) => block);
	const titles = found.map(({ title }) => title);
	expect(titles).not.toContain("World Matrix");
	// Both fit. Blocks whose output has the same first type as the input come first; among equals,
	// the order of the groups stays.
	expect(titles.indexOf("Normal")).toBeLessThan(titles.indexOf("Number"));
	graph.add(found[titles.indexOf("Texture")]!, { x: 0, y: 0 }, end);
	expect(light.connections.get("normal")).toEqual({ block: graph.selected[0], output: "rgb" });
	undo();
	expect([graph.blocks.length, light.connections.has("normal")]).toEqual([4, false]);
});

test("blocks are copied with the wires between them, and removed with theirs; the pixel's output stays", () => {
	const { color, sum, pixel } = blocks;
	// Only the wire between these two is copied. The one from the sum block to the light block is
	// stored with the light block, which isn't selected.
	graph.select([color, sum]);
	expect(graph.paste(graph.copySelected())).toBe(true);
	expect(graph.blocks).toHaveLength(6);
	// paste() selects the copies in the order of the text: first that of the colour, then that of
	// the sum.
	const [, copy] = graph.selected as [NodeMaterialBlock, NodeMaterialBlock];
	expect(copy.connections.get("left")!.block).toBe(graph.selected[0]);
	expect(new Set(graph.blocks.map(({ id }) => id)).size).toBe(6);
	// A copy of the list, since the graph keeps the array it is given as the selection, and edits
	// change `blocks` in place.
	graph.select([...graph.blocks]);
	graph.removeSelected();
	// With everything selected, no output would be left, so `removable` holds back one. It loses
	// its wire, because the giving block is gone.
	expect(graph.blocks).toEqual([pixel]);
	expect(pixel.connections.size).toBe(0);
	undo();
	expect(pixel.connections.size).toBe(1);
	redo();
	expect(graph.blocks).toEqual([pixel]);
	expect(graph.paste("no blocks")).toBe(false);
	// The failed paste made no step, so this takes back the removal, and all six blocks are there
	// again.
	undo();
	graph.select([], [getWireKey({ to: pixel, input: "rgb" })]);
	graph.removeSelected();
	expect([graph.blocks.length, pixel.connections.size]).toEqual([6, 0]);

	graph.select([color]);
	const text = graph.copySelected();
	graph.paste(text);
	// Without an area, a paste goes below all blocks, including the copies of the first paste. So
	// 6 + 2 + 2 blocks would be ten, but the removed ones are counted in the expectation as it
	// stands.
	graph.paste(text);
	const positions = graph.blocks.map((block) => JSON.stringify(graph.getPosition(block)));
	expect(new Set(positions).size).toBe(8);
});

test("copies land where the user looks, also from another graph, and the output that is there takes their wires", () => {
	graph.select([...graph.blocks]);
	const text = graph.copySelected();
	const other = makeMaterialGraph("");
	const output = new NodeMaterialBlock("FragmentOutputBlock");
	other.show({ customType: other.kind.customType, blocks: [output.serialize()] });
	const area = { from: { x: 5000, y: 5000 }, to: { x: 9000, y: 9000 } };
	other.paste(text, area);
	const [pixel, ...added] = other.blocks;
	expect([added.length, added.some((block) => block.getClassName() === "FragmentOutputBlock")]).toEqual([3, false]);
	// In place of the copied output, paste() uses the one that is there, so the wire of the copied
	// light block ends at it.
	expect(pixel!.connections.get("rgb")!.block).toBe(added.find((block) => block.getClassName() === "LightBlock"));
	for (const { x, y } of added.map((block) => other.getPosition(block))) {
		expect([x > 5000 && x < 9000, y > 5000 && y < 9000]).toEqual([true, true]);
	}
	// The state from before the paste also holds the connections of the old output, so its new
	// wire goes along with the three blocks.
	undo();
	expect([other.blocks, pixel!.connections.size]).toEqual([[pixel], 0]);
});

test("pasting only an output that is there already selects that one", () => {
	const { pixel, color } = blocks;
	// Steps of earlier tests may still be there; without them, the empty stack at the end proves
	// that this paste made none.
	clearUndoRedo();
	graph.select([pixel]);
	const text = graph.copySelected();
	// Selects something else, so that the selection expected below can only come from paste().
	graph.select([color]);
	expect(graph.paste(text, { from: { x: 0, y: 0 }, to: { x: 2000, y: 2000 } })).toBe(true);
	expect([graph.blocks.length, graph.selected]).toEqual([4, [pixel]]);
	expect(stack).toEqual([]);
});

test("instead of a second output, the one that is there is selected, and takes the wire that was pulled to it", () => {
	const { pixel, sum } = blocks;
	// The list has titles and no class names, so a block is made from each entry to find the one
	// for the output.
	const output = graph.listNewBlocks(null).find(({ block }) => block.make().getClassName() === pixel.getClassName())!.block;
	graph.add(output, { x: 0, y: 0 });
	expect([graph.blocks.length, graph.selected]).toEqual([4, [pixel]]);
	// The existing output is offered to findWire() instead of the new block, and the wire becomes
	// an undo step of its own.
	graph.add(output, { x: 0, y: 0 }, { block: sum, plug: "output", isInput: false });
	// Which input gets the wire is up to findWire(), so all of them are searched.
	const isWired = () => [...pixel.connections.values()].some(({ block }) => block === sum);
	expect(isWired()).toBe(true);
	undo();
	expect(isWired()).toBe(false);
});

test("values that another window has saved leave blocks, selection and undo steps as they are", () => {
	const { color, pixel } = blocks;
	// A colour is an object that can be overwritten in place, which the comparison of
	// `color.value` with `value` needs.
	Object.assign(color, { type: BlockValueTypes.Color4, value: new Color4(1, 1, 1, 1) });
	graph.move(new Map([[color, { x: 900, y: 0 }]]));
	graph.select([color]);
	// Taken after the move, so that the positions in the record match those of the graph. If they
	// differed, show() would replace the blocks.
	const record = structuredClone(graph.collect());
	const change = (className: string, values: object) =>
		Object.assign(
			record["blocks"].find(({ customType }: PlainRecord) => customType.endsWith(className)),
			values,
		);
	// Values and comments aren't part of what describeForm() compares, so show() carries them over
	// into the blocks that are there.
	change("InputBlock", { value: [0.5, 0, 0, 1], comments: "red" });
	const { value } = color;
	expect(graph.show(record)).toBe(true);
	expect([graph.blocks.includes(pixel), graph.selected, color.value === value, color.comments]).toEqual([true, [color], true, "red"]);
	expect([value, graph.collect()]).toEqual([new Color4(0.5, 0, 0, 1), record]);
	undo();
	// The step from before show() still works, because the block that it refers to is still the
	// one in the graph.
	expect(graph.getPosition(color).x).not.toBe(900);

	// Now the record differs in its wires and, since the undo, in its positions as well, so show()
	// reads new blocks and drops the selection.
	change("AddBlock", { inputs: [] });
	expect(graph.show(record)).toBe(false);
	expect([graph.blocks.includes(pixel), graph.selected]).toEqual([false, []]);
});

test("a preview is told of new values, and not of a block that was selected", async () => {
	const setValues = vi.fn();
	// Looks at the graph at once and remembers its form and values before the next line runs, so
	// later changes are measured against these.
	const stop = followGraph(graph, async () => null, setValues);
	graph.select([blocks.color]);
	expect(setValues).toHaveBeenCalledTimes(0);
	blocks.color.value = new Color4(1, 0, 0, 1);
	// Assigning a value doesn't notify the graph, so the test does it.
	graph.onValueChanged.notify();
	// This notification finds the values that the one before has already reported, so the count
	// stays at one.
	graph.select([]);
	expect(setValues).toHaveBeenCalledTimes(1);
	stop();
});

test("a graph is built from copies of its blocks, and its problems are shown at the blocks that are edited", () => {
	// The error names another block object with the same id, as a build from copies would. tell()
	// finds the edited block by that id.
	graph.tell(new GraphError("too many textures", Object.assign(new NodeMaterialBlock("AddBlock"), { id: blocks.sum.id })));
	expect(graph.problem).toEqual({ message: "too many textures", block: blocks.sum, isDrawn: false });
	graph.tell(null);
	expect(graph.problem).toBeNull();
});

/** As others may have written it. */
const spoiled: [name: string, spoil: (record: PlainRecord, blocks: PlainRecord[]) => void, reason: RegExp][] = [
	["another class", (record) => void (record["customType"] = "KORVALE.PBRMaterial"), /"KORVALE.PBRMaterial"/],
	["no class", (record) => void delete record["customType"], /without a class/],
	["an unknown block", (_, blocks) => void (blocks[1]!["customType"] = "KORVALE.HologramBlock"), /"HologramBlock"/],
	["no colour for a pixel", (_, blocks) => void blocks.shift(), /no block "Fragment Output"/],
	[
		"a circle",
		(_, blocks) => void blocks[2]!["inputs"].push({ name: "right", blockId: blocks[1]!["id"], output: "output" }),
		/depends on itself/,
	],
];

test.each(spoiled)("a file with %s isn't opened, says why, and the graph of before stays", (_, spoil, reason) => {
	const before = graph.collect();
	const record = makeRecord();
	// By the order of makeRecord(), the first block is the output, the second the light and the
	// third the sum. A wire from the second to the third therefore closes a circle.
	spoil(record, record["blocks"]);
	expect(() => graph.show(record)).toThrow(reason);
	// show() checks the class, reads all blocks and looks for the required one before it sets any
	// field, so a failure leaves nothing half done.
	expect(graph.collect()).toEqual(before);
});

test.each([
	["material", makeMaterialGraph(""), NodeMaterialBlock, nodeMaterialBlockKinds],
	["effect", makeEffectGraph(), NodeParticleBlock, nodeParticleBlockKinds],
] as const)("a file of a %s with two blocks of each kind holds the same after it was opened", (_, graph, Block, kinds) => {
	const blocks = [...Object.keys(kinds), ...Object.keys(kinds)].map((name) => new Block(name).serialize());
	const record = { customType: graph.kind.customType, id: "a", blocks, uniqueId: 5 };
	graph.show(JSON.parse(JSON.stringify(record)));
	// Comparing texts also compares the order of the keys. `blocks` keeps its place in the record,
	// because collect() overwrites a key that is already there.
	expect(JSON.stringify(graph.collect())).toBe(JSON.stringify(record));
});

test("what a graph holds is the same in the file as long as nobody edits it", () => {
	const record = makeRecord();
	const picture = new NodeMaterialBlock("TextureBlock").serialize();
	const texture = { ...new Texture("assets/wood.png", new Scene(new NullEngine()), {}).serialize(), uScale: 3, level: 0.5 };
	record["blocks"].push(
		{ ...picture, texture, fromLater: { deep: 1 } },
		{ ...picture, id: 99_999, texture: { ...texture, url: "data:image/png;base64,AA==" } },
	);
	// As nobody moves a block, collect() returns this as it was read, with the fields that the
	// graph doesn't use.
	record["editorData"] = { locations: [{ blockId: 1, x: 3, y: 4 }], map: { a: 1 }, fromLater: true };
	// The graph gets a clone, so that a change it made to the record couldn't go unnoticed in the
	// comparison.
	graph.show(structuredClone(record));
	expect(JSON.parse(JSON.stringify(graph.collect()))).toEqual(JSON.parse(JSON.stringify(record)));
	followMoves(graph.blocks, new Map([["assets/wood.png", "assets/floor/wood.png"]]));
	// Finds the first of the two textures, the one with a path; the other holds its picture in the
	// url itself.
	expect(graph.blocks.find(({ isTexture }) => isTexture)!.serialize()["texture"]).toMatchObject({
		name: "assets/floor/wood.png",
		url: "assets/floor/wood.png",
	});
});

test("a removed texture that an undo brings back names its file as it is called by then", () => {
	const record = makeRecord();
	const texture = new Texture("assets/wood.png", new Scene(new NullEngine()), {}).serialize();
	record["blocks"].push({ ...new NodeMaterialBlock("TextureBlock").serialize(), texture });
	graph.show(record);
	graph.select([graph.blocks.at(-1)!]);
	graph.removeSelected();
	// The block is no longer in the graph, but the removal's undo step lists it among its objects,
	// and so the move reaches it.
	followMoves(listUndone(), new Map([["assets/wood.png", "assets/oak.png"]]));
	undo();
	expect(graph.blocks.at(-1)!.serialize()["texture"]).toMatchObject({ name: "assets/oak.png" });
});

test("numbers aren't mixed with colours, also through ranges and gradients; a file that does so is opened, and a new wire mends it", () => {
	const [number, color, range, first, second, system] = [
		"InputBlock",
		"InputBlock",
		"RangeBlock",
		"GradientPointBlock",
		"GradientPointBlock",
		"ParticleSystemBlock",
	].map((className, index) => Object.assign(new NodeParticleBlock(className), { id: index + 1, name: `${className} ${index}` }));
	Object.assign(color!, { type: BlockValueTypes.Color4, value: new Color4(1, 0, 0, 1) });
	// Read from the inside: the number goes into the range, the range into the first gradient
	// point, that one into the second, and the second into the colour of the system. So a number
	// arrives where a colour is wanted.
	first!.connect("value", range!.connect("low", number!));
	system!.connect("color", second!.connect("before", first!));
	const graph = makeEffectGraph();
	const blocks = [number, color, range, first, second, system].map((block) => block!.serialize());
	graph.show({ customType: graph.kind.customType, blocks });
	// Takes indexes, since show() makes new blocks in the order of the list, and tries the first
	// output of the giving block.
	const refuses = (from: number, to: number, input: string) => {
		const block = graph.blocks[from]!;
		return graph.findRefusal({ from: block, output: block.kind.outputs[0]!, to: graph.blocks[to]!, input }) !== null;
	};
	const [numbers, colors, ranges, points, ends, systems] = [0, 1, 2, 3, 4, 5] as const;
	// The file is opened in spite of the mixture, which is reported at the range and not at the
	// number or the system.
	expect(findMixture(graph)).toMatchObject({ block: graph.blocks[ranges], message: expect.stringContaining("wants colours") });
	expect([refuses(numbers, ranges, "high"), refuses(numbers, ends, "value")]).toEqual([true, true]);
	// A position takes a number even in a gradient of colours. The range is refused as a value for
	// as long as a number feeds it.
	expect([refuses(numbers, ends, "position"), refuses(colors, ends, "value"), refuses(ranges, ends, "value")]).toEqual([
		false,
		false,
		true,
	]);
	// Replaces the number at this input, so that colours run through the whole chain.
	graph.connect({ from: graph.blocks[colors]!, output: "output", to: graph.blocks[ranges]!, input: "low" });
	expect(findMixture(graph)).toBeNull();
	expect([refuses(ranges, ends, "value"), refuses(points, systems, "size")]).toEqual([false, true]);
	// allows() sets the type for a moment, checks the wires that leave the block and puts the old
	// type back. As a number, this block would no longer suit the range.
	expect(graph.allows(graph.blocks[colors]!, { type: BlockValueTypes.Float })).toBe(false);
});
