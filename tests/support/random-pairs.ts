/*
 * Changes copies of one scene at random and checks what a merge has made of them. `addLists`
 * prepares a scene, and `editAtRandom` applies entries of `sceneEdits` or `listEdits` to it.
 * `look` then turns a scene into texts by id and name, and `findLosses` compares four such looks:
 * before, theirs, ours and merged. A change by one side must have survived, and where both changed
 * the same value, ours must have won. This works only if an object has the same id in all four.
 */
import {
	type AbstractMesh,
	ClusteredLightContainer,
	Color3,
	CreateGroundVertexData,
	InstancedMesh,
	type Light,
	type Material,
	Mesh,
	MeshBuilder,
	type PBRMaterial,
	type PointLight,
	type Scene,
	type StandardMaterial,
	type TransformNode,
	Vector3,
} from "korvale";
import { assignMaterial } from "../../src/editor/edits/assign-material.ts";
import { isCollisionMesh } from "../../src/tools/guards/nodes.ts";
import type { Random } from "./random-edits.ts";

// What two people change in one scene, each in a clone of the project, and what must have become of it afterwards.

const getColor = (material: Material): Color3 | undefined =>
	(material as StandardMaterial).diffuseColor ?? (material as PBRMaterial).albedoColor; // a multi-material has none

/** Values by object and name, as texts. */
export type Look = Map<string, Map<string, string>>;

/** Levels of detail and colliders follow the mesh to which they belong. */
const listMeshes = (scene: Scene) => {
	// Besides levels and colliders, this leaves out instances whose source is a collider.
	const isOwn = (mesh: AbstractMesh) =>
		!("_masterMesh" in mesh && mesh._masterMesh) &&
		!isCollisionMesh(mesh) &&
		!(mesh instanceof InstancedMesh && isCollisionMesh(mesh.sourceMesh));
	return scene.meshes.filter(isOwn);
};
const listLights = (scene: Scene) => scene.lights.filter((light) => !(light instanceof ClusteredLightContainer));
const listNodes = (scene: Scene) => [...scene.transformNodes, ...listMeshes(scene), ...listLights(scene)];

interface Lists {
	/** They have no ids, so that only a merge has to find out which is which: here they are known by `place`. */
	stops: { name: string; place: number; wait: number }[];
	/** They run in this order. */
	scripts: { key: string }[];
}

const getGroup = (scene: Scene) => scene.getTransformNodeById("group")!; // nobody removes it
const getLists = (scene: Scene) => getGroup(scene).metadata as Lists;
const getKeys = (scene: Scene) => getGroup(scene).animations[0]!.getKeys();

/** What the scene of every kind lacks: lists that are long enough to be sorted. */
export function addLists(scene: Scene): void {
	const places = Array.from({ length: 30 }, (_, index) => index);
	// Stops at even places have names of their own, "Stop 4", while the 15 at odd places are all
	// called "Stop", so a name alone doesn't tell them apart.
	const stops = places.map((place) => ({ name: place % 2 ? "Stop" : `Stop ${place}`, place, wait: 5 }));
	const scripts = places.map((place) => ({ key: `${place}.ts`, enabled: true }));
	getGroup(scene).metadata = { stops, scripts } satisfies Lists;
	// The value of a key serves as its identity in `look`: key 7 starts at frame 70 and is still
	// key 7 after it has moved.
	getGroup(scene).animations[0]!.setKeys(places.map((value) => ({ frame: 10 * value, value })));
}

