/*
 * Finds the parentless nodes of a loaded model and, where `getRootMirror` gives a decision, pushes
 * the mirror from the root's scale down into everything below. `convertGltfToLeftHanded` prepares
 * two sets that all roots share: what has been mirrored already, and which vertex arrays may be
 * changed in place. A `Conversion` then handles one root: first the root itself, then nodes,
 * meshes, skeletons and animations, and last the cameras, whose views were noted before anything
 * changed. The given objects themselves are changed, and nothing is returned.
 */
import {
	type AbstractMesh,
	type Animation,
	type AnimationKey,
	type Bone,
	type Camera,
	type Geometry,
	type Light,
	Material,
	Matrix,
	type Mesh,
	type MorphTargetManager,
	type Node,
	type ObjectLists,
	Quaternion,
	type Skeleton,
	type TargetCamera,
	type TransformNode,
	Vector3,
	writeRotation,
} from "korvale";
import { isAbstractMesh, isAnyTransformNode, isCamera, isLight } from "../../tools/guards/nodes.ts";
import { axisNames, getRootMirror, type Mirror } from "./mirror.ts";

/**
 * Lights and cameras are not listed, because they are found as descendants of a root.
 */
export type LoadedModel = Pick<ObjectLists, "meshes" | "transformNodes" | "skeletons" | "animationGroups">;

/**
 * Right-handed files are loaded below a root node that mirrors them. This applies the mirror to the data instead: all vertices
 * stay where they are in the world, and no node of the model is mirrored any more, as physics and the rotation gizmo require.
 */
export function convertGltfToLeftHanded(loaded: LoadedModel): void {
	// Data that several objects share is mirrored only once.
	const done = new Set<object>();
	// Must run before the first conversion, while the geometries still hold the arrays that are
	// compared here.
	const separate = findSeparate(loaded.meshes.flatMap(({ geometry }) => geometry ?? []));
	for (const root of [...loaded.meshes, ...loaded.transformNodes].filter(({ parent }) => parent === null)) {
		const { x, y, z } = root.rotation;
		const decision = getRootMirror(root.scaling, root.rotationQuaternion ?? Quaternion.FromEulerAngles(x, y, z));
		if (decision) {
			new Conversion(decision.mirror, done, separate).convert(root, decision.isRotationCancelled, loaded);
		}
	}
}

/**
 * Arrays that don't overlap with others in memory, so they can be mirrored in place, which is faster than a copy. Most arrays of
 * a model are views of one buffer, the file. Where two overlap, numbers would be mirrored twice.
 */
function findSeparate(geometries: readonly Geometry[]): Set<Float32Array> {
	// The set drops repeated geometries, whose arrays would otherwise seem to overlap themselves.
	// All kinds count, as mirroring positions in place would also damage other data in the same
	// bytes.
	const arrays = [...new Set(geometries)].flatMap((geometry) =>
		geometry.getVerticesDataKinds().flatMap((kind) => geometry.getVerticesData(kind, false) ?? []),
	);
	const separate = new Set(arrays);
	const endOf = ({ byteOffset, byteLength }: Float32Array) => byteOffset + byteLength;
	/** Buffer → the array with the highest end so far. */
	const farthest = new Map<ArrayBufferLike, Float32Array>();
	// Sorted by start, an array can be checked against one earlier array alone. Bytes 0–36 and
	// 24–60 overlap since 36 > 24, so both are dropped; 0–12 and 12–24 only touch and both stay.
	for (const array of arrays.sort((a, b) => a.byteOffset - b.byteOffset)) {
		const previous = farthest.get(array.buffer);
		if (previous && endOf(previous) > array.byteOffset) {
			separate.delete(previous);
			separate.delete(array);
		}
		// A short array inside a long one must not replace it. After 0–100 and 10–20, an array at
		// 50–60 is still compared with the end at 100.
		if (!previous || endOf(array) > endOf(previous)) {
			farthest.set(array.buffer, array);
		}
	}
	return separate;
}

const isIn = (object: Node): object is AbstractMesh | TransformNode => isAbstractMesh(object) || isAnyTransformNode(object);

/**
 * Handles one root with its own mirror, while `_done` and `_separate` are shared with the
 * conversions of the other roots.
 */
class Conversion {
	constructor(
		private readonly _mirror: Mirror,
		private readonly _done: Set<object>,
		private readonly _separate: ReadonlySet<Float32Array>,
	) {}

