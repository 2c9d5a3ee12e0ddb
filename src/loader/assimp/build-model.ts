/*
 * Turns a converted model into the meshes, transform nodes, materials, skins and animation groups
 * of a scene. One object is made per node in the same order, so an index into `nodes` is also one
 * into `made`; parents, joints and tracks rely on this. Transforms come before geometry, which
 * needs world matrices, and animations come last. Index and colour arrays are changed in place, so
 * a model can't be built twice.
 */
import {
	Animation,
	AnimationGroup,
	Color3,
	Matrix,
	Mesh,
	MultiMaterial,
	type PBRMaterial,
	Quaternion,
	type Scene,
	SubMesh,
	TransformNode,
	Vector3,
	VertexData,
} from "korvale";
import { FreeId } from "korvale-loaders";
import type { ConvertedAnimation, ConvertedGeometry, ConvertedModel } from "../model-converter/model.ts";
import { type ImageFiles, parseMaterial } from "./build-material.ts";
import { findSkinSpace, SkinBuilder } from "./build-skin.ts";

/** Makes the objects of a model, in one go. */
export function buildModel(model: ConvertedModel, images: ImageFiles, scene: Scene): void {
	const { nodes, animations } = model;
	const materials = model.materials.map((material) => parseMaterial(material, images, scene, model.isColorReplaced));
	const joints = nodes.flatMap(({ geometry }) => geometry?.skin?.joints.map(({ node }) => node) ?? []);
	// Nodes whose own transform matters to others, as a parent or as a joint.
	const used = new Set([...nodes.map(({ parent }) => parent), ...joints]);
	// For a node with a skin, the index of the node in whose space its mesh lies; for others,
	// their own index.
	const spaces = nodes.map(({ geometry }, index) => (geometry?.skin ? findSkinSpace(nodes, index, geometry.skin) : index));
	// A skin defines where its mesh is. The mesh's own transform only affects other nodes.
	const isPlaced = (index: number) => spaces[index] === index || used.has(index);
	// Say node 3 has a skin whose space is node 1. If nothing uses node 3, it becomes the mesh
	// itself, under node 1. If something does, it becomes a transform node that keeps its place,
	// and a separate mesh is made under node 1 below.
	const made = nodes.map(({ name, geometry }, index) =>
		geometry && !(spaces[index] !== index && used.has(index)) ? new Mesh(name, scene) : new TransformNode(name, scene),
	);
	const ids = new Set<string>();
	for (const [index, { name, matrix, parent }] of nodes.entries()) {
		const node = made[index]!;
		node.id = FreeId(name, ids); // the same at each load: ragdolls refer to it
		// Must be there before the matrix is decomposed into it. Nodes that aren't placed keep
		// this identity.
		node.rotationQuaternion = new Quaternion();
		node.parent = made[isPlaced(index) ? parent : spaces[index]!] ?? null;
		if (isPlaced(index)) {
			Matrix.FromArray(matrix).decompose(node.scaling, node.rotationQuaternion, node.position);
		}
	}
	const skins = new SkinBuilder(nodes, made, scene);
	for (const [index, { name, geometry }] of nodes.entries()) {
		if (!geometry) {
			continue;
		}
		const node = made[index]!;
		const mesh = node instanceof Mesh ? node : new Mesh(name, scene);
		if (mesh !== node) {
			mesh.parent = made[spaces[index]!] ?? null;
		}
		// A negative determinant, as from a scaling of -1, 1, 1, means that the mesh is mirrored.
		// The matrix is forced so that it includes the transforms just set, and the indices must
		// be swapped before the mesh takes them.
		if (model.isOrderFinal && mesh.computeWorldMatrix(true).determinant() < 0) {
			flipWinding(geometry.indices);
		}
		fillMesh(mesh, geometry, materials, scene);
		if (geometry.skin) {
			skins.apply(mesh, index, spaces[index]!, geometry.skin);
		}
	}
	for (const animation of animations) {
		// A track of a node that isn't placed would move the mesh away from its skin's space.
		// Animations left without tracks get no group.
		const tracks = animation.tracks.filter(({ node }) => isPlaced(node));
		if (tracks.length > 0) {
			buildAnimation({ ...animation, tracks }, made, scene);
		}
	}
}

