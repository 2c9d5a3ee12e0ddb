// What the graphics card holds of one scene. Before each picture the scene's present values are compared with those
// shown last, mesh by mesh; nothing in the scene has to tell that it has changed.

import { type Camera as DrawnCamera, Scene as DrawnScene, Frustum, Matrix4, type PerspectiveCamera } from "three/webgpu";
import type { Camera } from "../../cameras/index.ts";
import type { Light } from "../../lights/index.ts";
import type { Material, MultiMaterial } from "../../materials/index.ts";
import { Vector3 } from "../../maths/vector3.ts";
import type { AbstractMesh, Mesh } from "../../meshes/index.ts";
import type { Scene } from "../../scene/index.ts";
import { LightClusters } from "../lights/lightClusters.ts";
import { LightMasks } from "../lights/lightMasks.ts";
import { LightTable } from "../lights/lightTable.ts";
import { findClustered, flagLights, readClustered, readLights, shiningLights } from "../lights/readLights.ts";
import type { SelectionOutline } from "../outline/selectionOutline.ts";
import { sceneRows, ValueTable } from "../parameters.ts";
import type { ShaderBudget } from "../shaderBudget.ts";
import type { ShadowMaps } from "../shadows/shadowMaps.ts";
import { type SceneLook, SurfaceReader, toLight } from "../surface/surfaceReader.ts";
import { Surfaces } from "../surface/surfaces.ts";
import type { Surroundings } from "../textures/surroundings.ts";
import type { TextureCopies } from "../textures/textureCopies.ts";
import { DeformationCopy } from "./deformationCopy.ts";
import { GeometryCopies } from "./geometryCopies.ts";
import { MaterialCopy, traitBit } from "./materialCopy.ts";
import { asLines, isWhole, MeshCopy, MeshPart, sourceOf } from "./meshCopy.ts";
import { MeshGroup } from "./meshGroup.ts";
import { MeshValues } from "./meshValues.ts";

/**
 * For so many pictures, what nobody uses is kept: two cameras that see a mesh at different levels of detail take it
 * in and out of its groups with every frame, and new groups need their shaders linked again.
 */
const patience = 120;

/**
 * Scratch objects shared by every scene copy. `update` fills them anew for each picture before
 * `levelOf` and the group uploads read them, so nothing may rely on them between two calls of
 * `update`.
 */
const eye = new Vector3();
const frustum = new Frustum();
const viewProjection = new Matrix4();

/**
 * Each mesh of the scene has a `MeshCopy` with the values it was last drawn with. Its look is cut
 * into `MeshPart`s, and each part joins the `MeshGroup` whose key it shares, so that equal parts
 * are drawn together. `update` compares and regroups; `show` must run before surfaces of this
 * scene are drawn, since the tables shown last may belong to another one.
 */
export class SceneCopy {
	readonly drawn = new DrawnScene();
	/**
	 * Hidden meshes stay in here with an empty list of parts. An entry goes when its mesh is no
	 * longer in the scene's list.
	 */
	readonly known = new Map<AbstractMesh, MeshCopy>();
	/**
	 * By the key that `join` builds. Groups without members stay until `rest` drops them, so a
	 * group in here may be empty.
	 */
	readonly groups = new Map<string, MeshGroup>();
	/** For the shadow maps, which are drawn again when something has changed. */
	revision = 0;
	/**
	 * Goes up with each mesh that gets a new copy and never down. A mesh that leaves the scene and
	 * comes back counts twice.
	 */
	arrivals = 0;
	private readonly scene: Scene;
	private readonly look: SceneLook;
	private readonly values = new ValueTable(sceneRows);
	private readonly lights = new LightTable();
	private readonly clusters = new LightClusters();
	private readonly masks = new LightMasks();
	private readonly shadows: ShadowMaps;
	private readonly outline: SelectionOutline;
	private readonly budget: ShaderBudget;
	private hasSelection = false;
	private readonly reader: SurfaceReader;
	private readonly surfaces: Surfaces;
	private readonly meshValues = new MeshValues(this.masks);
	private readonly geometries = new GeometryCopies();
	private readonly materials = new Map<Material, MaterialCopy>();
	/**
	 * In the order of the scene's own list, so that an unchanged list is matched by index, without
	 * a lookup in `known`.
	 */
	private meshes: MeshCopy[] = [];
	/** Those of the last picture for which no surface waited for its shader. */
	private knownLights: readonly Light[] = [];
	/**
	 * The number of the present picture. Copies, materials and groups are stamped with it, to tell
	 * which are in use and for how long the others haven't been.
	 */
	private picture = 0;

