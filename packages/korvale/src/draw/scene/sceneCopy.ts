// What the graphics card holds of one scene. Before each picture the scene's present values are compared with those
// shown last, mesh by mesh; nothing in the scene has to tell that it has changed.

import { type Camera as DrawnCamera, Scene as DrawnScene } from "three/webgpu";
import type { Camera } from "../../cameras/index.ts";
import type { Material, MultiMaterial } from "../../materials/index.ts";
import { Vector3 } from "../../maths/vector3.ts";
import type { AbstractMesh } from "../../meshes/index.ts";
import type { Scene } from "../../scene/index.ts";
import { LightMasks } from "../lights/lightMasks.ts";
import { LightTable } from "../lights/lightTable.ts";
import { readLights, shiningLights } from "../lights/readLights.ts";
import { groupRows, sceneRows, writeRow } from "../parameters.ts";
import type { ShadowMaps } from "../shadows/shadowMaps.ts";
import { type SceneLook, SurfaceReader, toLight } from "../surface/surfaceReader.ts";
import { SurfaceShape } from "../surface/surfaceShape.ts";
import type { Surroundings } from "../textures/surroundings.ts";
import type { TextureCopies } from "../textures/textureCopies.ts";
import { DeformationCopy } from "./deformationCopy.ts";
import { GeometryCopies } from "./geometryCopies.ts";
import { MaterialCopy, traitBit } from "./materialCopy.ts";
import { asLines, isWhole, MeshCopy, type MeshPart, sourceOf } from "./meshCopy.ts";
import { type GroupMember, MeshGroup } from "./meshGroup.ts";

const eye = new Vector3();

export class SceneCopy {
	readonly drawn = new DrawnScene();
	readonly values = sceneRows.create();
	private readonly lights = new LightTable();
	private readonly shadows: ShadowMaps;
	/** For the shadow maps, which are drawn again when something has changed. */
	revision = 0;
	arrivals = 0;
	private readonly scene: Scene;
	private readonly look: SceneLook;
	private readonly reader: SurfaceReader;
	private readonly masks = new LightMasks();
	private meshes: MeshCopy[] = [];
	readonly known = new Map<AbstractMesh, MeshCopy>();
	private readonly geometries = new GeometryCopies();
	private readonly materials = new Map<Material, MaterialCopy>();
	readonly groups = new Map<string, MeshGroup>();
	private picture = 0;

	constructor(scene: Scene, textures: TextureCopies, surroundings: Surroundings, shadows: ShadowMaps) {
		this.scene = scene;
		this.shadows = shadows;
		this.drawn.matrixWorldAutoUpdate = false;
		this.look = {
			texturesEnabled: true,
			environment: null,
			environmentStrength: 1,
			hasFog: false,
			isClipped: false,
			isWireframe: false,
			hasLightMasks: false,
			shadowFlags: this.shadows.flags,
		};
		this.reader = new SurfaceReader(this.look, new SurfaceShape(), textures, surroundings);
	}

	/** Brings everything up to date for a picture that this camera takes. */
	update(camera: Camera, drawnCamera: DrawnCamera): void {
		this.picture++;
		const { scene } = this;
		const lights = shiningLights(scene);
		readLights(lights, this.lights);
		this.masks.update(lights);
		this.shadows.begin(lights, camera, scene.shadowsEnabled);
		this.updateLook(lights.length);
		eye.copyFrom(camera.worldMatrix.getTranslation());
		for (const material of this.materials.values()) {
			material.updateState();
		}
		this.updateMeshes();
		this.updateShared();
		this.shadows.mark(this);
		for (const group of this.groups.values()) {
			group.upload();
			group.drawn.visible = (group.parts.layerMask & camera.layerMask) !== 0;
		}
		this.shadows.update(lights, this, drawnCamera, this.lights, scene.renderTargetsEnabled);
	}

	/** Lets the next drawn surfaces read the values of this scene. */
	show(): void {
		sceneRows.show(this.values);
		this.lights.show();
		this.shadows.show();
	}

