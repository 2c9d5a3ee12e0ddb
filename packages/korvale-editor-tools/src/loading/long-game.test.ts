/*
 * Plays 3600 frames of seeded random changes to a small level, then checks two things. First, the
 * running scene must match a second one loaded from its serialized text, compared through
 * positions, bounds, ray hits, bodies and shadow casters. Then, once everything made has been
 * disposed of, the list lengths must be back at their starting values and weak references to the
 * made nodes must be empty. `change` and the test share one set of live nodes, and the makers in
 * `kinds` rely on the material, light and skeleton that `makeLevel` creates.
 */
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import {
	Animation,
	Bone,
	DirectionalLight,
	FileReading,
	FreeCamera,
	listNames,
	type Mesh,
	MeshBuilder,
	type Node,
	NullEngine,
	ParticleSystem,
	PhysicsAggregate,
	PhysicsShapeType,
	PointLight,
	Ray,
	Scene,
	SceneSerializer,
	ShadowGenerator,
	Skeleton,
	StandardMaterial,
	startPhysics,
	TransformNode,
	Vector3,
} from "korvale";
import { expect, onTestFinished, test } from "vitest";
import { parsePhysicsAggregate, serializePhysicsAggregate } from "../physics/aggregate-record.ts";
import { loadScene } from "./load-scene.ts";

// The flag is set while Node is already running, so `gc` appears only in contexts created
// afterwards. That is why it is fetched from a new one.
setFlagsFromString("--expose-gc");
const collectGarbage = runInNewContext("gc") as () => void;

type Placed = TransformNode | PointLight | FreeCamera;

/**
 * Needs the "paint" material and the "sun" light with its shadow generator in the scene. Each box
 * joins the generator's render list, so disposal has to take it out there too, or "casters" in
 * `count` stays too high.
 */
const box = (name: string, scene: Scene) => {
	const mesh = MeshBuilder.CreateBox(name, { size: 40 }, scene);
	mesh.material = scene.getMaterialByName("paint");
	(scene.getLightByName("sun") as DirectionalLight).getShadowGenerator()!.addShadowCaster(mesh);
	return mesh;
};

/** What a game makes while it runs. */
const kinds: ((scene: Scene) => Placed)[] = [
	(scene) => new TransformNode("group", scene),
	(scene) => {
		const car = new TransformNode("car", scene);
		const wheel = box("wheel", scene);
		wheel.parent = car;
		const second = wheel.createInstance("second wheel");
		second.parent = car;
		second.position.x = 100;
		return car;
	},
	(scene) => {
		const crate = box("crate", scene);
		crate.position.y = 200;
		crate.metadata = { physicsAggregate: serializePhysicsAggregate(new PhysicsAggregate(crate, PhysicsShapeType.BOX, { mass: 2 })) };
		// The first aggregate serves only to write the record. Its body goes before
		// `parsePhysicsAggregate` builds one from that record.
		crate.physicsBody!.dispose();
		parsePhysicsAggregate(crate, crate.metadata.physicsAggregate);
		return crate;
	},
	(scene) => box("tree", scene).addLODLevel(500, box("far tree", scene)).addLODLevel(5000, null),
	(scene) => {
		// A box has 24 vertices with four bone influences each, hence 96 values. All indices are 0
		// and only the first weight of each four is 1, so every vertex fully follows bone 0.
		const figure = box("figure", scene);
		figure.setVerticesData("matricesIndices", new Float32Array(96));
		figure.setVerticesData(
			"matricesWeights",
			Float32Array.from({ length: 96 }, (_, index) => (index % 4 ? 0 : 1)),
		);
		figure.skeleton = scene.skeletons[0]!;
		return figure.refreshBoundingInfo({ applySkeleton: true });
	},
	(scene) => {
		const lift = box("lift", scene);
		const animation = new Animation("rise", "position.y", 60, Animation.ANIMATIONTYPE_FLOAT);
		animation.setKeys([
			{ frame: 0, value: 0 },
			{ frame: 60, value: 100 },
		]);
		// The animation loops, so it never ends by itself. It has to go with the lift for
		// "animations" in `count` to return to its start.
		scene.beginDirectAnimation(lift, [animation], 0, 60, true);
		return lift;
	},
	(scene) => {
		const chimney = box("chimney", scene);
		const smoke = new ParticleSystem("smoke", 20, scene);
		smoke.emitter = chimney;
		smoke.start();
		return chimney;
	},
	(scene) => new PointLight("lamp", new Vector3(0, 50, 0), scene),
	(scene) => new FreeCamera("camera", new Vector3(0, 50, 0), scene),
];

