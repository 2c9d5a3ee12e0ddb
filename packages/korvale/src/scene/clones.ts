import type { AbstractMesh } from "../meshes/index.ts";
import type { Node } from "./node.ts";
import type { Scene } from "./scene.ts";

/** What is cloned together, each node with its clone. */
export type Clones = ReadonlyMap<object, object>;

/** Filled until the outermost call of `clone` has cloned everything below its node. */
let current: Map<Node, Node> | null = null;

/**
 * Clones everything below `source` that can be cloned, and gives the clone its parent. The names of cloned children begin with that
 * of their new parent.
 */
export function placeClone(source: Node, clone: Node, parent: Node | null, doNotCloneChildren: boolean, clonePhysics = true): void {
	const isOutermost = current === null;
	current ??= new Map();
	const clones = current;
	clones.set(source, clone);
	try {
		for (const child of doNotCloneChildren ? [] : source.getChildren()) {
			const cloneable = child as Node & { clone?: (name: string, parent: Node, ...options: boolean[]) => unknown }; // nodes of plug-ins may not have one
			cloneable.clone?.(`${clone.name}.${child.name}`, clone, false, clonePhysics);
		}
		// Not earlier, because the parent can be the source itself, whose children were just cloned.
		clone.parent = parent;
		if (isOutermost) {
			JoinClones(clones);
			CastSameShadows(source.getScene(), clones);
			cloneParticles(source.getScene(), clones);
		}
	} finally {
		current = isOutermost ? null : current;
	}
}

/** Relations among the sources also hold among their clones: an instance draws the clone of its mesh. */
export function JoinClones(clones: Clones): void {
	for (const [source, clone] of clones) {
		(clone as Partial<Node>)._joinClones?.(source as Node, clones); // only nodes have the method
	}
}

function cloneParticles(scene: Scene, clones: Clones): void {
	for (const system of scene.clonesParticles ? scene.particleSystems.slice() : []) {
		const emitter = clones.get(system.emitter!); // null is in no map
		if (emitter) {
			system.clone(system.name, emitter as AbstractMesh, true); // of the same class
		}
	}
}

/** A shadow map only draws the meshes of its list. */
export function CastSameShadows(scene: Scene, clones: Clones): void {
	// Groups may be cloned one by one, thousands of them, and the lists are long.
	const hasMeshes = [...clones.keys()].some((source) => "subMeshes" in source);
	for (const light of hasMeshes ? scene.lights : []) {
		for (const generator of light.getShadowGenerators()?.values() ?? []) {
			const casters = generator.getShadowMap()?.renderList;
			const found = casters?.flatMap((mesh) => (clones.get(mesh) as AbstractMesh | undefined) ?? []) ?? []; // of the same class
			// The list may be that of the scene, which has them already.
			const known = new Set(found.length > 0 ? casters : []);
			casters?.push(...found.filter((clone) => !known.has(clone)));
		}
	}
}