	/**
	 * The shadow maps and the outline come from outside but are disposed of together with this
	 * copy, so they can't be shared with another one. The textures and surroundings are merely
	 * handed on to the reader.
	 */
	constructor(
		scene: Scene,
		textures: TextureCopies,
		surroundings: Surroundings,
		shadows: ShadowMaps,
		outline: SelectionOutline,
		budget: ShaderBudget,
	) {
		this.scene = scene;
		this.budget = budget;
		this.surfaces = new Surfaces(budget);
		this.shadows = shadows;
		this.outline = outline;
		this.drawn.matrixWorldAutoUpdate = false;
		this.values.take();
		// The reader keeps this very object, so `updateLook` has to change its fields in place; a
		// new object would never reach the reader. `shadowFlags` is likewise the shadow maps' own
		// object, not a copy made here.
		this.look = {
			texturesEnabled: true,
			environment: null,
			environmentStrength: 1,
			hasFog: false,
			isClipped: false,
			isWireframe: false,
			hasEvenDepth: false,
			hasLightMasks: false,
			lightFlags: new Set(),
			shadowFlags: shadows.flags,
		};
		this.reader = new SurfaceReader(this.look, textures, surroundings);
	}

	/** Brings everything up to date for a picture that this camera takes. */
	update(camera: Camera, drawnCamera: DrawnCamera): void {
		this.picture++;
		const { scene } = this;
		const lights = shiningLights(scene);
		readLights(lights, this.lights);
		const container = findClustered(scene);
		const clustered = container ? readClustered(container, this.lights) : [];
		if (container) {
			// The library's camera is one of the two that have a near and a far end.
			this.clusters.fill(container, clustered, lights.length, drawnCamera as PerspectiveCamera);
		}
		this.shadows.begin(lights, camera, scene.shadowsEnabled);
		this.updateLook(lights, clustered);
		// Has to be set before `updateMeshes`, where `levelOf` measures distances from it.
		eye.copyFrom(camera.worldMatrix.getTranslation());
		// Comes before the meshes: `haveSurfacesChanged` compares each part with what its material
		// has become in this picture.
		const isWaiting = this.updateMaterials();
		if (isWaiting) {
			this.holdNewLights(lights);
		} else {
			// Left as it is while surfaces wait, so a light that came in meanwhile is turned off
			// again in every picture until the waiting ends.
			this.knownLights = lights;
		}
		this.updateMeshes();
		this.geometries.sweep();
		this.meshValues.updateCommon();
		// Both calls of `mark` come after `updateMeshes`, when `known` holds no mesh that has left
		// the scene.
		this.shadows.mark(this);
		this.hasSelection = this.outline.mark(scene.effectLayers, this.known);
		viewProjection.multiplyMatrices(drawnCamera.projectionMatrix, drawnCamera.matrixWorldInverse);
		// The coordinate system matters because the near plane lies at depth 0 in WebGPU's clip
		// space and at -1 in WebGL's.
		frustum.setFromProjectionMatrix(viewProjection, drawnCamera.coordinateSystem);
		// `rest` may delete the current group from the map during this loop, which a JavaScript
		// `Map` allows.
		for (const group of this.groups.values()) {
			if (group.members.length === 0) {
				this.rest(group);
				continue;
			}
			if (group.parts.deformation) {
				// One member speaks for the whole group: the keys of deformed parts contain the
				// number of the shown mesh, so these members share its skeleton and morph targets.
				const { shown, skeleton, morphs } = this.known.get(group.members[0]!.mesh)!;
				this.revision += group.deform(shown, skeleton, morphs) ? 1 : 0;
			}
			group.upload(frustum);
			// One common bit of the two masks is enough: 0b0110 and 0b0100 match, 0b0110 and
			// 0b1000 don't. The budget comes last, so it isn't asked about groups that this camera
			// leaves out.
			group.drawn.visible = (group.parts.layerMask & camera.layerMask) !== 0 && this.budget.admit(group);
		}
		// The groups and tables are complete by now. They are shown before the shadow maps are
		// updated, so that whatever is drawn there reads the values of this scene.
		this.showTables();
		this.shadows.update(lights, this, drawnCamera, this.lights, scene.renderTargetsEnabled);
	}