function makeLevel(): Scene {
	const scene = new Scene(new NullEngine());
	// Each render advances time by a fixed step, so results don't depend on how fast the loop
	// runs.
	scene.useConstantAnimationDeltaTime = true;
	scene.enablePhysics(new Vector3(0, -981, 0));
	scene.activeCamera = new FreeCamera("player", new Vector3(0, 100, -1000), scene);
	new StandardMaterial("paint", scene);
	new ShadowGenerator(16, new DirectionalLight("sun", new Vector3(0, -1, 0), scene));
	new Bone("bone", new Skeleton("bones", "bones", scene)).position.x = 30;
	const ground = MeshBuilder.CreateGround("ground", { width: 4000, height: 4000 }, scene);
	ground.metadata = { physicsAggregate: serializePhysicsAggregate(new PhysicsAggregate(ground, PhysicsShapeType.BOX)) };
	return scene;
}

/** The same numbers in each run. */
function createDice(): (sides: number) => number {
	// The first product is 7 * 48271 = 337897, so a first roll with 6 sides gives 1. Products stay
	// below 2^53 and are therefore exact, and the seed never becomes 0, from which it could not
	// recover.
	let seed = 7;
	return (sides) => {
		seed = (seed * 48271) % 2147483647;
		return seed % sides;
	};
}

/** Changes one thing of the scene, as scripts do between frames. */
function change(scene: Scene, made: Set<Placed>, dice: (sides: number) => number): void {
	const all = [...made];
	// With an empty set, `|| 1` avoids a remainder by 0, which is NaN. Both picks are then
	// undefined and only the first act has an effect. Both can also be the same node.
	const [one, other] = [all[dice(all.length || 1)], all[dice(all.length || 1)]];
	const add = (node: Placed) => {
		node.position.x = dice(2000) - 1000;
		node.position.z = dice(2000) - 1000;
		made.add(node);
	};
	// Cloning stops at 10 descendants, since copies of nested groups would multiply. A node is
	// never hung below itself or its own descendants, which would make a cycle.
	const acts = [
		() => add(kinds[dice(kinds.length)]!(scene)),
		() => one && one.getDescendants().length < 10 && add(one.clone(`${one.name}'`, one.parent) as Placed),
		() => one?.setEnabled(!one.isEnabled(false)),
		() => one instanceof TransformNode && one.scaling.copyFrom(Vector3.One().scale(0.5 + dice(4) / 4)),
		() => one && other && one !== other && !other.isDescendantOf(one) && (one.parent = dice(2) ? other : null),
		() => one?.dispose(),
	];
	acts[dice(acts.length)]!();
	// Disposing of a parent takes its descendants along, and these may be in the set as well, so
	// the whole snapshot is checked and not just `one`.
	for (const node of all.filter((node) => node.isDisposed())) {
		made.delete(node);
	}
	// The oldest go, as enemies and bullets do.
	if (made.size > 40) {
		all[0]!.dispose();
	}
}

/**
 * Adding 0 turns -0 into 0, which `toEqual` tells apart: -0.04 is rounded to -0 and ends as 0.
 */
const round = ({ x, y, z }: Vector3) => [x, y, z].map((value) => Math.round(value * 10) / 10 + 0);

const countBodies = (scene: Scene) => [...scene.transformNodes, ...scene.meshes].filter(({ physicsBody }) => physicsBody).length;