	private updateLook(lightCount: number): void {
		const { scene, look, values } = this;
		look.texturesEnabled = scene.texturesEnabled;
		look.environment = scene.environmentTexture;
		look.environmentStrength = scene.environmentIntensity * scene.iblIntensity;
		look.hasFog = scene.fogEnabled && scene.fogMode !== 0; // Scene.FOGMODE_NONE
		look.isClipped = scene.clipPlane !== null;
		look.isWireframe = scene.forceWireframe;
		const fewest = Math.min(...[...this.materials.keys()].map((material) => mostLights(material)));
		look.hasLightMasks = this.masks.hasRestrictions || fewest < lightCount;

		const { fogColor, ambientColor, clipPlane } = scene;
		writeRow(values, sceneRows.at("fog"), toLight(fogColor.r), toLight(fogColor.g), toLight(fogColor.b), scene.fogMode);
		writeRow(values, sceneRows.at("fogRange"), scene.fogStart, scene.fogEnd, scene.fogDensity, 0);
		writeRow(values, sceneRows.at("ambient"), toLight(ambientColor.r), toLight(ambientColor.g), toLight(ambientColor.b), 0);
		writeRow(values, sceneRows.at("frame"), lightCount, 1, 0, 1);
		if (clipPlane) {
			const { normal, d } = clipPlane;
			writeRow(values, sceneRows.at("clipPlane"), normal.x, normal.y, -normal.z, d);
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
		this.arrivals++;
		return copy;
	}

	private forgetUnseen(): void {
		for (const [mesh, copy] of this.known) {
			if (copy.seen !== this.picture) {
				this.leaveGroups(copy);
				this.known.delete(mesh);
			}
		}
	}

	private updateMesh(mesh: AbstractMesh, copy: MeshCopy): void {
		if (!mesh.isVisible || mesh.isBlocked || mesh.visibility <= 0 || !mesh.isEnabled()) {
			if (copy.group) {
				this.leaveGroups(copy);
			}
			return;
		}
		const hasMoved = copy.worldVersion !== mesh.worldVersion;
		if (hasMoved) {
			copy.worldVersion = mesh.worldVersion;
			copy.isMirrored = isMirrored(mesh.worldMatrix.m);
		}
		let shown = sourceOf(mesh);
		if (shown.getLODLevels().length > 0) {
			const level = shown.getLODAt(Vector3.Distance(mesh.boundingInfo.boundingSphere.centerWorld, eye));
			if (!level) {
				this.leaveGroups(copy);
				return;
			}
			shown = level;
		}
		const { geometry } = shown;
		const material = shown.material ?? this.scene.defaultMaterial;
		if (
			copy.group === null ||
			copy.shown !== shown ||
			copy.geometry !== geometry ||
			copy.geometryVersion !== geometry?.version ||
			copy.material !== material ||
			copy.isBlended !== (copy.materialCopy?.isBlended === true || shown.visibility < 1) ||
			copy.receiveShadows !== shown.receiveShadows ||
			copy.layerMask !== mesh.layerMask ||
			copy.hasOverlay !== mesh.renderOverlay ||
			copy.isFlat !== shown.useFlatShading ||
			copy.isClockwise !== (shown.hasReversedFaces !== copy.isMirrored) ||
			copy.skeleton !== shown.skeleton ||
			copy.morphs !== shown.morphTargetManager ||
			(copy.parts !== null && this.haveMaterialsChanged(copy)) ||
			(this.masks.hasRestrictions && copy.hiddenLights !== this.masks.hiddenFrom(mesh))
		) {
			copy.shown = shown;
			copy.geometry = geometry;
			copy.material = material;
			this.regroup(copy);
			if (!copy.group) {
				return;
			}
			this.placeAll(copy);
		} else if (hasMoved || copy.thinVersion !== (shown.thinInstances?.version ?? -1)) {
			this.placeAll(copy);
		}
		if (copy.isAlone) {
			this.updateAlone(copy);
		}
	}

	private placeAll(copy: MeshCopy): void {
		this.revision++;
		const { mesh, shown } = copy;
		const thin = shown.thinInstances;
		copy.thinVersion = thin?.version ?? -1;
		for (const member of copy.parts ?? [copy]) {
			if (thin && thin.count > 0) {
				member.group?.placeCopies(thin, mesh.worldMatrix, copy.casting);
			} else {
				member.group?.place(member.index, mesh.worldMatrix, copy.casting);
			}
		}
	}

	private leaveGroups(copy: MeshCopy): void {
		for (const member of copy.parts ?? [copy]) {
			this.leaveGroup(member);
		}
		copy.group = null;
		copy.parts = null;
	}

	private leaveGroup(member: GroupMember): void {
		const { group } = member;
		if (group) {
			this.revision++;
			group.remove(member);
			if (group.members.length === 0) {
				this.groups.delete(group.parts.key);
				group.dispose();
			}
		}
	}

	/** Finds out anew with which others a mesh is drawn. */
	private regroup(copy: MeshCopy): void {
		const { mesh, shown, geometry } = copy;
		copy.geometryVersion = geometry?.version ?? -1;
		copy.receiveShadows = shown.receiveShadows;
		copy.layerMask = mesh.layerMask;
		copy.hasOverlay = mesh.renderOverlay;
		copy.isFlat = shown.useFlatShading;
		copy.isClockwise = shown.hasReversedFaces !== copy.isMirrored;
		copy.skeleton = shown.skeleton;
		copy.morphs = shown.morphTargetManager;
		copy.hiddenLights = this.masks.hasRestrictions ? this.masks.hiddenFrom(mesh) : "";
		if (!geometry || geometry.getTotalVertices() === 0) {
			this.leaveGroups(copy);
			return;
		}
		const { subMeshes } = shown;
		const isSplit = "subMaterials" in copy.material! || !isWhole(subMeshes, geometry);
		if (!isSplit) {
			if (copy.parts) {
				this.leaveGroups(copy);
			}
			copy.materialCopy = this.copyMaterial(copy.material!);
			this.join(copy, copy, copy.materialCopy, 0, Number.POSITIVE_INFINITY);
			return;
		}
		const former = copy.parts ?? (copy.group ? [copy] : []);
		const parts: MeshPart[] = subMeshes.map((part) => ({
			mesh,
			group: null,
			index: 0,
			casting: copy.casting,
			material: materialOf(copy.material!, part.materialIndex) ?? this.scene.defaultMaterial,
			start: part.indexStart,
			count: part.indexCount,
		}));
		for (const part of parts) {
			copy.materialCopy = this.copyMaterial(part.material);
			this.join(copy, part, copy.materialCopy, part.start, part.count);
		}
		// Only now, so that groups that go on existing aren't made again.
		for (const member of former) {
			this.leaveGroup(member);
		}
		copy.parts = parts;
		copy.group = parts[0]?.group ?? null;
	}

	private haveMaterialsChanged(copy: MeshCopy): boolean {
		const { subMeshes } = copy.shown;
		return (
			subMeshes.length !== copy.parts!.length ||
			subMeshes.some((part, index) => {
				const known = copy.parts![index]!;
				return (
					known.material !== (materialOf(copy.material!, part.materialIndex) ?? this.scene.defaultMaterial) ||
					known.start !== part.indexStart ||
					known.count !== part.indexCount
				);
			})
		);
	}

	private join(copy: MeshCopy, member: GroupMember, material: MaterialCopy, start: number, count: number): void {
		const geometry = this.geometries.get(copy.geometry!);
		const lines = asLines(copy.shown);
		const thin = copy.shown.thinInstances;
		copy.isBlended = material.isBlended || copy.shown.visibility < 1 || (lines !== null && lines.alpha < 1);
		copy.isAlone = copy.isBlended || copy.hasOverlay || lines !== null || (thin?.count ?? 0) > 0;
		const isDeformed = copy.skeleton !== null || (copy.morphs?.numTargets ?? 0) > 0;
		const traits =
			(geometry.has("color") ? traitBit("vertexColors") : 0) |
			((copy.isFlat || !geometry.has("normal")) && !lines ? traitBit("flat") : 0) |
			(copy.isBlended ? traitBit("blended") : 0) |
			(copy.hasOverlay ? traitBit("overlay") : 0) |
			(lines ? traitBit("lines") : 0) |
			(copy.skeleton && geometry.has("bones") && geometry.has("boneWeights") ? traitBit("skinned") : 0) |
			(copy.skeleton && geometry.has("bonesExtra") && geometry.has("boneWeightsExtra") ? traitBit("manyBones") : 0) |
			((copy.morphs?.numTargets ?? 0) > 0 ? traitBit("morphed") : 0);
		const key = [
			numberOf(geometry),
			numberOf(material.material),
			traits,
			copy.layerMask,
			copy.receiveShadows ? 1 : 0,
			copy.isClockwise ? 1 : 0,
			start,
			count,
			copy.hiddenLights,
			copy.isAlone ? numberOf(copy.mesh) : "",
			isDeformed ? numberOf(copy.shown) : "",
		].join("|");
		if (member.group?.parts.key === key) {
			return;
		}
		let group = this.groups.get(key);
		if (!group) {
			group = new MeshGroup({
				key,
				geometry,
				material,
				surface: material.surfaceFor(traits, this.reader),
				isClockwise: copy.isClockwise,
				isLines: lines !== null,
				start,
				count,
				layerMask: copy.layerMask,
				deformation: isDeformed ? new DeformationCopy() : null,
			});
			group.hiddenLights = copy.hiddenLights;
			writeRow(group.values, groupRows.at("look"), copy.shown.visibility, copy.receiveShadows ? 1 : 0, 0, 0);
			this.groups.set(key, group);
			this.drawn.add(group.drawn);
		}
		this.leaveGroup(member);
		group.add(member);
	}

	/** Values of a mesh that is drawn by itself. */
	private updateAlone(copy: MeshCopy): void {
		const { mesh, shown } = copy;
		const lines = asLines(shown);
		for (const member of copy.parts ?? [copy]) {
			const { values } = member.group!;
			writeRow(values, groupRows.at("look"), shown.visibility, copy.receiveShadows ? 1 : 0, mesh.overlayAlpha, 0);
			const { r, g, b } = mesh.overlayColor;
			writeRow(values, groupRows.at("overlay"), toLight(r), toLight(g), toLight(b), 0);
			if (lines) {
				writeRow(values, groupRows.at("line"), toLight(lines.color.r), toLight(lines.color.g), toLight(lines.color.b), lines.alpha);
			}
		}
	}

	private copyMaterial(material: Material): MaterialCopy {
		let copy = this.materials.get(material);
		if (!copy) {
			copy = new MaterialCopy(material);
			this.materials.set(material, copy);
		}
		return copy;
	}

	/** Geometries, materials and deformations, which belong to whole groups. What nobody draws any more is freed. */
	private updateShared(): void {
		this.geometries.sweep();
		for (const [material, copy] of this.materials) {
			if (copy.users === 0) {
				copy.dispose();
				this.materials.delete(material);
			} else {
				copy.update(this.reader);
			}
		}
		for (const group of this.groups.values()) {
			if (group.parts.deformation) {
				const { shown, skeleton, morphs } = this.known.get(group.members[0]!.mesh)!;
				if (group.deform(shown, skeleton, morphs)) {
					this.revision++;
				}
			}
			if (this.look.hasLightMasks) {
				this.masks.write(group.values, group.hiddenLights, mostLights(group.parts.material.material));
			}
		}
	}

	/** What draws this mesh at present. */
	groupsOf(mesh: AbstractMesh): MeshGroup[] {
		const copy = this.known.get(mesh);
		return (copy?.parts ?? [copy]).map((member) => member?.group).filter((group) => group !== null && group !== undefined);
	}

	dispose(): void {
		for (const group of this.groups.values()) {
			group.dispose();
		}
		this.geometries.dispose();
		for (const material of this.materials.values()) {
			material.dispose();
		}
		this.lights.dispose();
		this.shadows.dispose();
		this.groups.clear();
		this.materials.clear();
		this.known.clear();
		this.meshes = [];
	}
}

function mostLights(material: Material): number {
	return (material as { maxSimultaneousLights?: number }).maxSimultaneousLights ?? Number.POSITIVE_INFINITY;
}

function materialOf(material: Material, index: number): Material | null {
	return "subMaterials" in material ? ((material as MultiMaterial).subMaterials?.[index] ?? null) : material;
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
