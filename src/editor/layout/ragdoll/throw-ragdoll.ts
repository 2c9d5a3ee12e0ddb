import { type Ragdoll, Vector3 } from "korvale";

/** A push for each of the first `count` bodies, from somewhere above: no two falls are alike. `random` answers from 0 to 1. */
export function throwRagdoll(ragdoll: Ragdoll, count: number, scalingFactor: number, random = Math.random): void {
	for (let index = 0; index < count; index++) {
		const impulse = new Vector3(random(), random(), random()).scale(1000);
		const point = new Vector3(100 * (2 * random() - 1), 150, -100 * (2 * random() - 1)).scale(scalingFactor);
		ragdoll.getAggregate(index)?.body.applyImpulse(impulse, point);
	}
}
