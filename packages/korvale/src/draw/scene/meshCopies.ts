// Meshes as the graphics card knows them. Before each picture their present values are compared with those shown last,
// mesh by mesh; nothing in the scene has to tell that it has changed.

import { Frustum, Group, Matrix4 } from "three/webgpu";
import type { Material, MultiMaterial } from "../../materials/index.ts";
import { Vector3 } from "../../maths/vector3.ts";
import type { AbstractMesh, Mesh } from "../../meshes/index.ts";
import type { Scene } from "../../scene/index.ts";
import type { DrawnKind, Picture, Stage } from "../frame/picture.ts";
import type { LightMasks } from "../lights/lightMasks.ts";
import { mostLights, type SceneLights } from "../lights/sceneLights.ts";
import type { ShaderBudget } from "../shaderBudget.ts";
import { SurfaceReader } from "../surface/surfaceReader.ts";
import { Surfaces } from "../surface/surfaces.ts";
import { DeformationCopy } from "./deformationCopy.ts";
import { GeometryCopies } from "./geometryCopies.ts";
import { MaterialCopy, traitBit } from "./materialCopy.ts";
import { asLines, isWhole, MeshCopy, MeshPart, setMarks, sourceOf } from "./meshCopy.ts";
import { MeshGroup } from "./meshGroup.ts";
import type { MeshMarks } from "./meshMarks.ts";
import { MeshValues } from "./meshValues.ts";

/**
 * For so many pictures, what nobody uses is kept: two cameras that see a mesh at different levels of detail take it
 * in and out of its groups with every frame, and new groups need their shaders linked again.
 */
const patience = 120;

const eye = new Vector3();
const frustum = new Frustum();
const viewProjection = new Matrix4();

export class MeshCopies implements DrawnKind {
	readonly drawn = new Group();
	readonly known = new Map<AbstractMesh, MeshCopy>();
	readonly groups = new Map<string, MeshGroup>();
	/** For the shadow maps, which are drawn again when something has changed. */
	revision = 0;
	private readonly scene: Scene;
	private readonly lights: SceneLights;
	private readonly masks: LightMasks;
	private readonly marks: MeshMarks;
	private readonly budget: ShaderBudget;
	private readonly reader: SurfaceReader;
	private readonly surfaces: Surfaces;
	private readonly meshValues: MeshValues;
	private readonly geometries = new GeometryCopies();
	private readonly materials = new Map<Material, MaterialCopy>();
	private meshes: MeshCopy[] = [];
	private picture = 0;

	constructor({ scene, look, lights, marks, studio }: Pick<Stage, "scene" | "look" | "lights" | "marks" | "studio">) {
		this.scene = scene;
		this.lights = lights;
		this.masks = lights.masks;
		this.marks = marks;
		this.budget = studio.budget;
		this.surfaces = new Surfaces(studio.budget);
		this.reader = new SurfaceReader(look, studio.textures, studio.surroundings);
		this.meshValues = new MeshValues(lights.masks);
		this.drawn.matrixWorldAutoUpdate = false;
	}

	update({ camera, drawnCamera }: Picture): void {
		this.picture++;
		eye.copyFrom(camera.worldMatrix.getTranslation());
		this.lights.holdNew(this.updateMaterials());
		this.updateMeshes();
		this.geometries.sweep();
		this.meshValues.updateCommon();
		this.takeMarks();
		viewProjection.multiplyMatrices(drawnCamera.projectionMatrix, drawnCamera.matrixWorldInverse);
		frustum.setFromProjectionMatrix(viewProjection, drawnCamera.coordinateSystem);
		for (const group of this.groups.values()) {
			if (group.members.length === 0) {
				this.rest(group);
				continue;
			}
			if (group.parts.deformation) {
				const { shown, skeleton, morphs } = this.known.get(group.members[0]!.mesh)!;
				this.revision += group.deform(shown, skeleton, morphs) ? 1 : 0;
			}
			group.upload(frustum);
			group.drawn.visible = (group.parts.layerMask & camera.layerMask) !== 0 && this.budget.admit(group);
		}
	}

	show(): void {
		this.reader.table.show();
		this.meshValues.table.show();
	}

	private takeMarks(): void {
		const { changed } = this.marks;
		for (const mesh of changed) {
			const copy = this.known.get(mesh);
			if (copy) {
				setMarks(copy, this.marks.of(mesh));
			}
		}
		changed.clear();
	}

	/** Frees what no mesh has any more. Tells whether some wait for their shaders. */
	private updateMaterials(): boolean {
		let isWaiting = false;
		for (const [material, copy] of this.materials) {
			if (copy.users > 0) {
				copy.lastUsed = this.picture;
				copy.update();
				isWaiting ||= copy.isWaiting;
			} else if (this.picture - copy.lastUsed > patience || material.isDisposed) {
				copy.dispose();
				this.materials.delete(material);
			}
		}
		return isWaiting;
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
		copy.marks = this.marks.of(mesh);
		this.known.set(mesh, copy);
		return copy;
	}

