/** The direction in which a joint bends, from the character's point of view. */
export type Flexion = "forward" | "backward" | "up" | "down";

export interface RagdollTemplateOptions {
	/** Of the whole character, in kilograms. */
	totalMass?: number;
	/** A chest of its own between torso and head. */
	splitSpine?: boolean;
	includeHands?: boolean;
	includeFeet?: boolean;
}

export interface RagdollBodyDefinition {
	name: string;
	/** The name of the entry that replaces the left and the right body if they are symmetrical. */
	symmetricName?: string;
	/** Keys of the bones to which it can be attached. The first one that exists is used. */
	bones: readonly string[];
	/** Share of the total mass. */
	massFraction: number;
	/** The limits of the joint, in degrees. */
	hinge: { flexion: Flexion; min: number; max: number } | null;
	/** The mass and vertices of a disabled body are added to its parent. */
	enabled: boolean;
}

/** The bodies of a human, with ranges of motion a little below those of real joints. */
export function getBodyDefinitions(options: RagdollTemplateOptions = {}): RagdollBodyDefinition[] {
	const { splitSpine = false, includeHands = false, includeFeet = true } = options;
	const define = (
		name: string,
		bones: readonly string[],
		massFraction: number,
		hinge: [flexion: Flexion, min: number, max: number] | null,
		enabled = true,
	): RagdollBodyDefinition => ({
		name,
		bones,
		massFraction,
		hinge: hinge && { flexion: hinge[0], min: hinge[1], max: hinge[2] },
		enabled,
	});
	const limbs = (["Left", "Right"] as const).flatMap((side) => {
		const limb = (
			name: string,
			symmetricName: string,
			key: string,
			massFraction: number,
			hinge: [Flexion, number, number],
			enabled?: boolean,
		): RagdollBodyDefinition => ({
			...define(`${side} ${name}`, [side.toLowerCase() + key], massFraction, hinge, enabled),
			symmetricName,
		});
		return [
			// The limits of the shoulder are computed from the rest pose.
			limb("Arm", "Arms", "arm", 0.028, ["down", 0, 0]),
			limb("Forearm", "Forearms", "forearm", 0.016, ["forward", 0, 140]),
			limb("Hand", "Hands", "hand", 0.006, ["down", -60, 70], includeHands),
			limb("Up Leg", "Up Legs", "upleg", 0.1, ["forward", -25, 110]),
			limb("Leg", "Legs", "leg", 0.0465, ["backward", 0, 140]),
			limb("Foot", "Feet", "foot", 0.0145, ["up", -40, 20], includeFeet),
		];
	});
	return [
		define("Pelvis", ["hips"], 0.142, null),
		define(splitSpine ? "Abdomen" : "Torso", ["spine", "spine1"], 0.139, ["forward", -25, splitSpine ? 40 : 60]),
		define("Chest", ["spine2"], 0.216, ["forward", -15, 30], splitSpine),
		define("Head", ["head", "neck"], 0.081, ["forward", -40, 50]),
		...limbs,
	];
}
