/** The converter's own description of a model: right-handed, with matrices row by row. Only what is read stands here. */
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

/** The converter writes some names and numbers as no JSON has them: \' in texts, nan and inf as they are. */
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