export function look(scene: Scene): Look {
	const found: Look = new Map();
	// `JSON.stringify` returns undefined for undefined, which becomes "none". `findLosses` relies
	// on this word for a missing parent or source, and other ids have to be read with
	// `JSON.parse`.
	const note = (id: string, values: object) =>
		found.set(id, new Map(Object.entries(values).map(([name, value]) => [name, JSON.stringify(value) ?? "none"])));
	for (const node of listNodes(scene)) {
		const { position, rotation, scaling, rotationQuaternion } = node as TransformNode; // lights lack some
		const { material, visibility, sourceMesh } = node as AbstractMesh & { sourceMesh?: Mesh };
		const { intensity, range, diffuse } = node as PointLight;
		// The vertex count and the first coordinate stand for the whole geometry, which is enough
		// to notice a `reshape`.
		const mesh =
			node instanceof Mesh
				? {
						material: material?.id,
						visibility,
						shape: [node.getTotalVertices(), node.getVerticesData("position")?.[0]],
						skeleton: node.skeleton?.name,
						morph: node.morphTargetManager?.getTarget(0).influence,
						mass: node.physicsAggregate?.body.getMassProperties().mass,
					}
				: {};
		const light = diffuse ? { intensity, range, diffuse: diffuse.asArray() } : {};
		// A quaternion goes before the angles. Rounding to thousandths hides small differences
		// from converting and saving: 0.33333 and 0.33334 are both 333.
		const turn = (rotationQuaternion ?? rotation)?.asArray().map((value) => Math.round(value * 1000));
		const place = { parent: node.parent?.id, position: position?.asArray(), turn, scaling: scaling?.asArray() };
		note(node.id, { name: node.name, isEnabled: node.isEnabled(false), ...place, ...mesh, ...light, source: sourceMesh?.id });
	}
	// Materials are found through the meshes that wear them, so one that nobody wears any more is
	// missing from the look, even if the scene still has it.
	for (const material of listMeshes(scene).flatMap(({ material }) => material ?? [])) {
		note(`material ${material.id}`, { alpha: material.alpha, color: getColor(material)?.asArray() });
	}
	// `place` becomes the id and is not compared itself, so a renamed stop is still the same stop.
	for (const { place, ...stop } of getLists(scene).stops) {
		note(`stop ${place}`, stop);
	}
	note("scripts", { order: getLists(scene).scripts.map(({ key }) => key) });
	for (const { value, frame } of getKeys(scene)) {
		note(`key ${value}`, { frame });
	}
	for (const { uniqueId, speedRatio } of listGroups(scene)) {
		note(`group ${uniqueId}`, { speedRatio });
	}
	const { fogDensity, fogStart, ambientColor, iblIntensity } = scene;
	note("scene", { fogDensity, fogStart, ambient: ambientColor.asArray(), iblIntensity });
	return found;
}

/** `number` is a new value. */
type Edits = Record<string, (scene: Scene, random: Random, number: number) => unknown>;

/**
 * The number must not be zero, as many edits divide by it. With different numbers on the two
 * sides, equal edits give different values, and a conflict can be seen.
 */
