import {
	type AbstractMesh,
	BaseTexture,
	type Material,
	type Mesh,
	type MorphTargetManager,
	Node,
	type ObjectOf,
	type Skeleton,
	type Texture,
} from "korvale";
import type { EditorWindow } from "../editor/editor-window.ts";
import { isMultiMaterial } from "../tools/guards/material.ts";
import { isAbstractMesh, isMesh } from "../tools/guards/nodes.ts";
import { isTexture } from "../tools/guards/texture.ts";
import { getVisibility } from "../tools/mesh/faded-meshes.ts";
import { giveNewIds } from "../tools/new-ids.ts";
import { configureImportedMaterial, configureImportedNodeIds, configureImportedTexture } from "../tools/node/imported.ts";
import { isNodeVisibleInGraph } from "../tools/node/metadata.ts";
import { reasonOf } from "../tools/reason.ts";
import { isLinked, listShown } from "../tools/scene/contents.ts";
import { cloneJSObject, UniqueNumber } from "../tools/tools.ts";
import { type Copies, getCloneName, hasCopiedJoints, tieCopies } from "./copies.ts";
import { getKind } from "./index.ts";
import type { CloneNodeOptions, ObjectKind } from "./kind.ts";
import { getCollisionMeshFor } from "./mesh/collision.ts";

/** Clones an object of the scene where it stands, with all below it. Null for kinds that can't be cloned. */
export function cloneNode<T extends object>(editor: EditorWindow, object: T, options: CloneNodeOptions = {}): T | null {
	const copies: Copies = new Map();
	const clone = clonePart(editor, object, options, copies);
	tieCopies(copies);
	return clone;
}

/** The same for an object that is copied together with others. Call `tieCopies` once all of them are in `copies`. */
export function clonePart<T extends object>(editor: EditorWindow, object: T, options: CloneNodeOptions, copies: Copies): T | null {
	const kind = getKind(object) as ObjectKind<T> | undefined; // the kind of just this object
	const clone = kind?.clone?.(object, getCloneName((object as { name?: string }).name ?? ""), options) ?? null;
	if (clone instanceof Node && object instanceof Node) {
		separateNodes(editor, object, clone, options, copies);
	} else if (clone) {
		configureImportedNodeIds(clone as { id: string; uniqueId: number }); // all that can be cloned has both
	} else if (object instanceof Node && kind?.isClosed) {
		tellLinkStays(editor, object);
	}
	return clone;
}

/** The engine's clone still shares data with its source, and some of its references still lead to objects of the source. */
function separateNodes(editor: EditorWindow, source: Node, clone: Node, options: CloneNodeOptions, copies: Copies) {
	removeParentNames(clone);
	const roots = new Set(options.doNotCloneChildren ? [] : [source]);
	for (const node of [clone, ...clone.getDescendants(false).filter(isNodeVisibleInGraph)]) {
		if (isMesh(node)) {
			separateMesh(editor, node, options, copies, roots);
		}
		configureImportedNodeIds(node);
		separateMetadata(editor, node);
		for (const held of getKind(node)?.getHeld?.(node) ?? []) {
			configureImportedNodeIds(held as { id: string; uniqueId: number }); // everything in the scene tree has both
		}
	}
	const links = options.doNotCloneChildren
		? []
		: source.getDescendants(false, (node) => getKind(node)?.isClosed === true && !isLinked(node));
	for (const link of links) {
		tellLinkStays(editor, link);
	}
	const pairs = pairUp(source, clone);
	for (const [from, to] of pairs) {
		copies.set(from, to);
		getKind(from)?.completeClone?.(from, to);
		if (isAbstractMesh(from) && !options.doNotCloneChildren) {
			cloneParticles(from, to as AbstractMesh, copies); // of the same kind as its source
		}
		if (isMesh(from) && isMesh(to)) {
			to.visibility = getVisibility(from);
			const collisionMesh = options.doNotCloneChildren && getCollisionMeshFor(from);
			if (collisionMesh) {
				collisionMesh.clone(collisionMesh.name, to);
			}
		}
	}
	separateLevels(pairs, copies);
}

/** Linked scenes can't be cloned. */
function tellLinkStays({ layout: { console } }: EditorWindow, link: Node): void {
	const hasOwn = link.getChildren().some((child) => !isLinked(child));
	console.warn(
		`The copy comes without the linked scene "${link.name}"${hasOwn ? " and what hangs below it" : ""}. Drop that scene there once more.`,
	);
}

type ClonePair = [source: Node, clone: Node];

/** Particle systems are shown below their mesh in the tree. Those that a graph generates are generated again for the clone. */
function cloneParticles(source: AbstractMesh, clone: AbstractMesh, copies: Copies) {
	const isBelow = ({ emitter, isNodeGenerated }: ObjectOf<"particleSystems">) => emitter === source && !isNodeGenerated;
	for (const system of listShown(source.getScene(), "particleSystems").filter(isBelow)) {
		copies.set(system, giveNewIds(system.clone(system.name, clone)));
	}
}

