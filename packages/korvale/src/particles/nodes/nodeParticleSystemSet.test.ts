/*
 * Checks the way from a graph of blocks to running particle systems: building, saving and loading,
 * inputs with nothing behind them, and cleaning up after failures. Graphs come from makeGraph or
 * setToDefault, are built in a scene on a NullEngine, and are judged by the fields of the systems,
 * their records, or the particles alive after some _advance calls. Each test gets a new scene,
 * since several compare its whole lists of systems and textures.
 */
import { beforeEach, expect, test } from "vitest";
import {
	BlockValueTypes,
	type BoxParticleEmitter,
	Color4,
	GPUParticleSystem,
	MeshBuilder,
	NodeParticleBlock,
	NodeParticleSystemSet,
	NullEngine,
	nodeParticleBlockKinds,
	ParticleSystem,
	type PlainRecord,
	Scene,
	Vector3,
} from "../../index.ts";

let scene: Scene;
beforeEach(() => {
	scene = new Scene(new NullEngine());
});

type AddBlock = (className: string, inputs?: Record<string, NodeParticleBlock>) => NodeParticleBlock;
type AddInput = (value: number | Vector3 | Color4) => NodeParticleBlock;

/** A graph written down as briefly as possible. */
function makeGraph(make: (block: AddBlock, input: AddInput) => void): NodeParticleSystemSet {
	const set = new NodeParticleSystemSet("effect");
	// Sources are made before the block that uses them, so they precede it in attachedBlocks and
	// the block made last also ends the record. The refusal test at the end counts on that order.
	const add: AddBlock = (className, inputs = {}) => {
		const block = new NodeParticleBlock(className);
		for (const [name, from] of Object.entries(inputs)) {
			block.connect(name, from);
		}
		set.attachedBlocks.push(block);
		return block;
	};
	const give: AddInput = (value) => {
		const type = typeof value === "number" ? "Float" : value instanceof Vector3 ? "Vector3" : "Color4";
		return Object.assign(add("InputBlock"), { value, type: BlockValueTypes[type] });
	};
	make(add, give);
	return set;
}

/**
 * The range from 2 to 5 feeds a lifetime and a point of the size gradient, and both systems use
 * one texture block, so blocks with several readers are covered too.
 */
const fire = () =>
	makeGraph((block, input) => {
		const texture = block("ParticleTextureSourceBlock");
		texture.url = "assets/flame.png";
		const life = block("RangeBlock", { low: input(2), high: input(5) });
		const shape = block("BoxShapeBlock", { minEmitBox: input(new Vector3(-1, 0, 0)) });
		const born = block("GradientPointBlock", { position: input(0), value: input(1) });
		const size = block("GradientPointBlock", { before: born, position: input(1), value: life });
		const sheet = block("SpriteSheetBlock", { end: input(7), width: input(32), height: input(32) });
		block("ParticleSystemBlock", { texture, lifeTime: life, shape, size, sheet, capacity: input(10), isLocal: input(1) });
		block("GPUParticleSystemBlock", { texture, lifeTime: input(3), color: input(new Color4(1, 0, 0, 1)), emitRate: input(70) });
	});

test("one graph gives systems of both kinds, with ranges, gradients, sheet, shape and texture", async () => {
	const set = await fire().buildAsync(scene, false, "/project/");
	const [counted, onCard] = set.systems as [ParticleSystem, GPUParticleSystem];
	expect([counted.constructor, onCard.constructor, scene.particleSystems]).toEqual([ParticleSystem, GPUParticleSystem, set.systems]);
	expect(counted).toMatchObject({
		isNodeGenerated: true,
		minLifeTime: 2,
		maxLifeTime: 5,
		isLocal: true,
		endSpriteCellID: 7,
		spriteCellWidth: 32,
	});
	// The first point has the single number 1, which becomes both factors. The second takes over
	// the range: low 2 and high 5.
	expect(counted.getSizeGradients()).toMatchObject([
		{ gradient: 0, factor1: 1, factor2: 1 },
		{ gradient: 1, factor1: 2, factor2: 5 },
	]);
	expect((counted.particleEmitterType as BoxParticleEmitter).minEmitBox.x).toBe(-1);
	// A single value fills both ends: the red input also arrives as color2, whose green is 0.
	expect(onCard).toMatchObject({ isNodeGenerated: true, emitRate: 70, maxLifeTime: 3, color2: { g: 0 } });
	expect(onCard.particleTexture).toMatchObject({ name: "assets/flame.png" });

	const mesh = MeshBuilder.CreateBox("hearth", {}, scene);
	set.emitterNode = mesh;
	set.start();
	expect(set.systems.every(({ emitter, isStarted }) => emitter === mesh && isStarted)).toBe(true);
	set.dispose();
	expect([scene.particleSystems, mesh.isDisposed()]).toEqual([[], false]);
});

test("a graph comes back from its record with ids, values and layout", () => {
	const graph = fire();
	graph.editorData = { locations: [{ blockId: graph.attachedBlocks[0]!.id, x: 5, y: 6 }] };
	const record = graph.serialize();
	// structuredClone throws on functions, so the record has to be plain data. The ids must
	// survive because editorData refers to blocks by them.
	expect(NodeParticleSystemSet.Parse(structuredClone(record)).serialize()).toEqual(record);
});