	/** Lets the next drawn surfaces read the values of this scene. */
	show(): void {
		this.showTables();
		this.lights.show();
		this.clusters.show();
		this.shadows.show();
	}

	private showTables(): void {
		this.values.show();
		this.reader.table.show();
		this.meshValues.table.show();
	}

	/** What lies over the finished picture. */
	drawOver(camera: DrawnCamera, width: number, height: number): void {
		if (this.hasSelection) {
			this.outline.draw(this.scene.effectLayers, this.groups, camera, width, height);
		}
	}

	/**
	 * Fills what the surfaces of the scene have in common. It has to run before `updateMaterials`,
	 * because materials are read with this look, and before `updateMeshes`, which relies on the
	 * light masks.
	 */
	private updateLook(lights: readonly Light[], clustered: readonly Light[]): void {
		const { scene, look, values } = this;
		look.texturesEnabled = scene.texturesEnabled;
		look.environment = scene.environmentTexture;
		look.environmentStrength = scene.environmentIntensity * scene.iblIntensity;
		look.hasFog = scene.fogEnabled && scene.fogMode !== 0; // Scene.FOGMODE_NONE
		look.isClipped = scene.clipPlane !== null;
		look.isWireframe = scene.forceWireframe;
		// A single material with this setting switches it on for the whole look, and so for the
		// other surfaces, too: depths written in two different ways couldn't be compared.
		look.hasEvenDepth = scene.materials.some(({ useLogarithmicDepth }) => useLogarithmicDepth);
		// With five shining lights, a material that takes four makes them scarce (4 < 5); with
		// four lights it doesn't. Materials without a limit count as infinite and never do. The
		// default material is asked separately, since meshes without a material fall back to it.
		const hasFewer = (material: Material) => mostLights(material) < lights.length;
		const areScarce = hasFewer(scene.defaultMaterial) || scene.materials.some(hasFewer);
		this.masks.update(lights, areScarce);
		look.hasLightMasks = areScarce || this.masks.hasRestrictions;

		flagLights([...lights, ...clustered], look.lightFlags);
		if (clustered.length > 0) {
			look.lightFlags.add("clustered");
		}
		const { fogColor, ambientColor, clipPlane } = scene;
		// Black ambient light sets no flag, though its values are written below in either case.
		if (ambientColor.r + ambientColor.g + ambientColor.b > 0) {
			look.lightFlags.add("ambientLight");
		}
		values.write(0, "fog", toLight(fogColor.r), toLight(fogColor.g), toLight(fogColor.b), scene.fogMode);
		values.write(0, "fogRange", scene.fogStart, scene.fogEnd, scene.fogDensity, 0);
		values.write(0, "ambient", toLight(ambientColor.r), toLight(ambientColor.g), toLight(ambientColor.b), 0);
		if (clipPlane) {
			const { normal, d } = clipPlane;
			// The z axis is mirrored: a normal of (0, 0, 1) is written as (0, 0, -1), while `d`
			// stays. Without a plane the row keeps its former values, and `isClipped` is false.
			values.write(0, "clipPlane", normal.x, normal.y, -normal.z, d);
		}
	}

	/** Frees what no mesh has any more. Tells whether some wait for their shaders. */
	private updateMaterials(): boolean {
		let isWaiting = false;
		// `users` still has the counts of the last picture here. A material that is taken up again
		// later in this one is brought up to date by `copyMaterial` instead.
		for (const [material, copy] of this.materials) {
			if (copy.users > 0) {
				copy.lastUsed = this.picture;
				copy.update();
				// `update` stands in a statement of its own, so that it runs for every used
				// material, even after one is known to be waiting.
				isWaiting ||= copy.isWaiting;
			} else if (this.picture - copy.lastUsed > patience || material.isDisposed) {
				// With `lastUsed` at 10, an unused copy survives picture 130 (120 is not more than
				// `patience`) and goes in picture 131. If its material is disposed of, it goes at
				// once, but never while parts still use it.
				copy.dispose();
				this.materials.delete(material);
			}
		}
		return isWaiting;
	}

	/** New lights come on together, once all surfaces have the shaders for them: older ones may not know their kind. */
	private holdNewLights(lights: readonly Light[]): void {
		// The index is the light's place in the list that `readLights` was given, so both must be
		// handed the same array.
		for (const [index, light] of lights.entries()) {
			if (!this.knownLights.includes(light)) {
				this.lights.turnOff(index);
			}
		}
	}