export const sceneEdits: Edits = {
	rename: (scene, random, number) => (random.pick(listNodes(scene)).name = `Name ${number}`),
	move: (scene, random, number) => (random.pick(listMeshes(scene)).position = new Vector3(number, 0, 0)),
	turn: (scene, random, number) => (random.pick(scene.transformNodes).rotation = new Vector3(0, 1 / number, 0)),
	scale: (scene, random, number) => random.pick(listMeshes(scene)).scaling.set(number, 1, number),
	fade: (scene, random, number) => (random.pick(listMeshes(scene)).visibility = 1 / number),
	switchOff: (scene, random) => random.pick(listLights(scene)).setEnabled(false),
	reparent: (scene, random) => {
		const parent = random.pick(scene.transformNodes);
		// A mesh above the new parent can't become its child, or the hierarchy would be a circle.
		const children = listMeshes(scene).filter((mesh) => mesh !== parent.parent && !parent.isDescendantOf(mesh));
		random.pick(children).parent = parent;
	},
	paint: (scene, random) => assignMaterial(random.pick(listOwnMeshes(scene)), random.pick(listMaterials(scene))),
	// Materials without a colour drop out. If none is left, `pick` gives undefined and nothing
	// happens.
	tint: (scene, random, number) => random.pick(listMaterials(scene).flatMap((material) => getColor(material) ?? []))?.set(1 / number, 0, 0),
	makeClear: (scene, random, number) => (random.pick(listMaterials(scene)).alpha = 1 / number),
	dim: (scene, random, number) => (random.pick<Light>(listLights(scene)).intensity = 1 / number),
	light: (scene, random, number) => (random.pick<Light>(listLights(scene)).diffuse = new Color3(1, 1 / number, 0)),
	bend: (scene, random, number) => {
		const shapes = listOwnMeshes(scene).flatMap(({ morphTargetManager }) => morphTargetManager ?? []);
		shapes.length > 0 && (random.pick(shapes).getTarget(0).influence = 1 / number);
	},
	weigh: (scene, random, number) => {
		const bodies = listOwnMeshes(scene).flatMap(({ physicsAggregate }) => physicsAggregate ?? []);
		bodies.length > 0 && random.pick(bodies).body.setMassProperties({ mass: number });
	},
	nameBones: (scene, random, number) => {
		const skeletons = listOwnMeshes(scene).flatMap(({ skeleton }) => skeleton ?? []);
		skeletons.length > 0 && (random.pick(skeletons).name = `Bones ${number}`);
	},
	hurry: (scene, random, number) => {
		const groups = listGroups(scene);
		groups.length > 0 && (random.pick(groups).speedRatio = number);
	},
	copy: (scene, random, number) => random.pick(listOwnMeshes(scene)).clone(`Copy ${number}`),
	fog: (scene, _, number) => (scene.fogDensity = 1 / number),
	fogStart: (scene, _, number) => (scene.fogStart = number),
	brighten: (scene, _, number) => (scene.ambientColor = new Color3(0, 0, 1 / number)),
	create: (scene, random, number) => {
		const box = MeshBuilder.CreateBox(`Box ${number}`, { size: number }, scene);
		box.material = random.pick(listMaterials(scene));
	},
	createInstance: (scene, random, number) => random.pick(listOwnMeshes(scene)).createInstance(`Instance ${number}`),
	// Writes into the existing geometry, so other meshes that share it change as well.
	reshape: (scene, random, number) =>
		CreateGroundVertexData({ width: number, height: 1, subdivisions: random.pick([1, 2, 3, 4]) }).applyToGeometry(
			random.pick(listOwnMeshes(scene)).geometry!, // as listed
		),
	remove: (scene, random) => {
		// Takes only meshes without children or instances, so that one removal doesn't take other
		// objects with it.
		const isFree = (node: AbstractMesh) => node.getChildren().length === 0 && !(node instanceof Mesh && node.instances.length > 0);
		random.pick(listMeshes(scene).filter(isFree)).dispose();
	},
};

export const listEdits: Edits = {
	renameStop: (scene, random, number) => (random.pick(getLists(scene).stops).name = `Stop ${number}`),
	waitLonger: (scene, random, number) => (random.pick(getLists(scene).stops).wait = number),
	removeStop: (scene, random) => takeOne(getLists(scene).stops, random),
	// Moves one script to the end: taking b from a, b, c leaves a, c, b.
	sortScripts: (scene, random) => getLists(scene).scripts.push(takeOne(getLists(scene).scripts, random)),
	moveKey: (scene, random, number) => {
		random.pick(getKeys(scene)).frame = 10 * number;
		// Keys have to stay in the order of their frames: number 3 puts a key at frame 30, among
		// others.
		getKeys(scene).sort((a, b) => a.frame - b.frame);
	},
	removeKey: (scene, random) => takeOne(getKeys(scene), random),
};

/**
 * Draws an index rather than an item, since `splice` needs the position. The list itself becomes
 * shorter.
 */
const takeOne = <T>(list: T[], random: Random): T => list.splice(random.pick([...list.keys()]), 1)[0]!;

/** Those of which something is still there to be animated. */
const listGroups = (scene: Scene) => {
	// A group counts if at least one of its targets is a listed node or a bone of a listed mesh.
	const bones = new Set<unknown>(listMeshes(scene).flatMap(({ skeleton }) => skeleton?.bones ?? []));
	const nodes = new Set<unknown>(listNodes(scene));
	return scene.animationGroups.filter((group) => group.targetedAnimations.some(({ target }) => bones.has(target) || nodes.has(target)));
};

/** Effects and sprites have none. */
const listOwnMeshes = (scene: Scene) => listMeshes(scene).flatMap((mesh) => (mesh instanceof Mesh && mesh.geometry ? [mesh] : []));
/**
 * The set gives a material one entry however many meshes wear it, so each is equally likely to be
 * picked.
 */
const listMaterials = (scene: Scene): Material[] => [...new Set(listMeshes(scene).flatMap(({ material }) => material ?? []))];

/** Does one of the edits, and returns which. */
export function editAtRandom(edits: Edits, scene: Scene, random: Random, number: number): string {
	const name = random.pick(Object.keys(edits));
	edits[name]!(scene, random, number);
	return name;
}

