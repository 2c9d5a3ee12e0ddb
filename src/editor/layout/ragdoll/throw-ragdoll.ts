import { type Ragdoll, Vector3 } from "korvale";

/** Height of an adult, in centimetres. The push is made for that size. */
const usualHeight = 170;

/**
 * A push for each of the first `count` bodies, from somewhere above: no two falls are alike. `random` returns a number from 0 to 1. Smaller
 * ragdolls get less of it: a puppet of a few centimetres would fly out of view.
 */
export function throwRagdoll(ragdoll: Ragdoll, count: number, scalingFactor: number, random = Math.random): void {
	const heights = ragdoll.parts.flatMap(({ aggregate: { transformNode, shape } }) => {
		const half = shape.parameters.size!.y / 2; // all of them are boxes
		return [transformNode.position.y - half, transformNode.position.y + half];
	});
	const strength = 1000 * Math.min(1, (Math.max(...heights) - Math.min(...heights)) / usualHeight);
	for (let index = 0; index < count; index++) {
		const impulse = new Vector3(random(), random(), random()).scale(strength);
		const point = new Vector3(100 * (2 * random() - 1), 150, -100 * (2 * random() - 1)).scale(scalingFactor);
		ragdoll.getAggregate(index)?.body.applyImpulse(impulse, point);
	}
}
