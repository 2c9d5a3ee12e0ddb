export type Point = [x: number, y: number, z: number];

/** One polygon of a navigation mesh. */
export interface WalkablePolygon {
	/** References of the polygons that can be reached from it. */
	links: number[];
	vertices: Point[];
	/** For each edge, from its vertex to the next: whether it lies on the border of its tile. */
	tileBorderEdges: boolean[];
	surface: number;
	/** A jump or a ladder, which connects areas without being walkable itself. */
	isOffMeshConnection: boolean;
}

/** On X and Z; positive when the vertices turn counter-clockwise from +X towards +Z. */
export function getSignedPolygonArea(vertices: readonly Point[]): number {
	return (
		vertices.reduce((sum, [x, , z], index) => {
			const [nextX, , nextZ] = vertices[(index + 1) % vertices.length]!;
			return sum + x * nextZ - nextX * z;
		}, 0) / 2
	);
}

interface MovedEdge {
	x: number;
	z: number;
	offset: number;
}

/** Cosine of the angle between two edges' normals. Sharper corners are cut off, since their tips would be too far away. */
const sharpest = -0.5;

/**
 * The outline, moved outwards by `distance`. Edges on the border of a tile aren't moved, since the cells beyond them belong to
 * the neighbouring tile.
 */
export function expandPolygon({ vertices, tileBorderEdges }: WalkablePolygon, distance: number): Point[] {
	const outward = getSignedPolygonArea(vertices) > 0 ? 1 : -1;
	const edges = vertices.map(([x, , z], index): MovedEdge => {
		const [nextX, , nextZ] = vertices[(index + 1) % vertices.length]!;
		const length = Math.hypot(nextX - x, nextZ - z) || 1;
		return {
			x: (outward * (nextZ - z)) / length,
			z: (-outward * (nextX - x)) / length,
			offset: tileBorderEdges[index] ? 0 : distance,
		};
	});
	return vertices.flatMap(([x, y, z], index): Point[] => {
		const next = edges[index]!;
		const previous = edges.at(index - 1)!;
		const determinant = previous.x * next.z - previous.z * next.x;
		if (previous.x * next.x + previous.z * next.z < sharpest || Math.abs(determinant) < 1e-6) {
			return [previous, next].map((edge) => [x + edge.x * edge.offset, y, z + edge.z * edge.offset]);
		}
		return [
			[
				x + (previous.offset * next.z - previous.z * next.offset) / determinant,
				y,
				z + (previous.x * next.offset - previous.offset * next.x) / determinant,
			],
		];
	});
}
