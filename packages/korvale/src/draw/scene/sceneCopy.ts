// What the graphics card holds of one scene. Before each picture the scene's present values are compared with those
// shown last, mesh by mesh; nothing in the scene has to tell that it has changed.

import { Scene as DrawnScene } from "three/webgpu";
import type { Camera } from "../../cameras/index.ts";
import type { Material } from "../../materials/index.ts";
import type { AbstractMesh, Geometry, Mesh } from "../../meshes/index.ts";
import type { Scene } from "../../scene/index.ts";
import { LightTable } from "../lights/lightTable.ts";
import { readLights } from "../lights/readLights.ts";
import { groupRows, sceneRows, writeRow } from "../parameters.ts";
import { GeometryCopy } from "./geometryCopy.ts";
import { MaterialCopy } from "./materialCopy.ts";
import { type GroupMember, MeshGroup } from "./meshGroup.ts";

/** A mesh as it was drawn last. */
class MeshCopy implements GroupMember {
	mesh: AbstractMesh;
	group: MeshGroup | null = null;
	index = 0;
	/** The picture in which the scene last had it. */
	seen = 0;

	isShown = false;
	geometry: Geometry | null = null;
	material: Material | null = null;
	layerMask = 0;
	visibility = 1;
	receiveShadows = false;
	isClockwise = false;
	worldVersion = -1;
	isMirrored = false;

	constructor(mesh: AbstractMesh) {
		this.mesh = mesh;
	}
}

export class SceneCopy {
	readonly drawn = new DrawnScene();
	readonly values = sceneRows.create();
	readonly lights = new LightTable();
	private readonly scene: Scene;
	private meshes: MeshCopy[] = [];
	private readonly known = new Map<AbstractMesh, MeshCopy>();
	private readonly geometries = new Map<Geometry, GeometryCopy>();
	private readonly materials = new Map<Material, MaterialCopy>();
	private readonly groups = new Map<string, MeshGroup>();
	private picture = 0;

	constructor(scene: Scene) {
		this.scene = scene;
		this.drawn.matrixWorldAutoUpdate = false;
	}

	update(camera: Camera): void {
		this.picture++;
		this.updateMeshes();
		for (const geometry of this.geometries.values()) {
			geometry.update();
		}
		for (const material of this.materials.values()) {
			material.update();
		}
		for (const group of this.groups.values()) {
			group.upload();
		}
		readLights(this.scene, this.lights);
		writeRow(this.values, sceneRows.at("frame"), this.lights.count, 1, 0, 1);
		void camera;
	}

	private updateMeshes(): void {
		const { meshes } = this.scene;
		const copies = this.meshes;
		for (let index = 0; index < meshes.length; index++) {
			const mesh = meshes[index]!;
			let copy = copies[index];
			if (copy === undefined || copy.mesh !== mesh) {
				copy = this.known.get(mesh) ?? this.addMesh(mesh);
				copies[index] = copy;
			}
			copy.seen = this.picture;
			this.updateMesh(mesh, copy);
		}
		copies.length = meshes.length;
		if (this.known.size !== meshes.length) {
			this.forgetUnseen();
		}
	}

	private addMesh(mesh: AbstractMesh): MeshCopy {
		const copy = new MeshCopy(mesh);
		this.known.set(mesh, copy);
		return copy;
	}

	private forgetUnseen(): void {
		for (const [mesh, copy] of this.known) {
			if (copy.seen !== this.picture) {
				this.leaveGroup(copy);
				this.known.delete(mesh);
			}
		}
	}

