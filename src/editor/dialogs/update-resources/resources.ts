import {
	type AbstractMesh,
	type AnimationGroup,
	AnimatorAvatar,
	type AssetContainer,
	type Bone,
	Geometry,
	Matrix,
	type Mesh,
	type MorphTarget,
	type MorphTargetManager,
	type Node,
	type Scene,
	type Skeleton,
	SubMesh,
	Tools,
	type TransformNode,
	VertexData,
} from "korvale";
import { isAsset } from "../../../assets/index.ts";
import { getCorners } from "../../../kinds/mesh/geometry-files.ts";
import { noteNewShape } from "../../../kinds/mesh/new-shapes.ts";
import { convertGltfToLeftHanded } from "../../../loader/left-handed/convert.ts";
import { giveOwnIdentity } from "../../../loader/new-identity.ts";
import { readModel } from "../../../loader/read-model.ts";
import { pairParts } from "../../../project/reload/followed-model.ts";
import { isInstancedMesh, isMesh, isTransformNode } from "../../../tools/guards/nodes.ts";
import { giveNewIds } from "../../../tools/new-ids.ts";
import { previewAnimations, stopAnimations } from "../../../tools/scene/animation-preview.ts";
import { listOwn, listShown } from "../../../tools/scene/contents.ts";
import { toast } from "../../../ui/toaster.tsx";
import { runEdit } from "../../edits/edit.ts";

interface AssetMesh {
	object: Mesh;
	/** Replaces the mesh's geometry with that of the file. */
	matchedResource: Mesh | null;
	update: boolean;
	/** The names that they have in the file. */
	materials: string[];
}

interface AssetAnimationGroup {
	object: AnimationGroup;
	update: boolean;
	/** Of the hierarchy in the scene. */
	rootNode: TransformNode | null;
	/** Its counterpart in the file. */
	matchedRootNode: TransformNode | null;
}

export interface Resources {
	container: AssetContainer;
	objectMeshes: Mesh[];
	objectTransformNodes: TransformNode[];
	assetMeshes: AssetMesh[];
	assetAnimationGroups: AssetAnimationGroup[];
}

/** An object with several materials is a node with one mesh for each. */
const partEnding = /_primitive\d+$/;

const getObjectName = ({ name }: Mesh) => name.replace(partEnding, "");

/** The shapes of the file. Where the scene has one mesh for an object with several materials, so has this. */
function listShapes({ meshes }: AssetContainer, objectMeshes: readonly Mesh[]): Omit<AssetMesh, "matchedResource" | "update">[] {
	const whole = new Set(objectMeshes.filter(({ geometry }) => geometry).map(({ name }) => name));
	const joined = new Map<unknown, Mesh[]>();
	for (const mesh of meshes.filter((mesh): mesh is Mesh => isMesh(mesh) && mesh.geometry !== null)) {
		const isJoined = partEnding.test(mesh.name) && whole.has(getObjectName(mesh)) && !mesh.morphTargetManager;
		const key = isJoined ? `${getObjectName(mesh)} ${mesh.parent?.uniqueId}` : mesh;
		joined.set(key, [...(joined.get(key) ?? []), mesh]);
	}
	return [...joined.values()].map((parts) => {
		const [object, ...others] = parts as [Mesh, ...Mesh[]];
		if (others.length > 0) {
			const data = VertexData.ExtractFromMesh(object).merge(others.map((mesh) => VertexData.ExtractFromMesh(mesh)));
			new Geometry(Tools.RandomId(), object.getScene(), data, false, object);
			object.name = getObjectName(object);
		}
		return { object, materials: parts.map(({ material }) => `"${material?.name}"`) };
	});
}

/** An object can have lost a material, or got another: then its parts have other numbers. */
function pairShapes(fileMeshes: readonly Mesh[], objectMeshes: readonly Mesh[]): Map<Mesh, Mesh> {
	const divided = new Set([...fileMeshes, ...objectMeshes].filter(({ name }) => partEnding.test(name)).map(getObjectName));
	const keyBy = (getName: (mesh: Mesh) => string) => (mesh: Mesh) =>
		divided.has(getObjectName(mesh)) && mesh.geometry ? `${getName(mesh)} ${mesh.material?.name}` : undefined;
	// The root of a model often has the same name as a mesh below it, but no geometry.
	const shapesFirst = objectMeshes.toSorted((a, b) => Number(!a.geometry) - Number(!b.geometry));
	return pairParts(fileMeshes, shapesFirst, [keyBy(({ name }) => name), keyBy(getObjectName)]);
}

