import type { PlainRecord } from "../misc/plainRecord.ts";
import { ObjectLists } from "./objectLists.ts";
import type { Scene } from "./scene.ts";

/** How the objects of each list join a scene, and leave it. */
const kinds = [
	["meshes", "addMesh", "removeMesh"],
	["transformNodes", "addTransformNode", "removeTransformNode"],
	["lights", "addLight", "removeLight"],
	["cameras", "addCamera", "removeCamera"],
	["materials", "addMaterial", "removeMaterial"],
	["multiMaterials", "addMultiMaterial", "removeMultiMaterial"],
	["textures", "addTexture", "removeTexture"],
	["geometries", "addGeometry", "removeGeometry"],
	["skeletons", "addSkeleton", "removeSkeleton"],
	["morphTargetManagers", "addMorphTargetManager", "removeMorphTargetManager"],
	["animationGroups", "addAnimationGroup", "removeAnimationGroup"],
	["particleSystems", "addParticleSystem", "removeParticleSystem"],
] as const;

/** Disposed, or a geometry that its last mesh has let go, while only the container had it. */
function hasEnded(object: object): boolean {
	const { isDisposed, _isUnlisted } = object as { isDisposed?: boolean | (() => boolean); _isUnlisted?: boolean }; // kinds differ in these
	return (typeof isDisposed === "function" ? isDisposed.call(object) : isDisposed) === true || _isUnlisted === true;
}

/**
 * What a file held, without being part of a scene. Taking an object out of its list keeps it when the container ends.
 */
export class AssetContainer extends ObjectLists {
	spriteManagers: PlainRecord[] = [];
	private readonly _scene: () => Scene;

	constructor(scene: Scene) {
		super();
		this._scene = () => scene;
	}

	get scene(): Scene {
		return this._scene();
	}

	addAllToScene(): void {
		for (const [list, add] of kinds) {
			for (const object of this[list]) {
				if (!hasEnded(object)) {
					this.scene[add](object as never); // what a list holds is what its row adds
				}
			}
		}
	}

	removeAllFromScene(): void {
		for (const [list, , remove] of kinds) {
			for (const object of this[list]) {
				this.scene[remove](object as never); // as above
			}
		}
	}

	/** Ends everything that is still listed. */
	dispose(): void {
		// Nodes one by one: a child that was taken out of its list lives on.
		const nodes = [...this.meshes, ...this.transformNodes, ...this.lights, ...this.cameras];
		for (const node of nodes) {
			node.dispose(true);
		}
		const others = [
			this.animationGroups,
			this.particleSystems,
			this.spriteManagers,
			this.skeletons,
			this.morphTargetManagers,
			this.geometries,
			this.materials,
			this.multiMaterials,
			this.textures,
		] as { dispose(): void }[][];
		for (const object of others.flat()) {
			object.dispose();
		}
		Object.assign(this, new ObjectLists(), { spriteManagers: [] });
	}
}
