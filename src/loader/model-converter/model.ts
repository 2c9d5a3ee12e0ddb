/** What the converter makes of a model file, left-handed and ready to be built. It travels between threads. */
export interface ConvertedModel {
	/** Parents before their children. */
	nodes: ConvertedNode[];
	materials: ConvertedMaterial[];
	/** Embedded images. Materials refer to the first one as "*0". */
	images: ConvertedImage[];
	animations: ConvertedAnimation[];
	/** The winding order is correct for triangles as they are seen, even below nodes that mirror them. */
	isOrderFinal: boolean;
	/** Where a material has a picture, its colour doesn't count. In other formats, both are multiplied. */
	isColorReplaced: boolean;
	/** Its length in centimetres. */
	unit: number;
}

export interface ConvertedNode {
	name: string;
	/** Its index in the list of nodes; -1 at the top. */
	parent: number;
	/** Relative to the parent. */
	matrix: number[];
	geometry: ConvertedGeometry | null;
}

export interface ConvertedGeometry {
	positions: Float32Array;
	normals: Float32Array | null;
	/** Two numbers a vertex. */
	uvs: Float32Array[];
	/** Four numbers a vertex, as a screen shows them. */
	colors: Float32Array | null;
	indices: Uint32Array;
	parts: ConvertedPart[];
	skin: ConvertedSkin | null;
}

/** The triangles with the same material. */
export interface ConvertedPart {
	/** Its index in the list of materials; null: none. */
	material: number | null;
	verticesStart: number;
	verticesCount: number;
	indexStart: number;
	indexCount: number;
}

export interface ConvertedSkin {
	/** `offset` is the inverse bind matrix: it converts a vertex from the mesh's space to that of the joint. */
	joints: { node: number; offset: number[] }[];
	/** Four for each vertex: indices of joints. Vertices without a joint have the number of joints instead. */
	indices: Float32Array;
	weights: Float32Array;
}

export interface ConvertedMaterial {
	properties: { key: string; semantic?: number; value: unknown }[];
}

export interface ConvertedImage {
	/** Such as "png". */
	extension: string;
	bytes: Uint8Array;
}

export interface ConvertedAnimation {
	name: string;
	framesPerSecond: number;
	from: number;
	to: number;
	tracks: ConvertedTrack[];
}

export interface ConvertedTrack {
	node: number;
	property: "position" | "rotationQuaternion" | "scaling";
	frames: Float64Array;
	/** Three or four numbers a frame. */
	values: Float32Array;
}
