import type { AbstractMesh, Node, TransformNode } from "korvale";
import { isMesh } from "../../tools/guards/nodes.ts";
import { listOwn } from "../../tools/scene/contents.ts";
import { describePart, getNote, isPlaced, type Placed, withNotesOf } from "./followed-model.ts";

// What the user has made of a model goes over to its next version.

const transformed = ["position", "rotation", "scaling"] as const;

export function takePlace(node: Placed, previous: Placed): void {
	node.parent = previous.parent;
	node.name = previous.name;
	for (const key of transformed) {
		node[key].copyFrom(previous[key]);
	}
	node.rotationQuaternion = previous.rotationQuaternion?.clone() ?? null;
	node.metadata = previous.metadata;
	node.setEnabled(previous.isEnabled(false));
}

/** It stays where the user has placed it. Programs differ in the units of their files, which some give to the root as its scale. */
export function placeRoot(root: TransformNode, previous: TransformNode): void {
	const { metadata } = root;
	const former = getNote(previous)?.scaling;
	const { x, y, z } = root.scaling;
	takePlace(root, previous);
	root.metadata = withNotesOf({ metadata }, root.metadata);
	if (former) {
		const { scaling } = root;
		scaling.set((scaling.x * x) / former[0], (scaling.y * y) / former[1], (scaling.z * z) / former[2]);
	}
}

/** Computed values differ a little, and the same rotation has two quaternions. */
const isAlike = (a: unknown, b: unknown): boolean =>
	Array.isArray(a) && Array.isArray(b)
		? [1, a.length === 4 ? -1 : 1].some((sign) => a.every((value, index) => Math.abs(value - sign * b[index]) < 1e-4))
		: a === b;

/** No model says these of its meshes. */
const ownValues = ["isVisible", "isPickable", "checkCollisions", "receiveShadows", "visibility", "layerMask"] as const;

/** What the user has made of a part stays, and all else comes from the file. */
export function keepSettings(node: Node, previous: Node): void {
	const scripts = previous.metadata?.scripts ?? node.metadata?.scripts;
	node.metadata = { ...previous.metadata, ...node.metadata, ...(scripts && { scripts }) };
	node.setEnabled(previous.isEnabled(false));
	const note = getNote(previous);
	const present = describePart(previous);
	const isEdited = (key: string) => note !== undefined && !isAlike(note[key], present[key]);
	node.name = isEdited("name") ? previous.name : node.name;
	if (isPlaced(node) && isPlaced(previous)) {
		for (const key of ["position", "scaling"] as const) {
			node[key].copyFrom(isEdited(key) ? previous[key] : node[key]);
		}
		if (isEdited("rotation")) {
			node.rotation.copyFrom(previous.rotation);
			node.rotationQuaternion = previous.rotationQuaternion?.clone() ?? null;
		} else if (node.rotationQuaternion && !previous.rotationQuaternion) {
			// By its Euler angles: tracks that rotate it would have no effect otherwise.
			node.rotation.copyFrom(node.rotationQuaternion.toEulerAngles());
			node.rotationQuaternion = null;
		}
	}
	if (isMesh(node) && isMesh(previous)) {
		Object.assign(node, Object.fromEntries(ownValues.map((name) => [name, previous[name]])));
		node.material = isEdited("look") ? previous.material : node.material;
		for (const { distanceOrScreenCoverage, mesh } of previous.getLODLevels().slice()) {
			previous.removeLODLevel(mesh);
			node.addLODLevel(distanceOrScreenCoverage, mesh);
			if (mesh) {
				mesh.material = node.material;
			}
		}
	}
}

/** Passes on what the user has added to the previous object: animation tracks, a physics body and particles. */
export function takeOver(node: Node, previous: Node): void {
	const animated = new Set(previous.animations.map(({ targetProperty }) => targetProperty));
	node.animations = [...previous.animations, ...node.animations.filter(({ targetProperty }) => !animated.has(targetProperty))];
	if (!isPlaced(node) || !isPlaced(previous)) {
		return;
	}
	if (previous.physicsAggregate) {
		node.physicsAggregate?.dispose();
		previous.physicsAggregate.clone(node);
	}
	const particleSystems = listOwn(node.getScene(), "particleSystems");
	const ownNames = new Set(particleSystems.filter(({ emitter }) => emitter === node).map(({ name }) => name));
	for (const system of particleSystems.filter(({ emitter, name }) => emitter === previous && !ownNames.has(name))) {
		system.emitter = node as AbstractMesh; // as its previous one
	}
}
