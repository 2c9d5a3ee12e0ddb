import { type AbstractMesh, Vector3 } from "korvale";

/** Where meshes can meet: the corners, the middles of edges and faces, and the middle of the box around a mesh, in the world. */
export function computeMagnetismAnchors(mesh: AbstractMesh): Vector3[] {
	const { minimum, maximum } = mesh.getBoundingInfo().boundingBox;
	const steps = (["x", "y", "z"] as const).map((axis) => [minimum[axis], (minimum[axis] + maximum[axis]) / 2, maximum[axis]]);
	const world = mesh.getWorldMatrix();
	return steps[0]!.flatMap((x) => steps[1]!.flatMap((y) => steps[2]!.map((z) => Vector3.TransformPoint(new Vector3(x, y, z), world))));
}

export interface Meeting {
	source: Vector3;
	target: Vector3;
	/** Squared. */
	distance: number;
}

/** The two nearest of all pairs, if they are nearer than the best so far. */
export function findMeeting(
	sources: readonly Vector3[],
	targets: readonly Vector3[],
	best: Meeting | null,
	radius: number,
): Meeting | null {
	let found = best;
	let minDistance = best?.distance ?? radius ** 2;
	for (const source of sources) {
		for (const target of targets) {
			const distance = (source.x - target.x) ** 2 + (source.y - target.y) ** 2 + (source.z - target.z) ** 2;
			if (distance < minDistance) {
				minDistance = distance;
				found = { source, target, distance };
			}
		}
	}
	return found;
}
