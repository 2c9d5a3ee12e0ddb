/** Names of the vertex kinds. */
export const VertexBuffer = {
	PositionKind: "position",
	NormalKind: "normal",
	TangentKind: "tangent",
	UVKind: "uv",
	UV2Kind: "uv2",
	UV3Kind: "uv3",
	UV4Kind: "uv4",
	UV5Kind: "uv5",
	UV6Kind: "uv6",
	ColorKind: "color",
	MatricesIndicesKind: "matricesIndices",
	MatricesWeightsKind: "matricesWeights",
	MatricesIndicesExtraKind: "matricesIndicesExtra",
	MatricesWeightsExtraKind: "matricesWeightsExtra",
} as const;

/** Where a vertex kind stands in `VertexData` and in files, and how many numbers it usually has for each vertex. */
export const vertexKinds = [
	{ kind: "position", field: "positions", key: "positions", size: 3 },
	{ kind: "normal", field: "normals", key: "normals", size: 3 },
	{ kind: "tangent", field: "tangents", key: "tangents", size: 4 },
	{ kind: "uv", field: "uvs", key: "uvs", size: 2 },
	{ kind: "uv2", field: "uvs2", key: "uv2s", size: 2 },
	{ kind: "uv3", field: "uvs3", key: "uv3s", size: 2 },
	{ kind: "uv4", field: "uvs4", key: "uv4s", size: 2 },
	{ kind: "uv5", field: "uvs5", key: "uv5s", size: 2 },
	{ kind: "uv6", field: "uvs6", key: "uv6s", size: 2 },
	{ kind: "color", field: "colors", key: "colors", size: 4 },
	{ kind: "matricesIndices", field: "matricesIndices", key: "matricesIndices", size: 4 },
	{ kind: "matricesWeights", field: "matricesWeights", key: "matricesWeights", size: 4 },
	{ kind: "matricesIndicesExtra", field: "matricesIndicesExtra", key: "matricesIndicesExtra", size: 4 },
	{ kind: "matricesWeightsExtra", field: "matricesWeightsExtra", key: "matricesWeightsExtra", size: 4 },
] as const;

export type VertexKind = (typeof vertexKinds)[number]["kind"];
export type VertexField = (typeof vertexKinds)[number]["field"];

/** Numbers that a vertex has of this kind, read from the data: tangents and colours come with three or four. */
export function elementSizeOf(kind: string, length: number, vertexCount: number): number {
	const usual = vertexKinds.find((row) => row.kind === kind)?.size ?? 1;
	const actual = vertexCount > 0 ? length / vertexCount : usual;
	return (kind === "tangent" || kind === "color") && (actual === 3 || actual === 4) ? actual : usual;
}
