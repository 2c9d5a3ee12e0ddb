/** What the converter makes of a model file, left-handed and ready to be built. It travels between threads. */
export interface ConvertedModel {
	/** Parents before their children. */
	nodes: ConvertedNode[];
	materials: ConvertedMaterial[];
	/** Images that the file has inside. Materials call the first one "*0". */
	images: ConvertedImage[];
	animations: ConvertedAnimation[];
	/** The winding order holds for triangles as they are seen, also where nodes mirror them. */
	isOrderFinal: boolean;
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
	indices: Uint32Array;
	parts: ConvertedPart[];
	skin: ConvertedSkin | null;
}

/** With a material of its own. */
export interface ConvertedPart {
	/** Its index in the list of materials; null: none. */
	material: number | null;
	verticesStart: number;
	verticesCount: number;
	indexStart: number;
	indexCount: number;
}

export interface ConvertedSkin {
	/** `offset` carries a vertex from the mesh's space into that of the joint, as the skin was fitted. */
	joints: { node: number; offset: number[] }[];
	/** Four a vertex: indices in the list of joints, or their number for vertices that no joint moves. */
	indices: Float32Array;
	weights: Float32Array;
}

export interface ConvertedMaterial {
	properties: { key: string; semantic?: number; value: unknown }[];
}

export interface ConvertedImage {
	/** "png" */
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