/** What the scene shows, and what is met in it. */
function describe(scene: Scene) {
	// A grid of 20 by 20 rays pointing down, 100 apart, from -950 to 950 on both axes. Ray 21
	// starts at x = -850, z = -850.
	const rays = Array.from(
		{ length: 400 },
		(_, at) => new Ray(new Vector3((at % 20) * 100 - 950, 5000, Math.floor(at / 20) * 100 - 950), new Vector3(0, -1, 0), 9999),
	);
	// Keys of name and id make the comparison independent of the order in the scene's lists.
	const byId = <T extends { id: string }>(objects: readonly T[], read: (object: T) => unknown) =>
		Object.fromEntries(objects.map((object) => [`${(object as { name?: string }).name} ${object.id}`, read(object)]));
	// Without `false`, `isEnabled` also takes the ancestors into account, whereas `change` toggles
	// the node's own flag.
	const isAlive = (node: Node) => ({ isEnabled: node.isEnabled(), at: round(node.getWorldMatrix().getTranslation()) });
	return {
		nodes: byId([...scene.transformNodes, ...scene.lights, ...scene.cameras], isAlive),
		meshes: byId(scene.meshes, (mesh) => ({
			...isAlive(mesh),
			box: [mesh.getBoundingInfo().boundingBox.minimumWorld, mesh.getBoundingInfo().boundingBox.maximumWorld].map(round),
			levels: mesh.isAnInstance ? [] : (mesh as Mesh).getLODLevels().map(({ mesh }) => mesh?.id),
			mass: mesh.physicsBody?.getMassProperties().mass,
		})),
		hits: rays.map((ray) => scene.pickWithRay(ray)!.pickedMesh?.id),
		bodies: countBodies(scene),
		casters: [...(scene.getLightByName("sun") as DirectionalLight).getShadowGenerator()!.getShadowMap()!.renderList!]
			.map(({ id }) => id)
			.sort(),
	};
}

async function reopen(scene: Scene): Promise<Scene> {
	const text = JSON.stringify(await SceneSerializer.SerializeAsync(scene));
	// Answers every request with the same text, whatever the name. As `read` is shared by the
	// whole module, it is reset when the test finishes, even after a failed expectation.
	FileReading.read = async () => new TextEncoder().encode(text).buffer;
	onTestFinished(() => {
		FileReading.read = null;
	});
	const second = new Scene(new NullEngine());
	await loadScene("/game/", "level.korvale", second);
	return second;
}

const count = (scene: Scene) => [
	...listNames.map((name) => [name, scene[name].length]),
	["animations", scene.animatables.length],
	["bodies", countBodies(scene)],
	["casters", (scene.getLightByName("sun") as DirectionalLight).getShadowGenerator()!.getShadowMap()!.renderList!.length],
];

test("after a minute of changes a game is as if it had been built that way, and nothing is left of what it has removed", async () => {
	await startPhysics();
	const scene = makeLevel();
	const atStart = count(scene);
	const remains: WeakRef<object>[] = [];
	// The set and the second scene live in a function of their own, so that no variable of the
	// test still holds them when garbage is collected.
	await (async () => {
		const made = new Set<Placed>();
		const dice = createDice();
		for (let frame = 0; frame < 3600; frame++) {
			const before = new Set(made);
			change(scene, made, dice);
			remains.push(...[...made].filter((node) => !before.has(node)).map((node) => new WeakRef(node)));
			scene.render();
		}
		// Without enough nodes left, the comparison below would prove little.
		expect(made.size).toBeGreaterThan(10);
		const second = await reopen(scene);
		expect(describe(scene)).toEqual(describe(second));
		second.dispose();
		for (const node of made) {
			node.dispose();
		}
		// The scene remembers its latest changes, and what could be picked last.
		for (let number = 0; number < 200; number++) {
			new TransformNode("another", scene).dispose();
		}
	})();
	scene.render();
	scene.pick(0, 0);
	expect(count(scene)).toEqual(atStart);
	// A weak reference holds its object until the present task has ended.
	await new Promise((resolve) => setTimeout(resolve, 10));
	collectGarbage();
	// Collected nodes add nothing to the list, and those still held add their names, so a failure
	// shows which kind stayed.
	expect(remains.flatMap((reference) => (reference.deref() as Node | undefined)?.name ?? [])).toEqual([]);
	scene.dispose();
});
