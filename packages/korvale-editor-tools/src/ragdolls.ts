import {
	type Bone,
	type Node,
	type PlainRecord,
	Quaternion,
	Ragdoll,
	type RagdollBodyConfiguration,
	type Skeleton,
	type TransformNode,
	Vector3,
} from "korvale";

/** What a ".ragdoll" file holds, once `parseRagdollConfiguration` has been over it. */
export interface RagdollConfiguration {
	assetRelativePath?: string;
	rootNodeId?: string;
	skeletonName?: string;
	/** How large the model was when its bodies were measured. */
	scalingFactor: number;
	runtimeConfiguration: RagdollBodyConfiguration[];
}

const axisNames = ["rotationAxis", "boneOffsetAxis"] as const;

/** Makes vectors of the axes of a record that was just read, in place. */
export function parseRagdollConfiguration(record: PlainRecord): void {
	for (const entry of Array.isArray(record.runtimeConfiguration) ? record.runtimeConfiguration : []) {
		for (const name of axisNames) {
			if (Array.isArray(entry[name])) {
				entry[name] = Vector3.FromArray(entry[name]);
			}
		}
	}
}

const radians = Math.PI / 180;

/** Lets the hinges of a ragdoll that was just made turn no further than its entries say. */
export function applyRagdollJointLimits(ragdoll: Ragdoll, configurations: readonly RagdollBodyConfiguration[]): void {
	for (const { joint, configuration } of ragdoll.parts) {
		const { min = -180, max = 180 } = configuration;
		if (!joint || !configurations.includes(configuration) || (configuration.min === undefined && configuration.max === undefined)) {
			continue;
		}
		if (min > max) {
			ragdoll.addFault(configuration, 'its "Min" lies above its "Max", so it turns freely');
			continue;
		}
		joint.limits = { min: min * radians, max: max * radians };
	}
}

/** The node in whose space the bones are. */
function getSpace(skeleton: Skeleton, character: TransformNode): TransformNode | null {
	const joint = skeleton.bones.find((bone) => !bone.getParent())?.getTransformNode();
	const worn = character.getChildMeshes(false).find((mesh) => mesh.skeleton === skeleton);
	return (joint?.parent as TransformNode | null | undefined) ?? worn ?? null; // joints hang under nodes with a place
}

function findSkeleton(character: TransformNode, { skeletonName, runtimeConfiguration }: RagdollConfiguration): Skeleton | null {
	const own = [character, ...character.getChildMeshes(false)].flatMap((node) => ("skeleton" in node && (node.skeleton as Skeleton)) || []);
	const bones = new Set(runtimeConfiguration.flatMap(({ bones = [] }) => bones));
	return (
		own.find(({ name }) => name === skeletonName) ?? own.find((skeleton) => skeleton.bones.some(({ name }) => bones.has(name))) ?? null
	);
}

/** The nearest node that holds both: the model as somebody has placed it, also for a script on one of its meshes. */
function findCommonParent(a: Node, b: Node): Node {
	const above = (node: Node): Node[] => (node.parent ? [node, ...above(node.parent)] : [node]);
	const ofA = new Set(above(a));
	return above(b).find((node) => ofA.has(node)) ?? a;
}

const getSize = ({ scaling }: { scaling: Vector3 }) => Math.cbrt(Math.abs(scaling.x * scaling.y * scaling.z));

/**
 * Puts a ragdoll on a character, wherever he stands, however large he is, and in the middle of a movement. At first his bodies follow
 * him; `fall()` drops him, `rise()` gives him back to his animations, `dispose()` takes the bodies away.
 */
export function createRagdoll(configuration: RagdollConfiguration, character: TransformNode): Ragdoll {
	const skeleton = findSkeleton(character, configuration);
	const space = skeleton && getSpace(skeleton, character);
	if (!space) {
		throw new Error(`"${character.name}" has no skeleton that fits the ragdoll.`);
	}
	const placed = { scaling: new Vector3(), turn: new Quaternion() };
	findCommonParent(character, space).computeWorldMatrix(true).decompose(placed.scaling, placed.turn);
	const pose = rememberPose(skeleton.bones);
	try {
		skeleton.returnToRest();
		const frame = { turn: placed.turn, scale: getSize(placed) / (configuration.scalingFactor || 1) };
		const ragdoll = new Ragdoll(skeleton, space, configuration.runtimeConfiguration, frame);
		applyRagdollJointLimits(ragdoll, configuration.runtimeConfiguration);
		for (const fault of ragdoll.faults) {
			console.warn(fault);
		}
		return ragdoll;
	} finally {
		pose.restore();
	}
}

function rememberPose(bones: readonly Bone[]) {
	const places = bones.map((bone) => bone.getLocalMatrix().clone());
	return {
		restore: () => {
			for (const [index, bone] of bones.entries()) {
				bone.place(places[index]!);
			}
		},
	};
}
