// Render proxies of all meshes. Before each frame their present values are compared with those drawn last, mesh by mesh;
// nothing in the scene has to tell that it has changed. What decides with which others a mesh is drawn stands in `MeshLook`;
// what is drawn with one call is a `MeshGroup`.

import { type Camera as DrawnCamera, Group } from "three/webgpu";
import type { Camera } from "../../cameras/index.ts";
import type { Material, MultiMaterial } from "../../materials/index.ts";
import { Vector3 } from "../../maths/vector3.ts";
import type { AbstractMesh } from "../../meshes/index.ts";
import { findShownMesh } from "../../meshes/levelsOfDetail.ts";
import type { Scene } from "../../scene/index.ts";
import { countChanges } from "../changes.ts";
import type { Renderable, RenderView, SceneContext } from "../frame/renderView.ts";
import type { LightMasks } from "../lights/lightMasks.ts";
import type { SceneLights } from "../lights/sceneLights.ts";
import type { ShaderBudget } from "../shaderBudget.ts";
import { SurfaceReader } from "../surface/surfaceReader.ts";
import { Surfaces } from "../surface/surfaces.ts";
import type { MultiDrawMesh } from "../threeInternals/multiDrawMesh.ts";
import { transformRows, ValueTable } from "../valueTable.ts";
import { BoneTable } from "./boneTable.ts";
import { CameraMeshes } from "./cameraMeshes.ts";
import { ChangedBounds } from "./changedBounds.ts";
import { GeometryCopies } from "./geometryCopies.ts";
import { MaterialCopy } from "./materialCopy.ts";
import { MeshCopy, MeshPart, type WantedPart } from "./meshCopy.ts";
import { groupKeyOf, MeshGroup } from "./meshGroup.ts";
import { MeshLook } from "./meshLook.ts";
import { traitsOf } from "./meshTraits.ts";
import { MeshValues } from "./meshValues.ts";
import type { CullingCamera } from "./viewFrustum.ts";

/**
 * For so many frames, what nobody uses is kept: two cameras that see a mesh at different levels of detail take it
 * in and out of its groups with every frame, and new groups need their shaders linked again.
 */
const maxIdleFrames = 120;

/** New meshes that are taken in without a pause while a scene gets ready. */
const maxNewMeshes = 400;

const eye = new Vector3();

export class MeshCopies implements Renderable {
	readonly drawn = new Group();
	readonly known = new Map<AbstractMesh, MeshCopy>();
	readonly groups = new Map<string, MeshGroup>();
	/** Those that are shown as soon as they are ready to be drawn. */
	readonly coming: MeshGroup[] = [];
	/** For the shadow maps, which are drawn again when something has changed. */
	revision = 0;
	/** Stays the same while nothing changes but the transforms and colours of meshes. */
	arrangement = 0;
	/** Of the last update. */
	readonly changedBounds = new ChangedBounds();
	/** Centres of transparent objects of other kinds, in the scene's world: meshes behind and before them are drawn apart. */
	readonly between = new Set<Vector3>();
	/** Frames may be redrawn in parts only, so it counts where something looks different. */
	private readonly tracksChangedBounds: boolean;
	/** Materials of which only values have changed. */
	private readonly recolored = new Set<MaterialCopy>();
	/** Meshes of some materials need other groups. */
	private haveMaterialsChanged = false;
	/** All is arranged, and nothing waits for its shader or its end. */
	private isSettled = false;
	private readonly scene: Scene;
	private readonly lights: SceneLights;
	private readonly masks: LightMasks;
	private readonly budget: ShaderBudget;
	private readonly reader: SurfaceReader;
	private readonly surfaces: Surfaces;
	private readonly meshValues: MeshValues;
	private readonly transforms = new ValueTable(transformRows);
	private readonly bones = new BoneTable();
	private readonly cameras = new Map<Camera, CameraMeshes>();
	private present: CameraMeshes | null = null;
	/** Read for the mesh that is being updated. */
	private look = new MeshLook();
	private readonly geometries = new GeometryCopies();
	private readonly materials = new Map<Material, MaterialCopy>();
	private meshes: MeshCopy[] = [];
	private frame = 0;

	constructor({ scene, look, lights, shared }: Pick<SceneContext, "scene" | "look" | "lights" | "shared">) {
		this.scene = scene;
		this.lights = lights;
		this.masks = lights.masks;
		this.budget = shared.budget;
		this.tracksChangedBounds = shared.capabilities.isSoftware;
		this.surfaces = new Surfaces(shared.budget);
		this.reader = new SurfaceReader(look, shared.textures, shared.environmentMaps);
		this.meshValues = new MeshValues(lights.masks);
		this.drawn.matrixWorldAutoUpdate = false;
	}

