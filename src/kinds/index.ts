// The registry of all that a scene can be made of. One file here describes one kind of object, and this list is the only one:
// scene tree, clipboard, viewport, menus, palette, loader and saver loop over it. To add a kind, copy the most similar neighbour
// (light.ts for a node with a file of its own, sound-node.ts for a node that shows an asset, sprite.ts for something that lives
// inside another object), and add it below.
// kind.ts lists what a kind can define; files/scene-file-kind.ts how it is stored. Two things lie elsewhere: its fields
// (editor/layout/inspector/object-inspector.ts), and how games load a class that the engine doesn't know (korvale-editor-tools,
// loading/readers). Files here that aren't in the list below help several kinds, such as asset-node.ts and clone.ts.

import type { ObjectOf } from "korvale";
import { classNameOf, ofClass } from "../tools/guards/class-name.ts";
import { addToFamily } from "../tools/guards/families.ts";
import { addHolders, listShown } from "../tools/scene/contents.ts";
import { animationGroup } from "./animation-group.ts";
import { camera } from "./camera.ts";
import { clusteredLightContainer } from "./clustered-light-container.ts";
import { collisionMesh } from "./collision-mesh.ts";
import { editorCamera } from "./editor-camera.ts";
import { gpuParticleSystem } from "./gpu-particle-system.ts";
import { guiTexture } from "./gui-texture.ts";
import { instancedMesh } from "./instanced-mesh.ts";
import type { ObjectKind } from "./kind.ts";
import { light } from "./light.ts";
import { getMeshFocus } from "./mesh/focus.ts";
import { mesh } from "./mesh.ts";
import { morphTargetManager } from "./morph-target-manager.ts";
import { nodeParticleSystemSet } from "./node-particle-system-set.ts";
import { particleSystem } from "./particle-system.ts";
import { scene } from "./scene.ts";
import { sceneLink } from "./scene-link.ts";
import { shadowGenerator } from "./shadow-generator.ts";
import { bone, skeleton } from "./skeleton.ts";
import { soundNode } from "./sound-node.ts";
import { splat } from "./splat.ts";
import { sprite } from "./sprite.ts";
import { spriteManager } from "./sprite-manager.ts";
import { spriteMap } from "./sprite-map.ts";
import { transformNode } from "./transform-node.ts";

const registered: ObjectKind[] = [];
const byClassName = new Map<string, ObjectKind>();

export const kinds: readonly ObjectKind[] = registered;

const lists = { mesh: "meshes", transformNode: "transformNodes", light: "lights", camera: "cameras" } as const;

type AnyNode = ObjectOf<(typeof lists)[keyof typeof lists]>;

/** What kinds of nodes have in common, as long as they don't define it themselves. */
function getCommonParts({ family, classNames, isClosed, isEquipment }: ObjectKind): Partial<ObjectKind<AnyNode>> {
	if (!family) {
		return {};
	}
	const isOfKind = ofClass<AnyNode>(...classNames);
	const canBeCloned = !isClosed && !isEquipment;
	return {
		list: (scene) => listShown(scene, lists[family]).filter(isOfKind),
		...(canBeCloned && { clone: (node, name, options) => node.clone(name, node.parent, options.doNotCloneChildren) }),
		...(family === "mesh" && { getFocus: getMeshFocus }),
	};
}

/** For kinds that are defined elsewhere, by plug-ins and tests. Those of the editor are in the list below. */
export function registerKind(definition: ObjectKind): void {
	const kind = { ...getCommonParts(definition), ...definition };
	registered.push(kind);
	for (const name of kind.classNames) {
		byClassName.set(name, kind);
	}
	if (kind.getHeld) {
		addHolders(kind.classNames, kind.getHeld);
	}
	if (kind.family) {
		addToFamily(kind.family, kind.classNames);
	}
}

// In the order of loading: objects that others refer to come first. Menus use this order, too.
for (const kind of [
	scene,
	transformNode,
	sceneLink,
	skeleton,
	bone,
	mesh,
	instancedMesh,
	collisionMesh,
	morphTargetManager,
	splat,
	light,
	clusteredLightContainer,
	camera,
	editorCamera,
	guiTexture,
	nodeParticleSystemSet,
	particleSystem,
	gpuParticleSystem,
	soundNode,
	spriteManager,
	sprite,
	spriteMap,
	shadowGenerator,
	animationGroup,
]) {
	registerKind(kind);
}

const reported = new Set<string>();

/** The kind of an object. An unknown class is reported once, and lacks everything that kinds define. */
export function getKind(object: unknown): ObjectKind | undefined {
	const name = classNameOf(object);
	const kind = byClassName.get(name);
	if (!kind && name && !reported.has(name)) {
		reported.add(name);
		console.error(`No kind of object is described for the class "${name}": see src/kinds/index.ts.`);
	}
	return kind;
}
