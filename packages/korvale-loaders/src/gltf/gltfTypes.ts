// The parts of a glTF file that the loader reads.

import type { PlainRecord } from "korvale";

/**
 * What any record may carry. Extension values are unchecked input, so their readers have to check
 * types and fill in defaults.
 */
interface Named {
	name?: string;
	extensions?: Record<string, PlainRecord>;
	extras?: unknown;
}

export interface GltfAccessor extends Named {
	bufferView?: number;
	byteOffset?: number;
	componentType: number;
	normalized?: boolean;
	count: number;
	type: string;
	/**
	 * Replaces some entries of the accessor: this count is the number of replaced ones, the outer
	 * count that of all.
	 */
	sparse?: {
		count: number;
		indices: { bufferView: number; byteOffset?: number; componentType: number };
		values: { bufferView: number; byteOffset?: number };
	};
}

/**
 * Its buffer is a position in the file's list of buffers, and a missing byteOffset counts as 0.
 */
interface GltfBufferView extends Named {
	buffer: number;
	byteOffset?: number;
	byteLength: number;
	byteStride?: number;
}

export interface GltfPrimitive extends Named {
	/**
	 * Accessor indices by attribute name, such as POSITION.
	 */
	attributes: Record<string, number>;
	indices?: number;
	material?: number;
	/**
	 * Triangles when absent.
	 */
	mode?: number;
	/**
	 * One record for each morph target, with accessors of differences from the primitive's own
	 * attributes.
	 */
	targets?: Record<string, number>[];
}

export interface GltfMesh extends Named {
	primitives: GltfPrimitive[];
	weights?: number[];
}

/**
 * Children, mesh, skin and camera are positions in the lists of GltfJson.
 */
export interface GltfNode extends Named {
	children?: number[];
	mesh?: number;
	skin?: number;
	camera?: number;
	matrix?: number[];
	translation?: number[];
	rotation?: number[];
	scale?: number[];
	weights?: number[];
}

interface GltfSkin extends Named {
	/**
	 * Node indices. Their order is that of the bones and of the inverse bind matrices, 16 numbers
	 * for each joint.
	 */
	joints: number[];
	inverseBindMatrices?: number;
	skeleton?: number;
}

export interface GltfAnimation extends Named {
	/**
	 * The sampler is a position in this animation's own samplers, not in the file's, which belong
	 * to textures.
	 */
	channels: { sampler: number; target: { node?: number; path: string } }[];
	samplers: { input: number; output: number; interpolation?: string }[];
}

export interface GltfTextureInfo {
	index: number;
	texCoord?: number;
	extensions?: Record<string, PlainRecord>;
	/** Of normal maps. */
	scale?: number;
	/** Of occlusion maps. */
	strength?: number;
}

export interface GltfMaterial extends Named {
	pbrMetallicRoughness?: {
		baseColorFactor?: number[];
		baseColorTexture?: GltfTextureInfo;
		metallicFactor?: number;
		roughnessFactor?: number;
		metallicRoughnessTexture?: GltfTextureInfo;
	};
	normalTexture?: GltfTextureInfo;
	occlusionTexture?: GltfTextureInfo;
	emissiveTexture?: GltfTextureInfo;
	emissiveFactor?: number[];
	/**
	 * MaterialReader treats anything but "MASK" and "BLEND" as opaque.
	 */
	alphaMode?: string;
	alphaCutoff?: number;
	doubleSided?: boolean;
}

export interface GltfCamera extends Named {
	type: string;
	perspective?: { yfov: number; znear: number; zfar?: number };
	orthographic?: { xmag: number; ymag: number; znear: number; zfar: number };
}

interface GltfImage extends Named {
	uri?: string;
	bufferView?: number;
	mimeType?: string;
}

/**
 * Records refer to each other by position in these lists, so removing or reordering entries breaks
 * the references.
 */
export interface GltfJson extends Named {
	asset?: { version?: string | number };
	/**
	 * The first scene when absent.
	 */
	scene?: number;
	scenes?: (Named & { nodes?: number[] })[];
	nodes?: GltfNode[];
	meshes?: GltfMesh[];
	accessors?: GltfAccessor[];
	bufferViews?: GltfBufferView[];
	buffers?: (Named & { uri?: string; byteLength: number })[];
	materials?: GltfMaterial[];
	textures?: (Named & { source?: number; sampler?: number })[];
	images?: GltfImage[];
	samplers?: (Named & { magFilter?: number; minFilter?: number; wrapS?: number; wrapT?: number })[];
	skins?: GltfSkin[];
	animations?: GltfAnimation[];
	cameras?: GltfCamera[];
	extensionsRequired?: string[];
}
