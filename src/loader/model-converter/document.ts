/** The converter's description of a model: right-handed, with matrices in row-major order. Only contains what is read here. */
export interface AssimpDocument {
	rootnode: AssimpNode;
	meshes?: AssimpMesh[];
	materials?: { properties?: { key: string; semantic?: number; value: unknown }[] }[];
	textures?: { formathint?: unknown; data?: unknown }[];
	animations?: AssimpAnimation[];
}

export interface AssimpNode {
	name: string;
	transformation?: number[];
	meshes?: number[];
	children?: AssimpNode[];
}

export interface AssimpMesh {
	vertices: number[];
	normals?: number[];
	/** How many numbers a vertex has in each set of texture coordinates. */
	numuvcomponents?: number[];
	texturecoords?: number[][];
	/** Four numbers a vertex, in each set. */
	colors?: number[][];
	faces: number[][];
	materialindex?: number;
	bones?: { name: string; offsetmatrix?: number[]; weights?: [vertex: number, weight: number][] }[];
}

export type AssimpKeys = [time: number, value: number[]][];

export interface AssimpAnimation {
	name?: string;
	tickspersecond?: number;
	duration?: number;
	channels?: { name: string; positionkeys?: AssimpKeys; rotationkeys?: AssimpKeys; scalingkeys?: AssimpKeys }[];
}

/** Some names and numbers that the converter writes are not valid JSON: \' in strings, and nan and inf. */
export function parseDocument(text: string): AssimpDocument {
	try {
		return JSON.parse(text);
	} catch {
		const mended = text
			.replace(/\\(.)/g, (escaped, character: string) => (character === "'" ? "'" : escaped))
			.replace(/([[,:]\s*)[-+]?(?:nan|inf(?:inity)?)(?:\([^()]*\))?(?=\s*[\],}])/gi, "$10");
		return JSON.parse(mended);
	}
}
