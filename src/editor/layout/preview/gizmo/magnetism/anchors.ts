import { type AbstractMesh, type TransformNode, Vector3 } from "korvale";
import { hasForm, measureBelow } from "../../../../../tools/node/models.ts";

/** Where boxes can meet: the corners, the middles of edges and faces, and the middle of the box itself. */
function listAnchors(minimum: Vector3, maximum: Vector3): Vector3[] {
	const steps = (["x", "y", "z"] as const).map((axis) => [minimum[axis], (minimum[axis] + maximum[axis]) / 2, maximum[axis]]);
	return steps[0]!.flatMap((x) => steps[1]!.flatMap((y) => steps[2]!.map((z) => new Vector3(x, y, z))));
}

/** Those of a mesh, in the world. */
export function computeMagnetismAnchors(mesh: AbstractMesh): Vector3[] {
	const { minimum, maximum } = mesh.getBoundingInfo().boundingBox;
	const world = mesh.getWorldMatrix();
	return listAnchors(minimum, maximum).map((anchor) => Vector3.TransformPoint(anchor, world));
}

/** What is dragged, as it lies in the world. */
interface Extent {
	minimumWorld: Vector3;
	maximumWorld: Vector3;
	centerWorld: Vector3;
	anchors: Vector3[];
}

/** Measures a node during a drag. Groups and models without a shape of their own have the box around all below, which is measured once. */
export function followExtent(node: TransformNode | AbstractMesh): () => Extent | null {
	if (hasForm(node)) {
		return () => {
			const { minimumWorld, maximumWorld, centerWorld } = node.getBoundingInfo().boundingBox;
			return { minimumWorld, maximumWorld, centerWorld, anchors: computeMagnetismAnchors(node) };
		};
	}
	const box = measureBelow(node);
	const start = node.getAbsolutePosition().clone();
	return () => {
		const offset = node.getAbsolutePosition().subtract(start);
		const [minimumWorld, maximumWorld] = box ? [box.min.add(offset), box.max.add(offset)] : [];
		return minimumWorld && maximumWorld
			? {
					minimumWorld,
					maximumWorld,
					centerWorld: Vector3.Lerp(minimumWorld, maximumWorld, 0.5),
					anchors: listAnchors(minimumWorld, maximumWorld),
				}
			: null;
	};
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