	convert(root: TransformNode, isRotationCancelled: boolean, { skeletons, animationGroups }: LoadedModel): void {
		const below = root.getDescendants();
		// The views have to be noted before the root changes, as they are read from world
		// matrices.
		const restoreCameras = below.filter(isCamera).map(rememberView);

		// Only the signs go and the size stays: (100, 100, -100) becomes (100, 100, 100).
		const [x, y, z] = root.scaling.asArray().map(Math.abs);
		root.scaling = new Vector3(x, y, z);
		// The mirror then accounts for the root's turn as well. A half turn about y with z
		// mirrored, for example, is a plain mirror along x: (-1, 1, -1) times (1, 1, -1) is (-1,
		// 1, 1).
		if (isRotationCancelled) {
			root.rotation = Vector3.Zero();
			// `&&=` leaves a missing quaternion missing, so a root with Euler angles keeps using
			// them.
			root.rotationQuaternion &&= Quaternion.Identity();
		}
		const nodes = below.filter((node) => !isCamera(node));
		for (const node of nodes) {
			if (isLight(node)) {
				this._mirrorLight(node);
			} else if (isIn(node)) {
				this._convertTransform(node);
			}
		}
		// The root may be a mesh itself. Instances are left out, as their transforms are already
		// converted and their geometry belongs to the source mesh.
		const meshes = [root, ...nodes].filter((node): node is Mesh => isAbstractMesh(node) && !node.isAnInstance);
		for (const mesh of meshes) {
			this._mirrorMesh(mesh);
		}
		const used = meshes.flatMap(({ skeleton }) => skeleton ?? []);
		const bones = [...new Set([...skeletons, ...used])].flatMap((skeleton) => this._mirrorSkeleton(skeleton));

		const targets = new Set<object>([...nodes, ...bones]);
		// Keeps animations of other targets, such as those below another root, out of this mirror.
		// The root is no target either, since the mirror acts below it.
		const grouped = animationGroups.flatMap((group) => group.targetedAnimations).filter(({ target }) => targets.has(target));
		const own = [...nodes, ...bones].flatMap(({ animations }) => animations ?? []);
		for (const animation of [...grouped.map(({ animation }) => animation), ...own]) {
			this._mirrorAnimation(animation);
		}
		// Comes last, because each view is expressed relative to the final world matrix of the
		// camera's parent.
		for (const restore of restoreCameras) {
			restore();
		}
	}

	/**
	 * Asking also marks the object, so a second call with the same object returns false.
	 */
	private _isFirst(object: object): boolean {
		const isFirst = !this._done.has(object);
		this._done.add(object);
		return isFirst;
	}

	private _mirrorLight(light: Light): void {
		for (const property of ["position", "direction"] as const) {
			const value = (light as Light & Partial<Record<typeof property, Vector3>>)[property]; // kinds of lights differ in these
			if (value) {
				Object.assign(light, { [property]: this._mirror.vector(value) });
			}
		}
	}

	/**
	 * Scaling needs no change: a mirror before and after a scale along the same axes cancels out,
	 * as -1 · 2 · -1 = 2.
	 */
	private _convertTransform(node: TransformNode): void {
		node.position = this._mirror.vector(node.position);
		if (node.rotationQuaternion) {
			node.rotationQuaternion = this._mirror.quaternion(node.rotationQuaternion);
		} else {
			node.rotation = this._mirror.euler(node.rotation);
		}
	}

	private _mirrorMesh(mesh: Mesh): void {
		const { geometry, morphTargetManager, material } = mesh;
		if (geometry) {
			this._mirrorGeometry(geometry);
		}
		if (morphTargetManager) {
			this._mirrorMorphTargets(morphTargetManager);
		}
		// These matrices act between the vertices and the mesh's transform. Both of those are
		// mirrored, so the matrices must be too.
		for (const [index, matrix] of (mesh.hasThinInstances ? mesh.thinInstanceGetWorldMatrices() : []).entries()) {
			mesh.thinInstanceSetMatrixAt(index, this._mirror.matrix(matrix));
		}
		// Mirrored triangles have the opposite winding order.
		const owner = typeof material?.sideOrientation === "number" ? material : mesh;
		// Meshes can share a material, and a second flip would undo the first. A side that isn't
		// set counts as counterclockwise and becomes clockwise.
		if (this._isFirst(owner)) {
			const isClockWise = owner.sideOrientation === Material.ClockWiseSideOrientation;
			owner.sideOrientation = isClockWise ? Material.CounterClockWiseSideOrientation : Material.ClockWiseSideOrientation;
		}
	}

	private _mirrorGeometry(geometry: Geometry): void {
		if (!this._isFirst(geometry)) {
			return;
		}
		for (const kind of ["position", "normal", "tangent"]) {
			// Asked for in the same way as in `findSeparate`, because `_separate` recognises
			// arrays by identity.
			const data = geometry.getVerticesData(kind, false);
			if (data) {
				const size = geometry.getElementSize(kind);
				// Set again even when the array was changed in place, so that the geometry takes
				// in the new numbers.
				geometry.setVerticesData(kind, this._mirror.array(data, size, this._separate.has(data)), geometry.isUpdatable(kind), size);
			}
		}
	}