function flipWinding(indices: Uint32Array): void {
	for (let at = 0; at < indices.length; at += 3) {
		// The corners 0, 1, 2 become 0, 2, 1, which turns the triangle over.
		[indices[at + 1], indices[at + 2]] = [indices[at + 2]!, indices[at + 1]!];
	}
}

/** Beside a picture, vertices often hold masks, for the wind or for dirt, and no colours. */
function toSurfaceColors(colors: Float32Array, material: PBRMaterial | null): void {
	// White leaves the picture as it is, and alpha becomes 1 too.
	if (material?.albedoTexture) {
		colors.fill(1);
	}
	for (let at = 0; at < colors.length; at += 4) {
		const { r, g, b } = new Color3(colors[at], colors[at + 1], colors[at + 2]).toLinearSpace();
		// Writes three of the four numbers, so alpha isn't converted.
		colors.set([r, g, b], at);
	}
}

function fillMesh(
	mesh: Mesh,
	{ positions, normals, uvs, colors, indices, parts }: ConvertedGeometry,
	materials: readonly PBRMaterial[],
	scene: Scene,
): void {
	const data = Object.assign(new VertexData(), { positions, normals, indices });
	for (const [set, coordinates] of uvs.entries()) {
		// The first set is called "uvs" and the second "uvs2"; there is no "uvs1".
		Object.assign(data, { [set === 0 ? "uvs" : `uvs${set + 1}`]: coordinates });
	}
	const ownMaterials = parts.map(({ material }) => materials[material ?? -1] ?? null);
	if (colors) {
		for (const [index, { verticesStart, verticesCount }] of parts.entries()) {
			// A subarray is a view, so the changes land in `colors`. Vertices 10 to 14 are the
			// numbers 40 to 59. Parts mustn't share vertices, or those would be converted twice.
			toSurfaceColors(colors.subarray(verticesStart * 4, (verticesStart + verticesCount) * 4), ownMaterials[index]!);
		}
		data.colors = colors;
	}
	data.applyToMesh(mesh);
	mesh.useFlatShading = normals === null;
	if (parts.length === 1) {
		mesh.material = ownMaterials[0]!;
		return;
	}
	const multiMaterial = new MultiMaterial(`${mesh.name} materials`, scene);
	multiMaterial.subMaterials = ownMaterials;
	mesh.material = multiMaterial;
	// Removes the part that covers the whole mesh. Each new one adds itself to the list, and its
	// number picks the material at the same place in `subMaterials`.
	mesh.subMeshes = [];
	for (const [part, { verticesStart, verticesCount, indexStart, indexCount }] of parts.entries()) {
		new SubMesh(part, verticesStart, verticesCount, indexStart, indexCount, mesh);
	}
}

const kinds = {
	position: { type: Animation.ANIMATIONTYPE_VECTOR3, size: 3, read: Vector3.FromArray },
	scaling: { type: Animation.ANIMATIONTYPE_VECTOR3, size: 3, read: Vector3.FromArray },
	rotationQuaternion: { type: Animation.ANIMATIONTYPE_QUATERNION, size: 4, read: Quaternion.FromArray },
};

function buildAnimation(
	{ name, framesPerSecond, from, to, tracks }: ConvertedAnimation,
	made: readonly TransformNode[],
	scene: Scene,
): void {
	const group = new AnimationGroup(name, scene);
	for (const { node, property, frames, values } of tracks) {
		const target = made[node]!;
		const { type, size, read } = kinds[property];
		const animation = new Animation(`${target.name}.${property}`, property, framesPerSecond, type);
		// Values lie in one flat array: the third rotation, at index 2, starts at 8.
		animation.setKeys(Array.from(frames, (frame, index) => ({ frame, value: read(values, index * size) })));
		group.addTargetedAnimation(animation, target);
	}
	// Gives the tracks a common first and last frame, so that shorter ones stay in step when the
	// group loops.
	group.normalize(from, to);
}