	private updateMesh(mesh: AbstractMesh, copy: MeshCopy): void {
		const isShown = mesh.isVisible && mesh.visibility > 0 && mesh.isEnabled() && !mesh.isBlocked;
		if (!isShown) {
			if (copy.group) {
				this.leaveGroup(copy);
			}
			return;
		}
		const hasMoved = copy.worldVersion !== mesh.worldVersion;
		if (hasMoved) {
			copy.worldVersion = mesh.worldVersion;
			copy.isMirrored = isMirrored(mesh.worldMatrix.m);
		}
		const { geometry, material, visibility, receiveShadows, layerMask } = mesh;
		const isClockwise = mesh.hasReversedFaces !== copy.isMirrored;
		if (
			copy.group === null ||
			copy.geometry !== geometry ||
			copy.material !== material ||
			copy.visibility !== visibility ||
			copy.receiveShadows !== receiveShadows ||
			copy.layerMask !== layerMask ||
			copy.isClockwise !== isClockwise
		) {
			this.leaveGroup(copy);
			copy.geometry = geometry;
			copy.material = material;
			copy.visibility = visibility;
			copy.receiveShadows = receiveShadows;
			copy.layerMask = layerMask;
			copy.isClockwise = isClockwise;
			if (geometry && geometry.getTotalVertices() > 0) {
				const group = this.groupFor(copy, geometry);
				group.add(copy);
				group.place(copy.index, mesh.worldMatrix);
			}
			return;
		}
		if (hasMoved) {
			copy.group.place(copy.index, mesh.worldMatrix);
		}
	}

	private leaveGroup(copy: MeshCopy): void {
		const { group } = copy;
		if (!group) {
			return;
		}
		group.remove(copy);
		if (group.size === 0) {
			this.groups.delete(group.drawn.name);
			group.dispose();
		}
	}

	private groupFor(copy: MeshCopy, geometry: Geometry): MeshGroup {
		const material = copy.material ?? this.scene.defaultMaterial;
		const isTransparent = copy.visibility < 1 || material.needAlphaBlending();
		const key = [
			numberOf(geometry),
			numberOf(material),
			copy.layerMask,
			copy.visibility,
			copy.receiveShadows,
			copy.isClockwise,
			isTransparent ? numberOf(copy.mesh) : "",
		].join("|");
		let group = this.groups.get(key);
		if (!group) {
			const geometryCopy = this.geometries.get(geometry) ?? new GeometryCopy(geometry);
			this.geometries.set(geometry, geometryCopy);
			const materialCopy = this.materials.get(material) ?? new MaterialCopy(material);
			this.materials.set(material, materialCopy);
			const surface = materialCopy.surfaceFor({
				hasColors: geometryCopy.has("color"),
				isFlat: !geometryCopy.has("normal") || (copy.mesh as Mesh).useFlatShading === true,
				isTransparent,
				hasOverlay: false,
			});
			group = new MeshGroup(geometryCopy, surface, copy.isClockwise, 0, Number.POSITIVE_INFINITY);
			group.drawn.name = key;
			writeRow(group.values, groupRows.at("look"), copy.visibility, copy.receiveShadows ? 1 : 0, 0, 0);
			this.groups.set(key, group);
			this.drawn.add(group.drawn);
		}
		return group;
	}

	dispose(): void {
		for (const group of this.groups.values()) {
			group.dispose();
		}
		for (const geometry of this.geometries.values()) {
			geometry.dispose();
		}
		for (const material of this.materials.values()) {
			material.dispose();
		}
		this.lights.dispose();
		this.groups.clear();
		this.geometries.clear();
		this.materials.clear();
		this.known.clear();
		this.meshes = [];
	}
}

let nextNumber = 1;
const numbers = new WeakMap<object, number>();

/** A short name for an object, for keys. */
function numberOf(object: object): number {
	let number = numbers.get(object);
	if (number === undefined) {
		number = nextNumber++;
		numbers.set(object, number);
	}
	return number;
}

function isMirrored(m: Float64Array): boolean {
	const x = m[5]! * m[10]! - m[6]! * m[9]!;
	const y = m[6]! * m[8]! - m[4]! * m[10]!;
	const z = m[4]! * m[9]! - m[5]! * m[8]!;
	return m[0]! * x + m[1]! * y + m[2]! * z < 0;
}