	private _mirrorMorphTargets(manager: MorphTargetManager): void {
		if (!this._isFirst(manager)) {
			return;
		}
		for (let index = 0; index < manager.numTargets; index++) {
			const target = manager.getTarget(index);
			for (const key of ["positions", "normals", "tangents"] as const) {
				// `findSeparate` looks at geometries only, so nothing is known about overlaps here
				// and no in-place change is asked for.
				target[key] &&= this._mirror.array(target[key]);
			}
		}
		manager.synchronize();
	}

	/** Returns the bones of the skeleton. */
	private _mirrorSkeleton(skeleton: Skeleton): Bone[] {
		if (this._isFirst(skeleton)) {
			for (const bone of skeleton.bones) {
				bone.setRestMatrix(this._mirror.matrix(bone.getRestMatrix()));
				bone.setBindMatrix(this._mirror.matrix(bone.getBindMatrix()), false, false);
				// All other bones follow their nodes, which are mirrored already.
				if (!bone.getTransformNode()) {
					bone.setLocalMatrix(this._mirror.matrix(bone.getLocalMatrix()));
				}
			}
			// Waits until all bones have their new bind matrices, so it doesn't see a mix of old
			// and mirrored ones.
			skeleton.updateBindMatrices();
		}
		return skeleton.bones;
	}

	private _mirrorAnimation(animation: Animation): void {
		const mirrorValue = this._isFirst(animation) ? this._getValueMirror(animation) : null;
		for (const key of mirrorValue ? animation.getKeys() : []) {
			// Tangents are rates of change of the value, so they go through the same mirror.
			for (const part of ["value", "inTangent", "outTangent"] as const satisfies (keyof AnimationKey)[]) {
				if (key[part] !== undefined && key[part] !== null) {
					key[part] = mirrorValue!(key[part] as never);
				}
			}
		}
	}

	/** How the values of an animation change; null when they stay the same. */
	private _getValueMirror({ targetPropertyPath, dataType }: Animation): ((value: never) => unknown) | null {
		const { _mirror: mirror } = this;
		// "position.z" gives the property "z" and the owner "position"; a plain "rotation" has no
		// owner.
		const [property, owner] = targetPropertyPath.toReversed();
		const isPosition = (name: string | undefined) => name === "position" || name === "direction";
		const isRotation = (name: string | undefined) => name === "rotation" || name === "rotationQuaternion";
		if (isPosition(property)) {
			return (value: Vector3) => mirror.vector(value);
		}
		if (property === "rotation") {
			return (value: Vector3) => mirror.euler(value);
		}
		if (property === "rotationQuaternion") {
			return (value: Quaternion) => mirror.quaternion(value);
		}
		if (dataType === matrixType) {
			return (value: Matrix) => mirror.matrix(value);
		}
		const axis = axisNames.indexOf(property as "x"); // `indexOf` accepts any string
		// A mirror along z reverses positions along z, but turns about x and y. So "position.z"
		// and "rotation.x" change sign, while "position.x" and "rotation.z" don't.
		const isTurned = axis === mirror.axis ? isPosition(owner) : axis >= 0 && isRotation(owner);
		return isTurned ? (value: number) => -value : null;
	}
}

const matrixType = 3;

/** A camera's image is never mirrored, whatever is above it: each camera keeps its view. */
function rememberView(camera: Camera): () => void {
	// A copy, as the view must outlast the changes made above the camera.
	const transform = camera.getWorldMatrix().clone();
	return () => {
		const { parent } = camera;
		if (!parent || !("rotation" in camera)) {
			return;
		}
		const toParent = parent.getWorldMatrix().inverse();
		// Directions go from the camera to the world as it was, then into the parent as it is now.
		// Normalizing removes the scales on the way. The third axis is left to `LookAt`, since a
		// mirrored set of axes is no rotation.
		const [forward, up] = [Vector3.Forward(), Vector3.Up()].map((own) =>
			Vector3.TransformDirection(Vector3.TransformDirection(own, transform), toParent).normalize(),
		) as [Vector3, Vector3];
		// `LookAt` gives a view matrix, from the world to the camera, so its inverse holds the
		// camera's own rotation.
		const rotation = Quaternion.FromRotationMatrix(Matrix.LookAt(Vector3.Zero(), forward, up).inverse());
		camera.position = Vector3.TransformPoint(transform.getTranslation(), toParent);
		writeRotation(camera as TargetCamera, rotation); // it has a rotation
	};
}
