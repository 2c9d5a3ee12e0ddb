import type { PlainRecord } from "../misc/plainRecord.ts";
import { ObjectLists } from "./objectLists.ts";
import type { Scene } from "./scene.ts";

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
		const { scene } = this;
		for (const mesh of this.meshes) scene.addMesh(mesh);
		for (const node of this.transformNodes) scene.addTransformNode(node);
		for (const light of this.lights) scene.addLight(light);
		for (const camera of this.cameras) scene.addCamera(camera);
		for (const material of this.materials) scene.addMaterial(material);
		for (const material of this.multiMaterials) scene.addMultiMaterial(material);
		for (const texture of this.textures) scene.addTexture(texture);
		for (const geometry of this.geometries) scene.addGeometry(geometry);
		for (const skeleton of this.skeletons) scene.addSkeleton(skeleton);
		for (const manager of this.morphTargetManagers) scene.addMorphTargetManager(manager);
		for (const group of this.animationGroups) scene.addAnimationGroup(group);
		for (const system of this.particleSystems) scene.addParticleSystem(system);
	}

	removeAllFromScene(): void {
		const { scene } = this;
		for (const mesh of this.meshes) scene.removeMesh(mesh);
		for (const node of this.transformNodes) scene.removeTransformNode(node);
		for (const light of this.lights) scene.removeLight(light);
		for (const camera of this.cameras) scene.removeCamera(camera);
		for (const material of this.materials) scene.removeMaterial(material);
		for (const material of this.multiMaterials) scene.removeMultiMaterial(material);
		for (const texture of this.textures) scene.removeTexture(texture);
		for (const geometry of this.geometries) scene.removeGeometry(geometry);
		for (const skeleton of this.skeletons) scene.removeSkeleton(skeleton);
		for (const manager of this.morphTargetManagers) scene.removeMorphTargetManager(manager);
		for (const group of this.animationGroups) scene.removeAnimationGroup(group);
		for (const system of this.particleSystems) scene.removeParticleSystem(system);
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
