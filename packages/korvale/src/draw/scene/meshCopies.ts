// Render proxies of all meshes. Before each frame, the present values of each mesh are compared with those drawn last, so the
// scene needn't report changes. `MeshLook` has everything that decides which meshes can be drawn together, and a `MeshGroup` is
// what is drawn with one call.

import type { Group } from "three/webgpu";
import type { Camera } from "../../cameras/index.ts";
import type { Material, MultiMaterial } from "../../materials/index.ts";
import { Vector3 } from "../../maths/vector3.ts";
import type { AbstractMesh, Mesh } from "../../meshes/index.ts";
import { findShownMesh } from "../../meshes/levelsOfDetail.ts";
import type { Scene } from "../../scene/index.ts";
import { countChanges, noteChange } from "../changes.ts";
import type { Renderable, RenderView, SceneContext } from "../frame/renderView.ts";
import type { LightMasks } from "../lights/lightMasks.ts";
import { maxLights, type SceneLights } from "../lights/sceneLights.ts";
import { transformRows, ValueTable } from "../valueTable.ts";
import { BoneTable } from "./boneTable.ts";
import { ChangedBounds } from "./changedBounds.ts";
import { GeometryCopies } from "./geometryCopies.ts";
import { MaterialCopies } from "./materialCopies.ts";
import { MeshCopy, MeshPart, type WantedPart } from "./meshCopy.ts";
import { MeshGroups } from "./meshGroups.ts";
import type { MeshLook } from "./meshLook.ts";
import { traitsOf } from "./meshTraits.ts";
import { MeshValues } from "./meshValues.ts";
import type { WorldSphere } from "./viewFrustum.ts";

/** The number of new meshes that are added at once while a scene is loading. */
const maxNewMeshes = 400;

/** Milliseconds. A mesh with another level of detail casts nearly the same shadow, so shadow maps needn't follow at once. */
const levelsPause = 250;

const eye = new Vector3();

export class MeshCopies implements Renderable {
	readonly groups: MeshGroups;
	readonly drawn: Group;
	readonly known = new Map<AbstractMesh, MeshCopy>();
	/** Changes when shadow maps must be drawn again. */
	revision = 0;
	/** As of the last update: what `revision` was before, and how much of the difference came of mere movements. */
	private formerRevision = 0;
	private movements = 0;
	/** Changes whenever anything but the transforms and colours of meshes has changed. */
	arrangement = 0;
	/** All meshes are drawn as from near, whatever levels of detail they have. */
	showsFinest = false;
	/** Of the last update. */
	readonly changedBounds = new ChangedBounds();
	/** A frame can be redrawn partially, so the changed areas are recorded. */
	private readonly tracksChangedBounds: boolean;
	private readonly scene: Scene;
	private readonly lights: SceneLights;
	private readonly masks: LightMasks;
	private readonly materials: MaterialCopies;
	private readonly meshValues: MeshValues;
	private readonly transforms = new ValueTable(transformRows);
	private readonly bones = new BoneTable();
	private readonly geometries = new GeometryCopies();
	private meshes: MeshCopy[] = [];
	private frame = 0;
	private camera: Camera | null = null;
	private haveLevelsChanged = false;
	/** Levels of detail that face the camera, and its angles. */
	private readonly billboards = new Set<MeshCopy>();
	private angles = new Vector3();
	/** When changes of levels have counted last. */
	private levelsCounted = Number.NEGATIVE_INFINITY;

	constructor({ scene, look, lights, shared }: Pick<SceneContext, "scene" | "look" | "lights" | "shared">) {
		this.scene = scene;
		this.lights = lights;
		this.masks = lights.masks;
		this.groups = new MeshGroups(scene, shared.budget);
		this.drawn = this.groups.drawn;
		this.tracksChangedBounds = shared.capabilities.isSoftware;
		this.materials = new MaterialCopies({ look, shared });
		this.meshValues = new MeshValues(lights.masks);
	}