const place = ["parent", "position", "turn", "scaling"];

/** Compares a scene with what both have made of it. Returns what is wrong, and which objects both have changed in the same place. */
export function findLosses(before: Look, theirs: Look, ours: Look, merged: Look): { losses: string[]; contested: Set<string> } {
	const losses: string[] = [];
	const contested = new Set<string>();
	// Objects that one side removed but the merge still has. They are judged after the loop, when
	// `contested` is complete.
	const returned: string[] = [];
	const toText = (values?: Map<string, string>) => JSON.stringify([...(values ?? [])]);
	// Whether our side has changed or added any material, needed for `isLastCopy` below.
	const hasPainted = [...ours].some(([id, values]) => id.startsWith("material ") && toText(before.get(id)) !== toText(values));
	for (const id of new Set([...before.keys(), ...theirs.keys(), ...ours.keys(), ...merged.keys()])) {
		const [then, there, here, now] = [before, theirs, ours, merged].map((state) => state.get(id));
		if (/^(material|group) /.test(id) && !(now && there && here)) {
			// It goes with the last mesh that wears it, or that it animates, and with it what the other has made of it.
			contested.add(id);
			continue;
		}
		if (!there || !here) {
			const left = there ?? here;
			const [side] = there ? [theirs] : [ours];
			// A new instance on the side that kept the mesh counts as an edit of it, since the
			// instance needs its source.
			const hasNewInstance = [...side].some(([other, values]) => !before.has(other) && values.get("source") === JSON.stringify(id));
			const isEdited = toText(then) !== toText(left) || hasNewInstance;
			const source = left?.get("source") ?? "none";
			// One side removed what the other edited: staying and going are both accepted.
			if (then && isEdited) {
				contested.add(id);
			} else if (source !== "none" && !merged.has(JSON.parse(source))) {
				contested.add(id); // an instance of a mesh that the other has removed
			} else if (now && then) {
				returned.push(id);
			} else if (Boolean(now) !== Boolean(left && !then)) {
				losses.push(`${id} is ${now ? "back" : "gone"}`);
			}
			continue;
		}
		if (!now) {
			losses.push(`${id} is gone`);
			continue;
		}
		// Three different values mean that both changed it, each in another way: 0 before, 3 and 5
		// after. If both wrote 3, there are only two values and no conflict.
		const areBothChanged = (name: string) => new Set([then, there, here].map((state) => state?.get(name))).size === 3;
		// With another parent, the same place means another one.
		const isPlaceMine = there.get("parent") !== here.get("parent") && place.some(areBothChanged);
		for (const [name, value] of now) {
			const [was, their, own] = [then, there, here].map((state) => state?.get(name));
			const isContested = areBothChanged(name);
			if (isContested) {
				contested.add(id);
			}
			// Theirs if they changed it, or else ours: 5 before, 8 theirs and 5 ours expects 8,
			// while 5, 5 and 9 expects 9.
			const expected = their === was || (isPlaceMine && place.includes(name)) ? own : their;
			// If the expected parent is gone from the merge, any parent is accepted.
			const isOrphan = name === "parent" && expected !== undefined && expected !== "none" && !merged.has(JSON.parse(expected));
			// A material stays on the last mesh that wears it as long as its changes are nowhere else.
			const isLastCopy = name === "material" && value === own && hasPainted;
			if (isLastCopy && value !== expected) {
				contested.add(id);
			}
			// Git may make one order of two.
			if (value !== expected && !(isContested && (value === own || name === "order")) && !isOrphan && !isLastCopy) {
				losses.push(`${id}.${name} is ${value}: it was ${was}, theirs ${their}, ours ${own}`);
			}
		}
	}
	// With an object that stays, what was removed above or below it stays, too.
	const getParent = (id: string) => before.get(id)?.get("parent");
	// Looks one level up and down, by the parents before the edits. Parents are stored as JSON
	// texts, so the ids are turned into such texts to compare them.
	const isKept = (id: string) =>
		[...contested].some((other) => getParent(id) === JSON.stringify(other) || getParent(other) === JSON.stringify(id));
	losses.push(...returned.filter((id) => !isKept(id)).map((id) => `${id} is back`));
	return { losses, contested };
}