	/** Something may emit light. */
	get mayGlow(): boolean {
		for (const { parts } of this.groups.values()) {
			if (parts.surface.variant.has("glowing")) {
				return true;
			}
		}
		return false;
	}

	/**
	 * `isSceneLookKnown`: what the scene adds to its surfaces is the same as for the last frame. `isViewKnown`: so is what the
	 * camera sees.
	 */
	update({ camera, drawnCamera }: RenderView, isSceneLookKnown = false, isViewKnown = false): void {
		this.frame++;
		this.changedBounds.begin();
		this.isSettled &&= isViewKnown;
		eye.copyFrom(camera.worldMatrix.getTranslation());
		if (!isSceneLookKnown) {
			this.reader.updateLook();
		}
		const isWaiting = this.updateMaterials();
		this.noteRecolored();
		this.lights.holdNew(isWaiting);
		this.updateMeshes();
		if (this.isSettled) {
			return;
		}
		this.arrangement++;
		const isKeeping = this.geometries.sweep();
		this.meshValues.updateCommon();
		this.revision += this.bones.update() ? 1 : 0;
		this.coming.length = 0;
		this.isSettled = !isWaiting && !isKeeping && this.bones.isEmpty;
		for (const group of this.groups.values()) {
			const { members, parts } = group;
			const isWanted = members.length > 0 && (parts.layerMask & camera.layerMask) !== 0;
			group.isShown = isWanted && this.budget.admit(group);
			if (isWanted && !group.isShown) {
				this.coming.push(group);
			}
			this.isSettled &&= members.length > 0 && group.isShown === isWanted && parts.deformation === null;
			if (members.length > 0) {
				this.revision += group.deform() ? 1 : 0;
			} else if (this.frame - group.lastUsed > maxIdleFrames) {
				// Until now it waited for the next member.
				this.groups.delete(parts.key);
				group.dispose();
			}
		}
		this.showCamera(camera, drawnCamera);
	}

	/** True when all meshes of the scene are known. */
	takeInSome({ camera }: RenderView): boolean {
		eye.copyFrom(camera.worldMatrix.getTranslation());
		let left = maxNewMeshes;
		for (const mesh of this.scene.meshes) {
			if (!this.known.has(mesh)) {
				if (left-- === 0) {
					return false;
				}
				const copy = this.addMesh(mesh);
				copy.seen = this.frame;
				this.updateMesh(mesh, copy);
			}
		}
		return true;
	}

	private showCamera(camera: Camera, drawnCamera: DrawnCamera): void {
		let present = this.cameras.get(camera);
		if (!present) {
			present = new CameraMeshes(this.groups.values(), this.between);
			this.cameras.set(camera, present);
			this.drawn.add(present.drawn);
		}
		this.present = present;
		present.lastUsed = this.frame;
		present.update(this.groups.values(), drawnCamera);
		this.isSettled &&= this.cameras.size === 1;
		for (const [other, meshes] of this.cameras) {
			meshes.drawn.visible = meshes === present;
			// The scene's own cameras find their shaders when they are used again.
			if (this.frame - meshes.lastUsed > maxIdleFrames && !this.scene.cameras.includes(other)) {
				meshes.dispose();
				this.cameras.delete(other);
			}
		}
	}

	show(): void {
		this.reader.table.show();
		this.meshValues.table.show();
		this.bones.show();
	}

	/** Lets three.js see all that could be drawn, also outside the frustum, while `run` lasts. */
	withUnseen<T>(run: () => T): T {
		return this.present ? this.present.withUnseen(run) : run();
	}

	/** Lets three.js see only what is in this frustum, while `run` lasts. */
	withPart(frustum: CullingCamera, run: () => void): void {
		this.present!.withPart(frustum, run); // a frame was drawn before
	}

	/** Lets three.js see what isn't shown yet, as it will be drawn, while `run` lasts. */
	withComing<T>(groups: readonly MeshGroup[], run: (objects: MultiDrawMesh[]) => T): T {
		const objects = groups.filter(({ isDisposed }) => !isDisposed).map((group) => this.present!.next(group)); // a frame was drawn before
		const result = run(objects);
		for (const drawn of objects) {
			drawn.visible = false;
		}
		return result;
	}