	private updateMeshes(): void {
		const { meshes } = this.scene;
		const copies = this.meshes;
		for (let index = 0; index < meshes.length; index++) {
			const mesh = meshes[index]!;
			let copy = copies[index];
			// When a mesh is taken out of the middle of the list, those behind it move up and no
			// longer match. They are found in `known` then and keep their copies and groups.
			if (copy === undefined || copy.mesh !== mesh) {
				copy = this.known.get(mesh) ?? this.addMesh(mesh);
				copies[index] = copy;
			}
			copy.seen = this.picture;
			this.updateMesh(mesh, copy);
		}
		copies.length = meshes.length;
		// A count is enough: by now `known` contains every mesh of the scene, so it can only be
		// larger if some have left. If one of three meshes is replaced, `known` has four entries
		// against three.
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
				// Before the entry is deleted, so that the groups, the material counts and the
				// entry in the mesh values are given back.
				this.hide(copy);
				this.known.delete(mesh);
			}
		}
	}

	/**
	 * `mesh` decides on place, layer and overlay, `shown` on geometry, material and deformation.
	 * They differ when a level of detail or the source of an instance is drawn in place of the
	 * mesh.
	 */
	private updateMesh(mesh: AbstractMesh, copy: MeshCopy): void {
		if (!mesh.isVisible || mesh.isBlocked || mesh.visibility <= 0 || !mesh.isEnabled()) {
			this.hide(copy);
			return;
		}
		// Hidden meshes return before this, so a move made while hidden is still noticed when they
		// show up again.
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
		// The order matters. Without parts there is no `parts[0]` for `haveSurfacesChanged` to
		// read, so that is tested first. `haveLightsChanged` also stores the version it has seen;
		// if an earlier test succeeds it is skipped, and `regroup` finds the hidden lights itself.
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
			// `regroup` reads these three from the copy, so they must be set before it runs.
			// `placeParts` follows because the new parts have no place in their groups yet.
			copy.shown = shown;
			copy.geometry = geometry;
			copy.material = material;
			this.regroup(copy);
			this.placeParts(copy);
		} else if (hasMoved || copy.thinVersion !== (shown.thinInstances?.version ?? -1)) {
			this.placeParts(copy);
		}
		// Written in every picture, without any comparison here, because changes of these values
		// are not among the tests above.
		if (copy.ownEntry !== null) {
			this.meshValues.write(copy, copy.ownEntry, mostLights(material));
		}
	}

	/** The mesh whose look this one has at its present distance; null when it is too far away. */
	private levelOf(mesh: AbstractMesh): Mesh | null {
		const source = sourceOf(mesh);
		// The levels belong to the source, but the distance is that of the mesh itself, so two
		// meshes with one source can show different levels.
		return source.getLODLevels().length > 0 ? source.getLODAt(Vector3.Distance(mesh.boundingInfo.boundingSphere.centerWorld, eye)) : source;
	}

	/** Tells whether other lights than before shine on the mesh. */
	private haveLightsChanged(copy: MeshCopy, hasMoved: boolean): boolean {
		const { masks } = this;
		// Neither a move nor new masks: the lights can't differ, and the comparison of the names
		// is saved.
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
			// A change of a material may lead to another surface, and then the part belongs in
			// another group. `isBlended` is compared with the material's own value, so `join` must
			// store that one, without the transparency of the mesh.
			if (part.variant!.surface !== part.group!.parts.surface || part.isBlended !== isBlended || part.hasEdges !== hasEdges) {
				return true;
			}
		}
		// One part may be the whole mesh, or all that a list of parts has left.
		return (parts.length > 1 || parts[0]!.count !== Number.POSITIVE_INFINITY) && this.havePartsChanged(copy);
	}

	private havePartsChanged(copy: MeshCopy): boolean {
		const { subMeshes } = copy.shown;
		// The lengths are compared first, so that each submesh has a known part at its index.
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
		// A multi-material may have no entry at this index, or null; the default material stands
		// in for both.
		const own = "subMaterials" in material ? (material as MultiMaterial).subMaterials?.[index] : material; // only these have parts
		return own ?? this.scene.defaultMaterial;
	}

	/** Writes where a mesh stands, and which entries of the tables are its. */
	private placeParts(copy: MeshCopy): void {
		// Any new placement counts as a change, so that the shadow maps are drawn again.
		this.revision++;
		const { mesh, parts } = copy;
		const thin = copy.shown.thinInstances;
		copy.thinVersion = thin?.version ?? -1;
		for (const part of parts) {
			part.marks = copy.marks;
			part.meshEntry = copy.meshEntry;
			part.surfaceEntry = part.materialCopy!.entry;
			// With thin instances, the world matrix applies to the whole set of them. An empty set
			// is placed like a plain mesh.
			if (thin && thin.count > 0) {
				part.group!.placeCopies(thin, mesh.worldMatrix, part);
			} else {
				part.group!.place(part.index, mesh.worldMatrix, part);
			}
		}
	}

	private hide(copy: MeshCopy): void {
		// May be called in every picture for a hidden mesh: once the parts are gone, nothing
		// happens and `revision` stays as it is.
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
			// The patience of a group starts when a member leaves; `rest` looks at it once none
			// are left.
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
		// Stores the values that `updateMesh` compares. One that is compared there but not stored
		// here would make the mesh regroup in every picture.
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
		// Faint, overlaid, morphed and line meshes need values that others don't share, so they
		// get an entry of their own.
		const needsOwn = copy.isFaint || copy.hasOverlay || hasShapes || asLines(shown) !== null;
		this.meshValues.assign(copy, needsOwn, mostLights(copy.material!));

		const { subMeshes } = shown;
		const isSplit = "subMaterials" in copy.material! || !isWhole(subMeshes, geometry);
		// An infinite count stands for the whole geometry. `haveSurfacesChanged` recognises
		// undivided meshes by it and spares them the comparison of submeshes.
		const parts = isSplit
			? subMeshes.map((part) => new MeshPart(mesh, this.materialOf(copy.material!, part.materialIndex), part.indexStart, part.indexCount))
			: [new MeshPart(mesh, copy.material!, 0, Number.POSITIVE_INFINITY)];
		// `copy.parts` still holds the old parts meanwhile; `join` sees from them whether the mesh
		// was drawn before and a new group is therefore urgent.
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
		// Geometry without normals is shaded flat, except for lines. Skinning needs both bones and
		// weights in the geometry; a skeleton alone sets no bit.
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
		// The new parts are counted before `leaveGroups` takes off the old ones, so a material
		// that stays in use doesn't drop to zero in between.
		material.users++;
		part.variant = material.variantFor(traits);
		const { surface } = part.variant;
		// Whatever members of a group must have in common. Two opaque, undeformed meshes with
		// geometry 3 and surface 7 on layer 1 both get "3|7|1|0|0|Infinity||" and are drawn
		// together. If one of them is blended or has thin instances, its own number is added and
		// it gets a group to itself.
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
			// `updateMaterials` skips copies without users, so this one may be out of date by many
			// pictures.
			copy.update();
		}
		return copy;
	}

	dispose(): void {
		for (const group of this.groups.values()) {
			group.dispose();
		}
		this.shadows.dispose();
		this.outline.dispose();
		this.geometries.dispose();
		this.surfaces.dispose();
		for (const table of [this.values, this.reader.table, this.meshValues.table, this.lights, this.clusters]) {
			table.dispose();
		}
		this.groups.clear();
		this.materials.clear();
		this.known.clear();
		this.meshes = [];
	}
}

function mostLights(material: Material): number {
	// Materials without such a limit take any number of lights; infinity keeps the comparisons
	// free of a special case.
	return (material as { maxSimultaneousLights?: number }).maxSimultaneousLights ?? Number.POSITIVE_INFINITY;
}

let nextNumber = 1;
/**
 * Held weakly, so that a number doesn't keep its object alive. Numbers are not given out twice, so
 * the key of a vanished object can't match a new one.
 */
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

/**
 * The sign of the determinant of the upper 3×3 part: the cross product of its second and third
 * rows, times the first. Scaling by (-1, 1, 1) gives -1, which is mirrored; (-1, -1, 1) gives 1, a
 * mere rotation. A scale of zero gives 0 and doesn't count as mirrored. Translation plays no part.
 */
function isMirrored(m: Float64Array): boolean {
	const x = m[5]! * m[10]! - m[6]! * m[9]!;
	const y = m[6]! * m[8]! - m[4]! * m[10]!;
	const z = m[4]! * m[9]! - m[5]! * m[8]!;
	return m[0]! * x + m[1]! * y + m[2]! * z < 0;
}