	private forgetUnseen(): void {
		for (const [mesh, copy] of this.known) {
			if (copy.seen !== this.picture) {
				this.hide(copy);
				this.known.delete(mesh);
			}
		}
	}

	private updateMesh(mesh: AbstractMesh, copy: MeshCopy): void {
		if (!mesh.isVisible || mesh.isBlocked || mesh.visibility <= 0 || !mesh.isEnabled()) {
			this.hide(copy);
			return;
		}
		const hasMoved = copy.worldVersion !== mesh.worldVersion;
		if (hasMoved) {
			copy.worldVersion = mesh.worldVersion;
			copy.isMirrored = isMirrored(mesh.worldMatrix.m);
		}
		const shown = this.levelOf(mesh);
		const geometry = shown?.geometry;
		if (!shown || !geometry || geometry.getTotalVertices() === 0) {
			this.hide(copy);
			return;
		}
		const material = shown.material ?? this.scene.defaultMaterial;
		if (
			copy.parts.length === 0 ||
			copy.shown !== shown ||
			copy.geometry !== geometry ||
			copy.geometryVersion !== geometry.version ||
			copy.material !== material ||
			copy.isFaint !== shown.visibility < 1 ||
			copy.receiveShadows !== shown.receiveShadows ||
			copy.layerMask !== mesh.layerMask ||
			copy.hasOverlay !== mesh.renderOverlay ||
			copy.isFlat !== shown.useFlatShading ||
			copy.isClockwise !== (shown.hasReversedFaces !== copy.isMirrored) ||
			copy.skeleton !== shown.skeleton ||
			copy.morphs !== shown.morphTargetManager ||
			copy.hasCopies !== shown.hasThinInstances ||
			this.haveSurfacesChanged(copy) ||
			this.haveLightsChanged(copy, hasMoved)
		) {
			copy.shown = shown;
			copy.geometry = geometry;
			copy.material = material;
			this.regroup(copy);
			this.placeParts(copy);
		} else if (hasMoved || copy.thinVersion !== (shown.thinInstances?.version ?? -1)) {
			this.placeParts(copy);
		}
		if (copy.ownEntry !== null) {
			this.meshValues.write(copy, copy.ownEntry, mostLights(material));
		}
	}

	/** The mesh whose look this one has at its present distance; null when it is too far away. */
	private levelOf(mesh: AbstractMesh): Mesh | null {
		const source = sourceOf(mesh);
		return source.getLODLevels().length > 0 ? source.getLODAt(Vector3.Distance(mesh.boundingInfo.boundingSphere.centerWorld, eye)) : source;
	}

	/** Tells whether other lights than before shine on the mesh. */
	private haveLightsChanged(copy: MeshCopy, hasMoved: boolean): boolean {
		const { masks } = this;
		if (!hasMoved && copy.masksVersion === masks.version) {
			return false;
		}
		copy.masksVersion = masks.version;
		return copy.hiddenLights !== masks.hiddenFrom(copy.mesh);
	}

	private haveSurfacesChanged(copy: MeshCopy): boolean {
		const { parts } = copy;
		for (let index = 0; index < parts.length; index++) {
			const part = parts[index]!;
			const { isBlended, hasEdges } = part.materialCopy!;
			if (part.variant!.surface !== part.group!.parts.surface || part.isBlended !== isBlended || part.hasEdges !== hasEdges) {
				return true;
			}
		}
		// One part may be the whole mesh, or all that a list of parts has left.
		return (parts.length > 1 || parts[0]!.count !== Number.POSITIVE_INFINITY) && this.havePartsChanged(copy);
	}

	private havePartsChanged(copy: MeshCopy): boolean {
		const { subMeshes } = copy.shown;
		return (
			subMeshes.length !== copy.parts.length ||
			subMeshes.some(({ materialIndex, indexStart, indexCount }, index) => {
				const known = copy.parts[index]!;
				return (
					known.material !== this.materialOf(copy.material!, materialIndex) || known.start !== indexStart || known.count !== indexCount
				);
			})
		);
	}

	private materialOf(material: Material, index: number): Material {
		const own = "subMaterials" in material ? (material as MultiMaterial).subMaterials?.[index] : material; // only these have parts
		return own ?? this.scene.defaultMaterial;
	}

	/** Writes where a mesh stands, and which entries of the tables are its. */
	private placeParts(copy: MeshCopy): void {
		this.revision++;
		const { mesh, parts } = copy;
		const thin = copy.shown.thinInstances;
		copy.thinVersion = thin?.version ?? -1;
		for (const part of parts) {
			part.marks = copy.marks;
			part.meshEntry = copy.meshEntry;
			part.surfaceEntry = part.materialCopy!.entry;
			if (thin && thin.count > 0) {
				part.group!.placeCopies(thin, mesh.worldMatrix, part);
			} else {
				part.group!.place(part.index, mesh.worldMatrix, part);
			}
		}
	}