/** Reads a model outside the scene, and finds for each of its meshes the one of the same name below the object. Equal names are paired in order. */
export async function loadResources(scene: Scene, object: Node, path: string): Promise<Resources> {
	const container = await readModel(scene, path);
	if (!isAsset(path, "korvale")) {
		// With the same conversions as when the hierarchy was imported.
		convertGltfToLeftHanded(container);
	}
	giveOwnIdentity(container);
	const nodes: unknown[] = [object, ...object.getDescendants()];
	const objectMeshes = nodes.filter(isMesh);
	const shapes = listShapes(container, objectMeshes);
	const targets = pairShapes(
		shapes.map(({ object }) => object),
		objectMeshes,
	);
	return {
		container,
		objectMeshes,
		// The root of a copied model is an instance.
		objectTransformNodes: nodes.filter((node) => isTransformNode(node) || isInstancedMesh(node)),
		assetMeshes: shapes.map((shape) => ({ ...shape, matchedResource: targets.get(shape.object) ?? null, update: false })),
		assetAnimationGroups: container.animationGroups.map((group) => ({
			object: group,
			update: false,
			rootNode: null,
			matchedRootNode: null,
		})),
	};
}

interface Shape {
	geometry: Geometry | null;
	/** It only fits the vertices of one geometry. */
	morphTargetManager: MorphTargetManager | null;
	parts: { materialIndex: number; verticesStart: number; verticesCount: number; indexStart: number; indexCount: number }[];
}

const readParts = (mesh: AbstractMesh): Shape["parts"] =>
	mesh.subMeshes.map(({ materialIndex, verticesStart, verticesCount, indexStart, indexCount }) => ({
		materialIndex,
		verticesStart,
		verticesCount,
		indexStart,
		indexCount,
	}));

function assignGeometry(mesh: Mesh, { geometry, morphTargetManager, parts }: Shape): void {
	if (mesh.isDisposed()) {
		return;
	}
	if (geometry) {
		geometry.applyToMesh(mesh);
	} else {
		mesh.geometry?.releaseForMesh(mesh);
	}
	mesh.morphTargetManager = morphTargetManager;
	mesh.subMeshes = [];
	for (const { materialIndex, verticesStart, verticesCount, indexStart, indexCount } of parts) {
		new SubMesh(materialIndex, verticesStart, verticesCount, indexStart, indexCount, mesh);
	}
	noteNewShape([mesh]);
}

/** The file may have more joints than the scene, or another order. A joint that the scene lacks counts as the nearest one above it. */
function renumberJoints(geometry: Geometry, from: Skeleton, to: Skeleton): void {
	const known = new Map(to.bones.map(({ name }, index) => [name, index]));
	const find = (bone: Bone | null): number => (bone ? (known.get(bone.name) ?? find(bone.getParent())) : 0);
	const numbers = from.bones.map(find);
	for (const kind of ["matricesIndices", "matricesIndicesExtra"]) {
		const joints = geometry.getVerticesData(kind);
		joints &&
			geometry.setVerticesData(
				kind,
				Float32Array.from(joints, (joint) => numbers[joint] ?? to.bones.length),
			); // no joint
	}
}

const shapeKeys = ["positions", "normals", "tangents"] as const;
type FaceShape = Pick<MorphTarget, (typeof shapeKeys)[number]>;

const readShape = ({ positions, normals, tangents }: MorphTarget): FaceShape => ({ positions, normals, tangents });

/** A mesh keeps its targets, with their animations, and each gets the shape that the file has under its name. */
function pairTargets(present: MorphTargetManager | null, file: MorphTargetManager | null) {
	const list = (manager: MorphTargetManager | null) =>
		Array.from({ length: manager?.numTargets ?? 0 }, (_, index) => manager!.getTarget(index));
	const shapes = new Map(list(file).map((target) => [target.name, target]));
	return list(present).flatMap((target) => {
		const shape = shapes.get(target.name);
		return shape ? { target, before: readShape(target), after: readShape(shape) } : [];
	});
}

const localOf = (node: Mesh): Matrix => node.getWorldMatrix().multiply(node.parent?.getWorldMatrix().inverse() ?? Matrix.Identity());

/** Within a hundredth of their size. */
function fills(extent: ArrayLike<number>, former: ArrayLike<number>): boolean {
	const size = Math.max(...[0, 1, 2].map((axis) => former[axis + 3]! - former[axis]!));
	return Array.from(extent).every((value, index) => Math.abs(value - former[index]!) <= size / 100);
}

/**
 * The geometry that the file has for a mesh. Modelling programs can apply a part's transform to its vertices; the part in the scene
 * still has it, so it would count twice.
 */