/** Levels of detail wear what their mesh wears. Those that hang elsewhere in the tree aren't among the cloned nodes. */
function separateLevels(pairs: readonly ClonePair[], copies: Copies) {
	for (const [source, clone] of pairs) {
		const levels = isMesh(source) ? source.getLODLevels() : [];
		const master = clone as Mesh; // only those have levels
		for (const [index, { mesh }] of levels.entries()) {
			const level = master.getLODLevels()[index]!.mesh; // cloned in their order
			if (!mesh || !level) {
				continue;
			}
			if (!copies.has(mesh)) {
				giveNewIds(level);
				level.parent = (copies.get(mesh.parent as Node) as Node | undefined) ?? mesh.parent; // null is in no map
			}
			level.material = master.material;
			level.skeleton &&= master.skeleton;
		}
	}
}

/** Links to other scenes aren't. */
const isCloned = (node: Node) => isNodeVisibleInGraph(node) && !getKind(node)?.isClosed;

/** Each cloned node with its source. Children are cloned in their order, all or none. */
function pairUp(source: Node, clone: Node): ClonePair[] {
	const [children, clones] = [source, clone].map((node) => node.getChildren(isCloned)) as [Node[], Node[]];
	const below = children.length === clones.length ? children.flatMap((child, index) => pairUp(child, clones[index]!)) : [];
	return [[source, clone], ...below];
}

/** Takes apart what the engine's clone still shares with its source, as far as the options ask for it. */
function separateMesh(editor: EditorWindow, mesh: Mesh, options: CloneNodeOptions, copies: Copies, roots: ReadonlySet<Node>) {
	const { cloneMaterial, shareSkeleton, shareGeometry } = options;
	if (cloneMaterial && mesh.material) {
		mesh.material = copyMaterial(editor, mesh.material, copies);
	}
	// With a shared one, the joints of the copy would move what hangs on them, but not its skin.
	if (mesh.skeleton && (!shareSkeleton || hasCopiedJoints(mesh.skeleton, roots))) {
		// The meshes of a character share one skeleton.
		mesh.skeleton = (copies.get(mesh.skeleton) as Skeleton | undefined) ?? cloneSkeleton(mesh.skeleton, copies);
	}
	if (mesh.morphTargetManager) {
		mesh.morphTargetManager = cloneMorphTargets(mesh.morphTargetManager, copies);
	}
	if (!shareGeometry && mesh.geometry) {
		mesh.makeGeometryUnique();
		giveNewIds(mesh.geometry);
	}
}

/** Once for all meshes that wear it, with the parts of a multi-material. What can't be copied stays shared. */
function copyMaterial(editor: EditorWindow, source: Material, copies: Copies): Material {
	const known = copies.get(source) as Material | undefined;
	const material = known ?? source.clone(getCloneName(source.name));
	if (!material) {
		editor.layout.console.warn(`Failed to clone material for the mesh being cloned ${source.name}`);
		return source;
	}
	if (known) {
		return known;
	}
	copies.set(source, configureImportedMaterial(material));
	if (isMultiMaterial(material)) {
		material.subMaterials = material.subMaterials.map((part) => part && copyMaterial(editor, part, copies));
	} else {
		separateTextures(material);
	}
	return material;
}

/** Tiling and the like are values of a texture. The copies share its image; menus and other kinds of textures stay shared as a whole. */
function separateTextures(material: Material) {
	const copies = new Map<unknown, Texture>();
	const copy = (texture: Texture): Texture => {
		const own = copies.get(texture) ?? configureImportedTexture(texture.clone());
		copies.set(texture, own);
		return own;
	};
	// The parts of a material and the blocks of a graph hold some.
	const parts = Object.values(material)
		.flat()
		.filter((value) => value instanceof Object && !(value instanceof BaseTexture));
	for (const owner of [material, ...parts]) {
		for (const [key, value] of Object.entries(owner)) {
			if (isTexture(value)) {
				Reflect.set(owner, key, copy(value));
			}
		}
	}
}

function cloneSkeleton(source: Skeleton, copies: Copies): Skeleton {
	const skeleton = giveNewIds(source.clone(getCloneName(source.name)));
	skeleton.bones.forEach(configureImportedNodeIds);
	copies.set(source, skeleton);
	for (const [index, bone] of source.bones.entries()) {
		copies.set(bone, skeleton.bones[index]!); // cloned in their order
	}
	return skeleton;
}

/** Clones must have morph targets of their own, as they will when the scene is opened again: files store them for each mesh. */
function cloneMorphTargets(source: MorphTargetManager, copies: Copies): MorphTargetManager {
	const manager = source.clone();
	manager.uniqueId = UniqueNumber.Get();
	for (let index = 0; index < source.numTargets; index++) {
		copies.set(source.getTarget(index), giveNewIds(manager.getTarget(index)));
	}
	return manager;
}

/** The engine names a cloned child after its new parent. Only that goes: a part of "Cube" may be called "Cube.001" itself. */
function removeParentNames(node: Node) {
	for (const child of node.getChildren()) {
		removeParentNames(child); // while this one still has the name that theirs begin with
		if (child.name.startsWith(`${node.name}.`)) {
			child.name = child.name.slice(node.name.length + 1);
		}
	}
}

function separateMetadata(editor: EditorWindow, node: Node) {
	if (!node.metadata) {
		return;
	}
	try {
		node.metadata = cloneJSObject(node.metadata);
	} catch (error) {
		editor.layout.console.warn(`Failed to clone metadata for the mesh being cloned ${node.name}: ${reasonOf(error)}`);
	}
}
