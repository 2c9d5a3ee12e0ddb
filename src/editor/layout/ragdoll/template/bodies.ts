import type { Bone } from "korvale";
import type { RagdollBodyDefinition } from "./body-table.ts";
import type { Triple } from "./triple.ts";

/** A body while the template is computed. Positions are in world space, in the rest pose. */
export interface RagdollTemplateBody {
	bone: Bone;
	definition: RagdollBodyDefinition;
	/** The body of the nearest ancestor bone; null for the root. */
	parent: RagdollTemplateBody | null;
	/** First a fraction of the total, later kilograms. */
	mass: number;
	/** Of the vertices that move with it: x, y, z, x, y, … */
	points: number[];
	/** Of its bone. */
	position: Triple;
	center: Triple;
	halfExtents: Triple;
}

function isBoneAncestorOf(ancestor: Bone, bone: Bone): boolean {
	const parent = bone.getParent();
	return ancestor === bone || (parent !== null && isBoneAncestorOf(ancestor, parent));
}

/** The body that moves a bone: its own, or that of the nearest ancestor. */
export function findBodyForBone(bone: Bone | null, bodies: readonly RagdollTemplateBody[]): RagdollTemplateBody | null {
	for (let above = bone; above; above = above.getParent()) {
		const body = bodies.find(({ bone }) => bone === above);
		if (body) {
			return body;
		}
	}
	return null;
}

/**
 * `isNear` tells whether two bones are close together. If the root bone is near the hips, the pelvis is attached to it, since a
 * ragdoll needs a body on the root. But some characters have their root between the feet, where the box of the pelvis would be as
 * tall as the character.
 */
export function createBodies(
	definitions: readonly RagdollBodyDefinition[],
	bones: ReadonlyMap<string, Bone>,
	isNear: (a: Bone, b: Bone) => boolean,
): RagdollTemplateBody[] {
	const taken = new Set<Bone>();
	const all = definitions.flatMap((definition, index) => {
		let bone = definition.bones.map((key) => bones.get(key)).find((bone) => bone && !taken.has(bone));
		const root = bone?.getSkeleton().bones.find((bone) => !bone.getParent());
		if (index === 0 && bone && root && isBoneAncestorOf(root, bone) && isNear(root, bone)) {
			bone = root;
		}
		if (!bone) {
			return [];
		}
		taken.add(bone);
		const zero = (): Triple => [0, 0, 0];
		const body = { bone, definition, parent: null, mass: 0, points: [], position: zero(), center: zero(), halfExtents: zero() };
		return [body as RagdollTemplateBody];
	});
	const enabled = all.filter(({ definition }) => definition.enabled);
	for (const body of enabled) {
		body.parent = findBodyForBone(body.bone.getParent(), enabled);
	}
	for (const { bone, definition } of all.filter((body) => !enabled.includes(body))) {
		const heir = findBodyForBone(bone, enabled);
		if (heir) {
			heir.mass += definition.massFraction;
		}
	}
	for (const body of enabled) {
		body.mass += body.definition.massFraction;
	}
	return enabled;
}

const lightest = 0.03;
const heaviest = 0.2;

const sumOf = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) || 1;

/** Limits the differences between the masses, because connected bodies of very different mass tremble. */
export function distributeMasses(bodies: readonly RagdollTemplateBody[], totalMass: number): void {
	const sum = sumOf(bodies.map(({ mass }) => mass));
	const shares = bodies.map(({ mass }) => Math.min(heaviest, Math.max(lightest, mass / sum)));
	const shareSum = sumOf(shares);
	for (const [index, body] of bodies.entries()) {
		body.mass = Math.round((shares[index]! / shareSum) * totalMass * 100) / 100;
	}
}
