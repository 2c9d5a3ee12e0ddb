import { Node, TargetCamera, Vector3 } from "korvale";
import type { Cinematic, CinematicValue } from "./types.ts";

/**
 * A film's points lie in the space of its own scene. Where that is linked, the targets of its cameras and its impulses go with the
 * link. Objects need nothing: they are children of the link.
 */
export function placeInLink({ tracks }: Cinematic, link: Node): void {
	const world = link.computeWorldMatrix(true);
	const toPoint = (point: Vector3) => Vector3.TransformPoint(point, world);
	const toDirection = (direction: Vector3) => Vector3.TransformDirection(direction, world);
	const isInside = (object: unknown) => object instanceof Node && object.isDescendantOf(link);

	const hasObjects = tracks.some(({ node }) => isInside(node));
	for (const { node, propertyPath, keyFrameAnimations = [], keyFrameEvents = [] } of tracks) {
		const isTarget = propertyPath === "target" && node instanceof TargetCamera && isInside(node);
		const values = isTarget ? keyFrameAnimations.flatMap((key) => (key.type === "cut" ? [key.key1, key.key2] : [key])) : [];
		for (const key of values as CinematicValue[]) {
			key.value = toPoint(key.value as Vector3); // of a target
			for (const tangent of ["inTangent", "outTangent"] as const) {
				if (key[tangent]) {
					key[tangent] = toDirection(key[tangent] as Vector3);
				}
			}
		}
		for (const { data } of keyFrameEvents) {
			if (data?.type === "apply-impulse" && (data.mesh ? isInside(data.mesh) : hasObjects)) {
				data.contactPoint = toPoint(data.contactPoint);
				data.force = toDirection(data.force);
			}
		}
	}
}
