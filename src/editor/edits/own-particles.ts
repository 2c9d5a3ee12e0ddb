import { Node, ParticleSystem, type PlainRecord, Vector3 } from "korvale";
import { isAnyParticleSystem } from "../../tools/guards/particles.ts";
import { getWorldScale } from "../../tools/node/parent-space.ts";
import { isOtherOrder } from "./paste-transform.ts";

const lengths = ["minEmitBox", "maxEmitBox", "radius", "height"];
const powers = ["minEmitPower", "maxEmitPower"];

/**
 * An emitter is measured within its mesh, and imported models are scaled by 100: the fire of a box would fill a hall there. This keeps
 * its size and speed where the two meshes differ that much. Returns a function that undoes it.
 */
export function fitParticles(object: unknown, former: unknown, next: Node | null): () => void {
	const [from, to] = [getWorldScale(former instanceof Node ? former : null), getWorldScale(next)];
	if (!isAnyParticleSystem(object) || !isOtherOrder(from, to)) {
		return () => {};
	}
	const isLocal = object instanceof ParticleSystem && object.isLocal;
	const owners: [PlainRecord, string[]][] = [
		[object.particleEmitterType, lengths],
		[object, isLocal ? [...powers, "gravity"] : powers],
	];
	const values = owners.flatMap(([owner, names]) =>
		names.filter((name) => name in owner).map((name) => ({ owner, name, value: owner[name] })),
	);
	for (const { owner, name, value } of values) {
		owner[name] = value instanceof Vector3 ? value.scale(from / to) : value * (from / to);
	}
	return () => {
		for (const { owner, name, value } of values) {
			owner[name] = value;
		}
	};
}
