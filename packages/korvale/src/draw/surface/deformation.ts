// Morph targets and skinning: what moves the vertices of a mesh before its world matrix does.

import { DataTexture, FloatType, type NodeBuilder, RGBAFormat, type Texture } from "three/webgpu";
import { textureInput } from "../threeInternals/textureInput.ts";
import { tsl, type Value } from "../tsl.ts";
import { meshRows, previousTransformRows, transformRows } from "../valueTable.ts";
import type { ShaderVariant } from "./shaderVariant.ts";

const { vec3, vec4, int, float, ivec2, attribute, Loop, If } = tsl;

/** Width of the texture that holds how each morph target moves each vertex. */
export const morphTextureWidth = 2048;

function numbers(): DataTexture {
	const texture = new DataTexture(new Float32Array(4), 1, 1, RGBAFormat, FloatType);
	texture.needsUpdate = true;
	return texture;
}

/** Bones side by side in their texture. */
export const bonesPerTextureRow = 256;

/** The data textures of a mesh with morph targets. */
export interface DeformationData {
	/** For each morph target and vertex how far it moves, and how its normal changes. */
	morphTargets: Texture | null;
	/** The weight of each morph target. */
	influences: Texture | null;
}

const placeholders = { morphTargets: numbers(), influences: numbers() };
const morphTargets = textureInput(placeholders.morphTargets);

const makePose = (transforms: typeof transformRows) => ({
	transforms,
	/** Four numbers of a row each, four rows a bone. */
	bones: textureInput(numbers()),
	influences: textureInput(placeholders.influences),
});

type Pose = ReturnType<typeof makePose>;

/** What moves vertices, now and in the previous frame. */
export const poses = { present: makePose(transformRows), previous: makePose(previousTransformRows) };

/** Binds the bone matrices of the next drawn meshes. */
export function bindBones(table: Texture): void {
	poses.present.bones.value = table;
}

export function bindDeformation(data: DeformationData | undefined): void {
	morphTargets.value = data?.morphTargets ?? placeholders.morphTargets;
	poses.present.influences.value = data?.influences ?? placeholders.influences;
}

/** Bones that move a vertex, and by how much: names of the vertex attributes. */
const boneAttributes = [
	["bones", "boneWeights"],
	["bonesExtra", "boneWeightsExtra"],
] as const;

/** A vertex while it is being deformed, in the mesh's own space. */
interface Vertex {
	position: Value;
	normal: Value | null;
}

export function deform(variant: ShaderVariant, builder: NodeBuilder): void {
	const normal = builder.geometry.hasAttribute("normal") ? tsl.normalLocal : null;
	move({ position: tsl.positionLocal, normal }, variant, poses.present);
}

/** Where the vertex was in the previous frame, before the world matrix. */
export function previousPosition(variant: ShaderVariant): Value {
	const position = vec3(tsl.positionGeometry).toVar();
	move({ position, normal: null }, variant, poses.previous);
	return position;
}

function move(vertex: Vertex, variant: ShaderVariant, pose: Pose): void {
	if (variant.has("morphed")) {
		applyMorphTargets(vertex, pose);
	}
	if (variant.has("skinned")) {
		applyBones(variant.has("manyBones") ? 2 : 1, vertex, pose);
	}
}

function applyMorphTargets(vertex: Vertex, pose: Pose): void {
	const { x: vertexCount, y: targetCount, z: firstVertex } = meshRows.row("morphTargets").toVar();
	const index = int(tsl.vertexIndex).sub(int(firstVertex)).toVar();
	const position = vec3(vertex.position).toVar();
	const normal = vec3(vertex.normal ?? 0).toVar();
	Loop({ start: int(0), end: int(targetCount), type: "int" }, ({ i }) => {
		const influence = pose.influences.load(ivec2(i, 0)).x.toVar();
		If(influence.notEqual(0), () => {
			const read = (part: number) => {
				const texel = i.mul(2).add(part).mul(int(vertexCount)).add(index).toVar();
				const row = texel.div(int(morphTextureWidth)).toVar();
				return morphTargets.load(ivec2(texel.sub(row.mul(morphTextureWidth)), row)).xyz;
			};
			position.addAssign(read(0).mul(influence));
			if (vertex.normal) {
				normal.addAssign(read(1).mul(influence));
			}
		});
	});
	vertex.position.assign(position);
	vertex.normal?.assign(normal.normalize());
}

function applyBones(sets: number, vertex: Vertex, pose: Pose): void {
	const rows = [0, 1, 2, 3].map(() => vec4(0).toVar()) as [Value, Value, Value, Value];
	const sum = float(0).toVar();
	const first = int(pose.transforms.row("bones").x).toVar();
	for (const [indices, weights] of boneAttributes.slice(0, sets)) {
		const [index, weight] = [attribute(indices, "vec4"), attribute(weights, "vec4")];
		for (const part of ["x", "y", "z", "w"] as const) {
			const bone = first.add(int(index[part].add(0.5))).toVar();
			const line = bone.div(int(bonesPerTextureRow)).toVar();
			const texel = bone
				.sub(line.mul(int(bonesPerTextureRow)))
				.mul(int(4))
				.toVar();
			for (const [row, total] of rows.entries()) {
				total.addAssign(pose.bones.load(ivec2(texel.add(int(row)), line)).mul(weight[part]));
			}
			sum.addAssign(weight[part]);
		}
	}
	// Weights that don't add up to one would shrink the mesh; without any, it stays as it is.
	const share = sum.greaterThan(0).select(tsl.max(sum, 1e-6).reciprocal(), 0).toVar();
	const [x, y, z, w] = rows;
	const position = vec3(vertex.position).toVar();
	const moved = x.mul(position.x).add(y.mul(position.y), z.mul(position.z), w).xyz.mul(share);
	vertex.position.assign(sum.greaterThan(0).select(moved, position));
	if (vertex.normal) {
		const normal = vec3(vertex.normal).toVar();
		const turned = x.mul(normal.x).add(y.mul(normal.y), z.mul(normal.z)).xyz;
		vertex.normal.assign(sum.greaterThan(0).select(turned.normalize(), normal));
	}
}
