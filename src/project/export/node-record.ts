import {
	type AbstractMesh,
	type AnimationGroup,
	GaussianSplattingPartProxyMesh,
	type InstancedMesh,
	type Node,
	type PlainRecord,
	Quaternion,
	type Scene,
	type SpriteManager,
	type TransformNode,
	toBase64,
	Vector3,
} from "korvale";
import { writeBody } from "../../kinds/mesh/body-records.ts";
import { isAbstractMesh, isAnyTransformNode, isCollisionMesh, isInstancedMesh, isMesh } from "../../tools/guards/nodes.ts";
import { isSceneLinkNode } from "../../tools/guards/scene.ts";
import { isSpriteManagerNode } from "../../tools/guards/sprites.ts";
import { NodeDependencies } from "../../tools/node/dependencies.ts";
import { isNodeVisibleInGraph } from "../../tools/node/metadata.ts";
import { writeTakenAlong } from "../../tools/node/taken-along.ts";
import { isLinked, listShown } from "../../tools/scene/contents.ts";
import { isEquipment, isMadeAnew } from "./left-out.ts";
import { serializeScene, withInstances } from "./serialize-scene.ts";

/** The whole scene, without what belongs to the editor. */
export async function createWholeRecord(scene: Scene): Promise<PlainRecord> {
	const record = await serializeScene(scene, {
		filter: (object) => !isEquipment(object) && !isMadeAnew(object) && isNodeVisibleInGraph(object),
		complete: createCompletion(),
	});
	record.spriteManagers = []; // their nodes hold them
	return record;
}

/** A node with all below it, and whatever these use. */
export async function createNodeRecord(node: Node): Promise<PlainRecord> {
	const scene = node.getScene();
	const nodes = collectNodes(node);
	const meshes = [...nodes].filter(isAbstractMesh);
	// An instance is written within its source. Where that stays behind, it becomes a mesh of its own.
	const copies = meshes.filter((mesh): mesh is InstancedMesh => isInstancedMesh(mesh) && !nodes.has(mesh.sourceMesh));
	const { wanted, animated } = collectUsed(scene, nodes, [...meshes, ...copies.map(({ sourceMesh }) => sourceMesh)]);

	const complete = createCompletion();
	const record = await serializeScene(scene, {
		filter: (object) => wanted.has(object),
		complete(object, entry) {
			complete(object, entry);
			if (object === node) {
				standAlone(node, entry);
			} else if ("targetedAnimations" in object) {
				const { targetedAnimations } = object as AnimationGroup;
				entry.targetedAnimations = entry.targetedAnimations.filter((_: unknown, at: number) =>
					animated.has(targetedAnimations[at]!.target),
				);
			}
		},
	});
	for (const copy of copies) {
		const { sourceMesh } = copy;
		const source = sourceMesh.serialize();
		const entry: PlainRecord = { ...source, ...copy.serialize(), type: source.type, instances: [] };
		completeMesh(copy, entry);
		if (copy === node) {
			standAlone(node, entry);
		}
		record.meshes.push(entry);
		const { vertexData } = record.geometries;
		if (sourceMesh.geometry && !vertexData.some(({ id }: PlainRecord) => id === source.geometryId)) {
			vertexData.push(sourceMesh.geometry.serializeVertexData());
		}
	}
	const ids = new Set(meshes.map(({ id }) => id));
	for (const generator of record.shadowGenerators) {
		generator.renderList &&= generator.renderList.filter((id: string) => ids.has(id));
	}
	return record;
}

/** The node with everything below it, and the levels of detail of its meshes, which can be elsewhere in the tree. */
function collectNodes(root: Node): Set<Node> {
	const nodes = new Set<Node>();
	const open = [root];
	for (let next = open.pop(); next; next = open.pop()) {
		if (!nodes.has(next)) {
			nodes.add(next);
			open.push(...next.getChildren(isNodeVisibleInGraph), ...(isMesh(next) ? next.getLODLevels().flatMap(({ mesh }) => mesh ?? []) : []));
		}
	}
	return nodes;
}

function collectUsed(scene: Scene, nodes: ReadonlySet<Node>, meshes: readonly AbstractMesh[]) {
	const { materials, deformers, targets } = new NodeDependencies(nodes, meshes);
	// Other emitters are mere positions.
	const systems = listShown(scene, "particleSystems").filter((system) => nodes.has(system.emitter as Node) && !isMadeAnew(system));
	const animated = new Set([...targets, ...materials, ...systems]);
	const groups = listShown(scene, "animationGroups").filter(({ targetedAnimations }) =>
		targetedAnimations.some(({ target }) => animated.has(target)),
	);
	return { wanted: new Set<object>([...nodes, ...materials, ...deformers, ...systems, ...groups]), animated };
}

/**
 * Makes the node independent of its parents: it keeps its rotation and scale in the world. Its position is the origin, so that a
 * dropped file appears under the pointer.
 */
function standAlone(node: Node, record: PlainRecord): void {
	delete record.parentId;
	if (!isAbstractMesh(node) && !isAnyTransformNode(node)) {
		return;
	}
	record.position = [0, 0, 0];
	if (node.parent && !(node as TransformNode).hasPreTransform) {
		const [scaling, rotation] = [new Vector3(), new Quaternion()];
		node.getWorldMatrix().decompose(scaling, rotation);
		Object.assign(record, { scaling: scaling.asArray(), rotationQuaternion: rotation.asArray() });
		delete record.localMatrix;
	}
}

function createCompletion(): (object: object, record: PlainRecord) => void {
	const written = new Set<unknown>();
	return (object, record) => {
		completeMesh(object, record);
		writeTakenAlong(object, record);
		if (isCollisionMesh(object)) {
			record.collisionMeshType = object.type;
		}
		if (isSceneLinkNode(object)) {
			// The linked objects are exported too. As a link, the node would load them a second time.
			record.type = "TransformNode";
			delete record._relativePath;
		}
		if (isLinked(object)) {
			delete record.metadata?.sceneLink; // of groups: it is no link any more
		}
		if (isSpriteManagerNode(object) && object.spriteManager?.parent) {
			record.spriteManager = recordInWorld(object.spriteManager);
		}
		if (object instanceof GaussianSplattingPartProxyMesh) {
			addSplats(object, record, written);
		}
	};
}

/** Writes positions in world space: in the exported file there is no link that would transform the sprites. */
function recordInWorld(manager: SpriteManager): PlainRecord {
	const { parentId: _, ...record } = manager.serialize();
	const sprites = manager.sprites.map((sprite) => ({
		...sprite.serialize(),
		position: sprite.getAbsolutePosition().asArray(),
		width: sprite.width * manager.scale,
		height: sprite.height * manager.scale,
	}));
	return { ...record, sprites };
}

/** A single file holds the data of splat meshes too, once for all that show them. */
function addSplats(part: GaussianSplattingPartProxyMesh, record: PlainRecord, written: Set<unknown>): void {
	const { baseGaussianSplattingMesh: splats } = part;
	if (splats?.splatsData && !written.has(splats)) {
		written.add(splats);
		record.splatsData = toBase64(splats.splatsData);
		record.shData = splats.shData?.map(toBase64);
	}
}

function completeMesh(object: object, record: PlainRecord): void {
	for (const [mesh, entry] of isAbstractMesh(object) ? withInstances(object, record) : []) {
		if (mesh.physicsAggregate) {
			entry.metadata ??= {};
			writeBody(mesh, entry);
		}
	}
}