	/** Frees what no mesh has any more. Tells whether some wait for their shaders. */
	private updateMaterials(): boolean {
		let isWaiting = false;
		for (const copy of this.materials.values()) {
			if (copy.users > 0) {
				copy.lastUsed = this.frame;
				this.updateMaterial(copy);
				isWaiting ||= copy.isWaiting;
			} else if (this.frame - copy.lastUsed > maxIdleFrames || copy.material.isDisposed) {
				copy.dispose();
				this.materials.delete(copy.material);
			}
		}
		return isWaiting;
	}

	private updateMaterial(copy: MaterialCopy): void {
		const { version } = copy;
		const before = countChanges();
		copy.update();
		const changes = countChanges() - before;
		this.haveMaterialsChanged ||= copy.version !== version;
		if (changes > 0 && copy.version === version && this.tracksChangedBounds) {
			this.recolored.add(copy);
			this.changedBounds.changes += changes;
		}
	}

	/** The frame changes only where their meshes are. */
	private noteRecolored(): void {
		const { recolored, changedBounds } = this;
		if (recolored.size === 0) {
			return;
		}
		for (const copy of this.known.values()) {
			if (changedBounds.areMany) {
				break;
			}
			if (copy.parts.some(({ materialCopy }) => recolored.has(materialCopy))) {
				changedBounds.add(copy);
			}
		}
		recolored.clear();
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
			copy.seen = this.frame;
			this.updateMesh(mesh, copy);
		}
		this.haveMaterialsChanged = false;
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
			if (copy.seen !== this.frame) {
				this.hide(copy);
				this.known.delete(mesh);
			}
		}
	}

	private updateMesh(mesh: AbstractMesh, copy: MeshCopy): void {
		if (!mesh.isVisible || mesh.isBlocked || !mesh._isDrawnAsMesh || mesh.visibility <= 0 || !mesh.isEnabled()) {
			this.hide(copy);
			return;
		}
		const hasMoved = copy.worldVersion !== mesh.worldVersion;
		if (hasMoved) {
			copy.worldVersion = mesh.worldVersion;
			copy.isMirrored = isMirrored(mesh.worldMatrix.m);
		}
		const shown = findShownMesh(mesh, eye);
		const geometry = shown?.geometry;
		if (!shown || !geometry || geometry.getTotalVertices() === 0) {
			this.hide(copy);
			return;
		}
		const material = shown.material ?? this.scene.defaultMaterial;
		this.findLights(copy, hasMoved);
		const { look } = this;
		look.read(mesh, shown, geometry, material, copy.isMirrored, copy.hiddenLights);
		if (copy.parts.length === 0 || !look.equals(copy.look) || this.havePartsChanged(copy)) {
			this.look = copy.look;
			copy.look = look;
			this.regroup(copy);
			this.updateTransform(copy);
		} else if (hasMoved || copy.thinVersion !== (shown.thinInstances?.version ?? -1) || copy.firstBone !== (copy.bones?.first ?? 0)) {
			this.updateTransform(copy);
		}
		if (copy.ownEntry !== null) {
			this.meshValues.write(copy, copy.ownEntry);
		}
	}

	/** Which lights don't reach the mesh; worked out anew when it or one of them has moved. */
	private findLights(copy: MeshCopy, hasMoved: boolean): void {
		const { masks } = this;
		if (hasMoved || copy.masksVersion !== masks.version) {
			copy.masksVersion = masks.version;
			copy.hiddenLights = masks.hasRestrictions ? masks.hiddenFrom(copy.mesh) : "";
		}
	}

	private havePartsChanged({ parts, look }: MeshCopy): boolean {
		for (let index = 0; this.haveMaterialsChanged && index < parts.length; index++) {
			const { materialCopy, materialVersion } = parts[index]!;
			if (materialCopy.version !== materialVersion) {
				return true;
			}
		}
		if (!look.isSplit) {
			return false;
		}
		const wanted = this.partsOf(look);
		return (
			wanted.length !== parts.length ||
			wanted.some(({ material, start, count }, index) => {
				const part = parts[index]!;
				return part.material !== material || part.start !== start || part.count !== count;
			})
		);
	}

	private partsOf({ shown, material, isSplit }: MeshLook): WantedPart[] {
		if (!isSplit) {
			return [{ material: material!, start: 0, count: Number.POSITIVE_INFINITY }];
		}
		return shown!.subMeshes.map(({ materialIndex, indexStart, indexCount }) => ({
			material: this.materialOf(material!, materialIndex),
			start: indexStart,
			count: indexCount,
		}));
	}

	private materialOf(material: Material, index: number): Material {
		const own = "subMaterials" in material ? (material as MultiMaterial).subMaterials?.[index] : material; // only these have parts
		return own ?? this.scene.defaultMaterial;
	}

	private updateTransform(copy: MeshCopy): void {
		this.revision++;
		const before = countChanges();
		this.changedBounds.add(copy);
		copy.acquireTransforms(this.transforms);
		copy.writeTransforms();
		this.changedBounds.add(copy);
		this.changedBounds.changes += countChanges() - before;
		this.isSettled &&= this.present!.keepsOrder(copy); // a frame was drawn before
		if (copy.look.hasInstances) {
			for (const { group } of copy.parts) {
				group!.version++;
			}
		}
	}

	private hide(copy: MeshCopy): void {
		if (copy.parts.length === 0) {
			return;
		}
		this.leaveGroups(copy.parts);
		copy.parts = [];
		this.meshValues.release(copy);
		copy.releaseTransforms(this.transforms);
		this.takeBones(copy, false);
	}

	private leaveGroups(parts: MeshPart[]): void {
		this.revision++;
		this.isSettled = false;
		for (const part of parts) {
			part.materialCopy.users--;
			part.geometry.users--;
			const group = part.group!;
			group.remove(part);
			group.lastUsed = this.frame;
		}
	}

	private takeBones(copy: MeshCopy, isShown: boolean): void {
		const { skeleton, shown } = copy.look;
		const previous = copy.bones;
		copy.bones = isShown && skeleton ? this.bones.take(skeleton, shown!) : null;
		if (previous) {
			this.bones.giveBack(previous);
		}
	}

	/** Puts a mesh into the groups that its look asks for. */
	private regroup(copy: MeshCopy): void {
		this.takeBones(copy, true);
		this.meshValues.assign(copy);
		copy.acquireTransforms(this.transforms);
		const parts = this.partsOf(copy.look).map((wanted) => this.makePart(copy, wanted));
		for (const part of parts) {
			// What was visible before must not vanish for a while.
			this.join(part, copy.parts.length > 0);
		}
		// Only now, so that groups that go on existing aren't made again.
		this.leaveGroups(copy.parts);
		copy.parts = parts;
	}

	private makePart(copy: MeshCopy, wanted: WantedPart): MeshPart {
		const { look } = copy;
		const material = this.copyMaterial(wanted.material);
		const geometry = material.hasEdges ? this.geometries.getSeparate(look.geometry!) : this.geometries.get(look.geometry!);
		material.users++;
		geometry.users++;
		return new MeshPart(copy, wanted, material, geometry, traitsOf(look, material, geometry));
	}

	private join(part: MeshPart, isUrgent: boolean): void {
		const key = groupKeyOf(part);
		let group = this.groups.get(key);
		if (!group) {
			group = new MeshGroup(key, part);
			group.isUrgent = isUrgent;
			this.groups.set(key, group);
		}
		group.add(part);
		this.isSettled = false;
		if (group.isTransparent) {
			for (const camera of this.cameras.values()) {
				camera.addTransparent(part);
			}
		}
	}

	private copyMaterial(material: Material): MaterialCopy {
		let copy = this.materials.get(material);
		if (!copy) {
			copy = new MaterialCopy(material, this.reader, this.surfaces, this.budget);
			this.materials.set(material, copy);
		} else if (copy.users === 0) {
			copy.update();
		}
		return copy;
	}

	dispose(): void {
		for (const group of this.groups.values()) {
			group.dispose();
		}
		for (const camera of this.cameras.values()) {
			camera.dispose();
		}
		for (const copy of this.known.values()) {
			copy.releaseTransforms(this.transforms);
		}
		this.geometries.dispose();
		this.surfaces.dispose();
		this.reader.table.dispose();
		this.meshValues.table.dispose();
		this.transforms.dispose();
		this.bones.dispose();
		this.groups.clear();
		this.materials.clear();
		this.known.clear();
		this.meshes = [];
	}
}

function isMirrored(m: Float64Array): boolean {
	const x = m[5]! * m[10]! - m[6]! * m[9]!;
	const y = m[6]! * m[8]! - m[4]! * m[10]!;
	const z = m[4]! * m[9]! - m[5]! * m[8]!;
	return m[0]! * x + m[1]! * y + m[2]! * z < 0;
}