function fitGeometry(object: Mesh, mesh: Mesh): Geometry | null {
	const { geometry } = object;
	const former = mesh.geometry?.extent;
	if (!geometry?.extent || !former || object.skeleton || fills(geometry.extent, former)) {
		return geometry;
	}
	const data = VertexData.ExtractFromGeometry(geometry).transform(localOf(object).multiply(localOf(mesh).inverse()));
	const { boundingBoxMinimum, boundingBoxMaximum } = getCorners(data.positions!); // it has an extent
	return fills([...boundingBoxMinimum, ...boundingBoxMaximum], former) ? new Geometry(Tools.RandomId(), mesh.getScene(), data) : geometry;
}

function takeOut<T>(list: T[], object: T): boolean {
	const index = list.indexOf(object);
	return index >= 0 && list.splice(index, 1).length > 0;
}

/** Applies the marked geometry and animations to the hierarchy, as one undo step. Everything else stays. */
export function updateResources(scene: Scene, { container, assetMeshes, assetAnimationGroups }: Resources): void {
	const renumbered = new Set<Geometry>();
	const shapes = assetMeshes.flatMap(({ object, matchedResource: mesh, update }) => {
		const geometry = update && mesh ? fitGeometry(object, mesh) : null;
		if (!geometry || !mesh) {
			return [];
		}
		const isSameSize = geometry.getTotalVertices() === mesh.getTotalVertices();
		if (object.skeleton && mesh.skeleton && !renumbered.has(geometry)) {
			renumbered.add(geometry);
			renumberJoints(geometry, object.skeleton, mesh.skeleton);
		}
		const targets = isSameSize ? pairTargets(mesh.morphTargetManager, object.morphTargetManager) : [];
		const morphTargetManager = isSameSize ? mesh.morphTargetManager : object.morphTargetManager;
		// What isn't listed any more is now in use, and isn't disposed with the rest of the file.
		if (takeOut(container.geometries, geometry)) {
			scene.addGeometry(geometry);
		}
		if (morphTargetManager && takeOut(container.morphTargetManagers, morphTargetManager)) {
			scene.addMorphTargetManager(morphTargetManager);
		}
		const before: Shape = { geometry: mesh.geometry, morphTargetManager: mesh.morphTargetManager, parts: readParts(mesh) };
		const parts = readParts(object).map((part, materialIndex) => ({ ...part, materialIndex }));
		return [{ mesh, targets, before, after: { geometry, morphTargetManager, parts } }];
	});
	const moved = assetAnimationGroups.filter(({ update, rootNode, matchedRootNode }) => update && rootNode && matchedRootNode);
	const groups = moved.flatMap(({ object, rootNode, matchedRootNode }) => {
		const avatar = new AnimatorAvatar(object.name, rootNode!, false); // only those with both are left
		const group = avatar.retargetAnimationGroup(object, { animationGroupName: object.name, rootNodeName: matchedRootNode!.name });
		if (group.targetedAnimations.length > 0) {
			return [giveNewIds(group)];
		}
		group.dispose();
		toast.warning(`"${object.name}" was left out: nothing below "${rootNode!.name}" has the name of what it moves.`);
		return [];
	});
	if (shapes.length + groups.length === 0) {
		return;
	}
	const joined = assetMeshes.filter((row) => row.update && row.matchedResource && row.materials.length > 1);
	if (joined.length === 1) {
		const [{ object, materials }] = joined as [AssetMesh];
		toast.info(`"${object.name}" keeps its one material here. The file has several for it: ${materials.join(", ")}.`);
	} else if (joined.length > 1) {
		toast.info(`${joined.length} objects keep their one material here. The file has several for each of them.`);
	}
	const names = new Set(listOwn(scene, "animationGroups").map(({ name }) => name));
	const repeated = groups.filter(({ name }) => names.has(name)).map(({ name }) => `"${name}"`);
	if (repeated.length > 0) {
		toast.info(`The scene already has ${repeated.join(", ")}. Scripts take the first of a name: rename or remove the old one.`);
	}
	runEdit({
		objects: [...shapes.map(({ mesh }) => mesh), ...groups],
		redo: () => {
			for (const { mesh, targets, after } of shapes) {
				assignGeometry(mesh, after);
				for (const { target, after } of targets) {
					Object.assign(target, after);
				}
			}
			for (const group of groups) {
				if (!listShown(scene, "animationGroups").includes(group)) {
					scene.addAnimationGroup(group);
				}
			}
		},
		undo: () => {
			for (const { mesh, targets, before } of shapes) {
				assignGeometry(mesh, before);
				for (const { target, before } of targets) {
					Object.assign(target, before);
				}
			}
			stopAnimations(scene, groups);
			for (const group of groups) {
				scene.removeAnimationGroup(group);
			}
		},
	});
	previewAnimations(groups, { loop: false });
}