test("the graph of new files shows something", async () => {
	const graph = new NodeParticleSystemSet("new");
	graph.setToDefault();
	const set = await NodeParticleSystemSet.Parse(graph.serialize()).buildAsync(scene);
	set.start();
	scene.useConstantAnimationDeltaTime = true;
	// 30 steps of 1/60 make half a second. At the default rate of 100 a second that is about 50
	// particles, and none has ended yet, as each lives for at least one second.
	for (let frame = 0; frame < 30; frame++) {
		set.systems[0]!._advance(1 / 60);
	}
	expect(scene.getActiveParticles()).toBeGreaterThan(30);
});

test("particles fly from each of the nine shapes", async () => {
	const shapes = Object.keys(nodeParticleBlockKinds).filter((name) => name.endsWith("ShapeBlock"));
	// If the filter found no names, the loop below would pass without testing a shape.
	expect(shapes).toHaveLength(9);
	scene.useConstantAnimationDeltaTime = true;
	for (const name of shapes) {
		const graph = makeGraph((block) => void block("ParticleSystemBlock", { shape: block(name) }));
		const set = await graph.buildAsync(scene);
		set.start();
		set.systems[0]!._advance(0.5);
		expect([name, scene.getActiveParticles() > 0]).toEqual([name, true]);
		// Otherwise the particles of this shape would still count for the next one.
		set.dispose();
	}
});

const systemKinds = ["ParticleSystemBlock", "GPUParticleSystemBlock"];

/** Each input of both kinds of systems, with each kind of range over its values: nothing is connected there yet. */
const unfinished = systemKinds.flatMap((system) => {
	const { inputs, types } = nodeParticleBlockKinds[system]!;
	// An input that takes ranges gives one case, one that takes gradients gives two.
	return inputs.flatMap((input) => [
		...(types[input]!.includes("range") ? [[system, input, "range"] as const] : []),
		...(types[input]!.includes("gradient") ? [[system, input, "gradient"] as const, [system, input, "gradient of ranges"] as const] : []),
	]);
});

test.each(unfinished)('%s: "%s" takes a new %s, and one with a value of the other kind', async (system, input, way) => {
	const wanted = input === "color" ? new Color4(0.1, 0.2, 0.3, 1) : 123.75;
	// Three rounds: nothing connected, a fitting value, and one of the other kind. The fitting
	// values must not occur among the defaults, because the record's text is searched for them.
	for (const value of [null, wanted, input === "color" ? 123.75 : new Color4(1, 0, 0, 1)]) {
		const graph = makeGraph((block, give) => {
			const add = (className: string, input: string) => block(className, value === null ? undefined : { [input]: give(value) });
			const range = () => add("RangeBlock", "high");
			const point = () => (way === "gradient" ? add("GradientPointBlock", "value") : block("GradientPointBlock", { value: range() }));
			// In a gradient, the value sits in the earlier point, which has no position, while the
			// later one has a position but no value.
			block(system, { [input]: way === "range" ? range() : block("GradientPointBlock", { before: point(), position: give(1) }) });
		});
		const set = await NodeParticleSystemSet.Parse(graph.serialize()).buildAsync(scene);
		const text = JSON.stringify(set.systems[0]!.serialize());
		// JSON writes NaN and infinite numbers as null, so this also catches ends that were worked
		// out from nothing.
		expect(text).not.toContain("null");
		expect(text.includes(JSON.stringify(wanted instanceof Color4 ? wanted.asArray() : wanted))).toBe(value === wanted);
		set.start();
		set.systems[0]!._advance(0.5);
		set.dispose();
	}
});

test.each(systemKinds)("a %s that can't be built leaves nothing in the scene", async (kind) => {
	// The first system and its texture exist already when the capacity of 1e15 makes the second
	// one throw, so the empty lists show that finished parts are taken back too.
	const graph = makeGraph((block, input) => {
		const texture = block("ParticleTextureSourceBlock");
		texture.url = "assets/flame.png";
		block(kind, { texture });
		block("ParticleSystemBlock", { texture: block("ParticleTextureSourceBlock"), capacity: input(1e15) });
	});
	await expect(graph.buildAsync(scene)).rejects.toThrow();
	expect([scene.particleSystems, scene.textures]).toEqual([[], []]);
});

// The second row copies the third input of the last block, in fire the colour of the GPU system,
// and connects it to size as well.
test.each<[string, (blocks: PlainRecord[]) => void, string]>([
	["an unknown block", (blocks) => void blocks.push({ customType: "KORVALE.Dream", id: 99 }), "Dream"],
	[
		"a colour where a number belongs",
		(blocks) => void blocks.at(-1)!["inputs"].push({ ...blocks.at(-1)!["inputs"][2], name: "size" }),
		"doesn't take",
	],
])("a record with %s is refused, with the reason", (_name, spoil, reason) => {
	const record = structuredClone(fire().serialize());
	spoil(record["blocks"]);
	expect(() => NodeParticleSystemSet.Parse(record)).toThrow(reason);
});