	private hide(copy: MeshCopy): void {
		if (copy.parts.length > 0) {
			this.leaveGroups(copy.parts);
			copy.parts = [];
			this.meshValues.release(copy);
		}
	}

	private leaveGroups(parts: MeshPart[]): void {
		this.revision++;
		for (const part of parts) {
			part.materialCopy!.users--;
			const group = part.group!;
			group.remove(part);
			group.lastUsed = this.picture;
		}
	}

	/** A group without members waits for the next one, for a while. */
	private rest(group: MeshGroup): void {
		group.drawn.visible = false;
		if (this.picture - group.lastUsed > patience) {
			this.groups.delete(group.parts.key);
			group.dispose();
		}
	}

	/** Finds out anew with which others a mesh is drawn. */
	private regroup(copy: MeshCopy): void {
		const { mesh, shown } = copy;
		const geometry = copy.geometry!;
		copy.geometryVersion = geometry.version;
		copy.receiveShadows = shown.receiveShadows;
		copy.layerMask = mesh.layerMask;
		copy.hasOverlay = mesh.renderOverlay;
		copy.isFlat = shown.useFlatShading;
		copy.isFaint = shown.visibility < 1;
		copy.isClockwise = shown.hasReversedFaces !== copy.isMirrored;
		copy.skeleton = shown.skeleton;
		copy.morphs = shown.morphTargetManager;
		copy.hasCopies = shown.hasThinInstances;
		copy.hiddenLights = this.masks.hasRestrictions ? this.masks.hiddenFrom(mesh) : "";

		const hasShapes = (copy.morphs?.numTargets ?? 0) > 0;
		const needsOwn = copy.isFaint || copy.hasOverlay || hasShapes || asLines(shown) !== null;
		this.meshValues.assign(copy, needsOwn, mostLights(copy.material!));

		const { subMeshes } = shown;
		const isSplit = "subMaterials" in copy.material! || !isWhole(subMeshes, geometry);
		const parts = isSplit
			? subMeshes.map((part) => new MeshPart(mesh, this.materialOf(copy.material!, part.materialIndex), part.indexStart, part.indexCount))
			: [new MeshPart(mesh, copy.material!, 0, Number.POSITIVE_INFINITY)];
		for (const part of parts) {
			this.join(copy, part);
		}
		// Only now, so that groups that go on existing aren't made again.
		this.leaveGroups(copy.parts);
		copy.parts = parts;
	}

	private join(copy: MeshCopy, part: MeshPart): void {
		const material = this.copyMaterial(part.material);
		const geometry = material.hasEdges ? this.geometries.getSeparate(copy.geometry!) : this.geometries.get(copy.geometry!);
		part.hasEdges = material.hasEdges;
		const lines = asLines(copy.shown);
		const hasShapes = (copy.morphs?.numTargets ?? 0) > 0;
		const isDeformed = copy.skeleton !== null || hasShapes;
		part.isBlended = material.isBlended;
		const isBlended = material.isBlended || copy.isFaint || (lines !== null && lines.alpha < 1);
		const traits =
			(geometry.has("color") ? traitBit("vertexColors") : 0) |
			((copy.isFlat || !geometry.has("normal")) && !lines ? traitBit("flat") : 0) |
			(isBlended ? traitBit("blended") : 0) |
			(copy.hasOverlay ? traitBit("overlay") : 0) |
			(lines ? traitBit("lines") : 0) |
			(copy.skeleton && geometry.has("bones") && geometry.has("boneWeights") ? traitBit("skinned") : 0) |
			(copy.skeleton && geometry.has("bonesExtra") && geometry.has("boneWeightsExtra") ? traitBit("manyBones") : 0) |
			(hasShapes ? traitBit("morphed") : 0) |
			(material.hasEdges ? traitBit("edges") : 0);
		part.materialCopy = material;
		material.users++;
		part.variant = material.variantFor(traits);
		const { surface } = part.variant;
		const key = [
			numberOf(geometry),
			numberOf(surface),
			copy.layerMask,
			copy.isClockwise ? 1 : 0,
			part.start,
			part.count,
			isBlended || copy.hasCopies ? numberOf(copy.mesh) : "",
			isDeformed ? numberOf(copy.shown) : "",
		].join("|");
		let group = this.groups.get(key);
		if (!group) {
			group = new MeshGroup({
				key,
				geometry,
				surface,
				isClockwise: copy.isClockwise,
				isLines: lines !== null,
				start: part.start,
				count: part.count,
				layerMask: copy.layerMask,
				deformation: isDeformed ? new DeformationCopy() : null,
			});
			// What was to be seen before must not vanish for a while.
			group.isUrgent = copy.parts.length > 0;
			this.groups.set(key, group);
			this.drawn.add(group.drawn);
		}
		group.add(part);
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
		this.geometries.dispose();
		this.surfaces.dispose();
		this.reader.table.dispose();
		this.meshValues.table.dispose();
		this.groups.clear();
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