	/**
	 * `isSceneLookKnown`: what the scene adds to its surfaces is the same as for the last frame. `isViewKnown`: so is what the
	 * camera sees.
	 */
	update(view: RenderView, isSceneLookKnown = false, isViewKnown = false): void {
		this.frame++;
		this.changedBounds.begin();
		this.formerRevision = this.revision;
		this.movements = 0;
		this.groups.begin(isViewKnown);
		this.look(view);
		if (!isSceneLookKnown) {
			this.materials.reader.updateLook();
		}
		const isWaiting = this.materials.update(this.frame);
		this.revision += this.materials.haveSilhouettesChanged ? 1 : 0;
		this.noteRecolored();
		this.lights.holdNew(isWaiting);
		this.updateMeshes();
		this.countLevels();
		if (this.groups.isSettled) {
			return;
		}
		this.arrangement++;
		const isKeeping = this.geometries.sweep();
		this.meshValues.updateCommon();
		const haveBonesMoved = this.bones.update();
		const isStill = !isWaiting && !isKeeping && this.bones.isEmpty;
		if (this.groups.arrange(view, isStill) || haveBonesMoved) {
			this.revision++;
			// Not only where meshes have moved that hang on a joint.
			noteChange();
		}
	}

	/** Where shadow maps of this revision are outdated. Null: perhaps anywhere. */
	movedSince(revision: number): readonly WorldSphere[] | null {
		const isAll = revision === this.formerRevision && revision + this.movements === this.revision;
		return isAll ? this.changedBounds.spheres : null;
	}

	/** True when all meshes of the scene are known. */
	takeInSome(view: RenderView): boolean {
		this.look(view);
		let left = maxNewMeshes;
		for (const mesh of this.scene.meshes) {
			if (!this.known.has(mesh)) {
				if (left-- === 0) {
					return false;
				}
				this.updateMesh(mesh, this.addMesh(mesh));
			}
		}
		return true;
	}

	bind(): void {
		this.materials.bind();
		this.meshValues.table.bind();
		this.bones.bind();
	}

