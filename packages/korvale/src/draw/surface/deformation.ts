// Shapes and bones: what moves the vertices of a mesh before the mesh itself is put to its place.

import { DataTexture, FloatType, type NodeBuilder, RGBAFormat, type Texture } from "three/webgpu";
import { meshRows, placeRows } from "../parameters.ts";
import { tsl, type Value } from "../shaderWords.ts";
import { pictureNode } from "../textures/pictureNode.ts";
import type { SurfaceShape } from "./surfaceShape.ts";

const { vec3, vec4, int, float, ivec2, attribute, Loop, If } = tsl;

/** Width of the texture that holds how each shape moves each vertex. */
export const shapeTextureWidth = 2048;

function numbers(): DataTexture {
	const texture = new DataTexture(new Float32Array(4), 1, 1, RGBAFormat, FloatType);
	texture.needsUpdate = true;
	return texture;
}

/** Bones that lie side by side in their table. */
export const bonesInLine = 256;

/** The tables that a mesh with shapes brings along. */
export interface DeformationData {
	/** For each shape and vertex how far it moves, and how its normal changes. */
	shapes: Texture | null;
	/** How much each shape counts. */
	influences: Texture | null;
}

const placeholders = { shapes: numbers(), influences: numbers() };
const nodes = {
	/** Four numbers of a row each, four rows a bone. */
	bones: pictureNode(numbers()),
	shapes: pictureNode(placeholders.shapes),
	influences: pictureNode(placeholders.influences),
};

/** Lets the next drawn meshes hang on the bones of this table. */
export function showBones(table: Texture): void {
	nodes.bones.value = table;
}

export function showDeformation(data: DeformationData | undefined): void {
	nodes.shapes.value = data?.shapes ?? placeholders.shapes;
	nodes.influences.value = data?.influences ?? placeholders.influences;
}

/** Bones that move a vertex, and by how much: names of the vertex attributes. */
const boneAttributes = [
	["bones", "boneWeights"],
	["bonesExtra", "boneWeightsExtra"],
] as const;

export function deform(shape: SurfaceShape, builder: NodeBuilder): void {
	const hasNormal = builder.geometry!.hasAttribute("normal");
	if (shape.has("morphed")) {
		applyShapes(hasNormal);
	}
	if (shape.has("skinned")) {
		applyBones(shape.has("manyBones") ? 2 : 1, hasNormal);
	}
}

function applyShapes(hasNormal: boolean): void {
	const { x: vertexCount, y: shapeCount, z: firstVertex } = meshRows.row("shapes").toVar();
	const vertex = int(tsl.vertexIndex).sub(int(firstVertex)).toVar();
	const position = vec3(tsl.positionLocal).toVar();
	const normal = vec3(hasNormal ? tsl.normalLocal : 0).toVar();
	Loop({ start: int(0), end: int(shapeCount), type: "int" }, ({ i }) => {
		const influence = nodes.influences.load(ivec2(i, 0)).x.toVar();
		If(influence.notEqual(0), () => {
			const read = (part: number) => {
				const place = i.mul(2).add(part).mul(int(vertexCount)).add(vertex).toVar();
				const row = place.div(int(shapeTextureWidth)).toVar();
				return nodes.shapes.load(ivec2(place.sub(row.mul(shapeTextureWidth)), row)).xyz;
			};
			position.addAssign(read(0).mul(influence));
			if (hasNormal) {
				normal.addAssign(read(1).mul(influence));
			}
		});
	});
	tsl.positionLocal.assign(position);
	if (hasNormal) {
		tsl.normalLocal.assign(normal.normalize());
	}
}

function applyBones(sets: number, hasNormal: boolean): void {
	const rows = [0, 1, 2, 3].map(() => vec4(0).toVar()) as [Value, Value, Value, Value];
	const sum = float(0).toVar();
	const first = int(placeRows.row("bones").x).toVar();
	for (const [indices, weights] of boneAttributes.slice(0, sets)) {
		const [index, weight] = [attribute(indices, "vec4"), attribute(weights, "vec4")];
		for (const part of ["x", "y", "z", "w"] as const) {
			const bone = first.add(int(index[part].add(0.5))).toVar();
			const line = bone.div(int(bonesInLine)).toVar();
			const place = bone
				.sub(line.mul(int(bonesInLine)))
				.mul(int(4))
				.toVar();
			for (const [row, total] of rows.entries()) {
				total.addAssign(nodes.bones.load(ivec2(place.add(int(row)), line)).mul(weight[part]));
			}
			sum.addAssign(weight[part]);
		}
	}
	// Weights that don't add up to one would shrink the mesh; without any, it stays as it is.
	const share = sum.greaterThan(0).select(tsl.max(sum, 1e-6).reciprocal(), 0).toVar();
	const [x, y, z, w] = rows;
	const position = vec3(tsl.positionLocal).toVar();
	const moved = x.mul(position.x).add(y.mul(position.y), z.mul(position.z), w).xyz.mul(share);
	tsl.positionLocal.assign(sum.greaterThan(0).select(moved, position));
	if (hasNormal) {
		const normal = vec3(tsl.normalLocal).toVar();
		const turned = x.mul(normal.x).add(y.mul(normal.y), z.mul(normal.z)).xyz;
		tsl.normalLocal.assign(sum.greaterThan(0).select(turned.normalize(), normal));
	}
}