	/** The frame only changes where these meshes are. */
	private noteRecolored(): void {
		const { changedBounds } = this;
		const { recolored, recoloredChanges } = this.materials;
		if (recolored.size === 0 || !this.tracksChangedBounds) {
			return;
		}
		changedBounds.changes += recoloredChanges;
		for (const copy of this.known.values()) {
			if (changedBounds.areMany) {
				break;
			}
			if (copy.parts.some(({ materialCopy }) => recolored.has(materialCopy))) {
				changedBounds.add(copy);
			}
		}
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
			this.updateMesh(mesh, copy);
		}
		if (copies.length > meshes.length) {
			copies.length = meshes.length;
		}
		if (this.known.size !== meshes.length) {
			this.forgetRemoved();
		}
	}

	private addMesh(mesh: AbstractMesh): MeshCopy {
		const copy = new MeshCopy(mesh);
		this.known.set(mesh, copy);
		return copy;
	}

	private forgetRemoved(): void {
		const present = new Set(this.scene.meshes);
		for (const [mesh, copy] of this.known) {
			if (!present.has(mesh)) {
				this.hide(copy);
				this.known.delete(mesh);
			}
		}
	}

	private look({ camera }: RenderView): void {
		this.camera = camera;
		eye.copyFrom(camera.worldMatrix.getTranslation());
		const angles = camera.absoluteRotation.toEulerAngles();
		if (!angles.equals(this.angles)) {
			this.angles = angles;
			for (const copy of this.billboards) {
				copy.writeTransforms(angles);
			}
		}
	}

	private updateMesh(mesh: AbstractMesh, copy: MeshCopy): void {
		if (!mesh.isVisible || mesh.isBlocked || !mesh._isDrawnAsMesh || mesh.visibility <= 0 || !mesh.isEnabled()) {
			this.hide(copy);
			copy.level = undefined;
			return;
		}
		const hasMoved = copy.worldVersion !== mesh.worldVersion;
		if (hasMoved) {
			copy.worldVersion = mesh.worldVersion;
			copy.isMirrored = isMirrored(mesh.worldMatrix.m);
		}
		const shown = findShownMesh(mesh, this.showsFinest ? mesh.boundingInfo.boundingSphere.centerWorld : eye);
		const { revision, movements } = this;
		this.show(copy, shown, hasMoved);
		if (copy.level !== shown) {
			if (copy.level !== undefined && !hasMoved) {
				this.revision = revision;
				this.movements = movements;
				this.noteLevel(copy, shown);
			}
			copy.level = shown;
		}
	}

	/** Cameras that alternate may see the mesh with different levels: coming back to one's own is no change. */
	private noteLevel(copy: MeshCopy, shown: Mesh | null): void {
		copy.levels ??= new WeakMap();
		this.haveLevelsChanged ||= copy.levels.get(this.camera!) !== shown; // it is looking
		copy.levels.set(this.camera!, shown);
	}

	/** Has shadow maps drawn again for other levels of detail, but not in each frame. Videos show each frame for itself. */
	private countLevels(): void {
		const now = performance.now();
		if (this.haveLevelsChanged && (this.scene.useConstantAnimationDeltaTime || now - this.levelsCounted > levelsPause)) {
			this.haveLevelsChanged = false;
			this.levelsCounted = now;
			this.revision++;
		}
	}

	/** `shown`: the mesh itself, or one of its levels of detail. */
	private show(copy: MeshCopy, shown: Mesh | null, hasMoved: boolean): void {
		const { mesh } = copy;
		const geometry = shown?.geometry;
		if (!shown || !geometry || geometry.getTotalVertices() === 0) {
			this.hide(copy);
			return;
		}
		const material = shown.material ?? this.scene.defaultMaterial;
		this.findLights(copy, material, hasMoved);
		const isNewLook = copy.look.read(mesh, shown, geometry, material, copy.isMirrored, copy.hiddenLights);
		if (isNewLook || copy.parts.length === 0 || this.havePartsChanged(copy)) {
			this.regroup(copy);
			this.updateTransform(copy);
		} else if (hasMoved || copy.thinVersion !== (shown.thinInstances?.version ?? -1) || copy.firstBone !== (copy.bones?.first ?? 0)) {
			this.updateTransform(copy);
		}
		if (copy.ownEntry !== null) {
			this.meshValues.write(copy, copy.ownEntry);
			if (copy.visibility !== mesh.visibility) {
				copy.visibility = mesh.visibility;
				this.revision++;
			}
		}
	}

	/** The lights that don't reach the mesh; computed again when the mesh or a light has moved, or the mesh has another material. */
	private findLights(copy: MeshCopy, material: Material, hasMoved: boolean): void {
		const { masks } = this;
		const max = maxLights(material);
		if (hasMoved || copy.masksVersion !== masks.version || copy.look.maxLights !== max) {
			copy.masksVersion = masks.version;
			copy.hiddenLights = masks.hasRestrictions ? masks.hiddenFrom(copy.mesh, max) : "";
		}
	}

	private havePartsChanged({ parts, look }: MeshCopy): boolean {
		for (let index = 0; this.materials.haveChanged && index < parts.length; index++) {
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
		const before = countChanges();
		// A sky moves with the camera, and casts no shadows.
		const { isSky } = copy.look;
		if (!isSky) {
			this.revision++;
			this.movements++;
			this.changedBounds.add(copy);
		}
		copy.acquireTransforms(this.transforms);
		copy.writeTransforms(this.angles);
		if (!isSky) {
			this.changedBounds.add(copy);
			this.changedBounds.changes += countChanges() - before;
		}
		this.groups.move(copy);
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
		this.billboards.delete(copy);
		this.takeBones(copy, false);
	}

	private leaveGroups(parts: MeshPart[]): void {
		this.revision++;
		this.groups.leave(parts);
		for (const part of parts) {
			part.materialCopy.users--;
			part.geometry.users--;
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

	/** Assigns a mesh to the groups for its present look. */
	private regroup(copy: MeshCopy): void {
		this.takeBones(copy, true);
		this.meshValues.assign(copy);
		copy.acquireTransforms(this.transforms);
		const parts = this.partsOf(copy.look).map((wanted) => this.makePart(copy, wanted));
		for (const part of parts) {
			// An object that was visible must not disappear temporarily.
			this.groups.join(part, copy.parts.length > 0);
		}
		// Only now, so that groups that are still needed aren't created again.
		this.leaveGroups(copy.parts);
		copy.parts = parts;
		copy.look.billboardMode === 0 ? this.billboards.delete(copy) : this.billboards.add(copy);
	}

	private makePart(copy: MeshCopy, wanted: WantedPart): MeshPart {
		const { look } = copy;
		const material = this.materials.get(wanted.material);
		const geometry = material.hasEdges ? this.geometries.getSeparate(look.geometry!) : this.geometries.get(look.geometry!);
		material.users++;
		geometry.users++;
		return new MeshPart(copy, wanted, material, geometry, traitsOf(look, material, geometry));
	}

	dispose(): void {
		this.groups.dispose();
		for (const copy of this.known.values()) {
			copy.releaseTransforms(this.transforms);
		}
		this.geometries.dispose();
		this.materials.dispose();
		this.meshValues.table.dispose();
		this.transforms.dispose();
		this.bones.dispose();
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
