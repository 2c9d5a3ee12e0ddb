import {
	type Bone,
	getRagdolls,
	Matrix,
	type Node,
	type PlainRecord,
	Quaternion,
	Ragdoll,
	type RagdollBodyConfiguration,
	type RagdollFrame,
	type Skeleton,
	type TransformNode,
	Vector3,
} from "korvale";

/** The content of a ".ragdoll" file, after `parseRagdollConfiguration`. */
export interface RagdollConfiguration {
	assetRelativePath?: string;
	rootNodeId?: string;
	skeletonName?: string;
	/** The model's scale when its bodies were measured. */
	scalingFactor: number;
	/** The world matrix of the node in whose space the bones were at that time. Older files don't have it. */
	skeletonPlace?: number[];
	runtimeConfiguration: RagdollBodyConfiguration[];
}

const axisNames = ["rotationAxis", "boneOffsetAxis"] as const;

/** Converts the axes in a record from arrays to vectors, in place. */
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

/** Limits the hinges of a new ragdoll to the angles in its configuration. */
export function applyRagdollJointLimits(ragdoll: Ragdoll, configurations: readonly RagdollBodyConfiguration[]): void {
	for (const { joint, configuration } of ragdoll.parts) {
		const { min = -180, max = 180 } = configuration;
		if (!joint || !configurations.includes(configuration) || (configuration.min === undefined && configuration.max === undefined)) {
			continue;
		}
		if (min > max) {
			ragdoll.addFault(configuration, 'its "Min" is greater than its "Max", so it rotates freely');
			continue;
		}
		joint.limits = { min: min * radians, max: max * radians };
	}
}

/** The node in whose space the bones are. */
function getSpace(skeleton: Skeleton, character: TransformNode): TransformNode | null {
	const joint = skeleton.bones.find((bone) => !bone.getParent())?.getTransformNode();
	const skinned = character.getChildMeshes(false).find((mesh) => mesh.skeleton === skeleton);
	return (joint?.parent as TransformNode | null | undefined) ?? skinned ?? null; // joints are children of nodes with a transform
}

function findSkeleton(character: TransformNode, { skeletonName, runtimeConfiguration }: RagdollConfiguration): Skeleton | null {
	const own = [character, ...character.getChildMeshes(false)].flatMap((node) => ("skeleton" in node && (node.skeleton as Skeleton)) || []);
	const bones = new Set(runtimeConfiguration.flatMap(({ bones = [] }) => bones));
	return (
		own.find(({ name }) => name === skeletonName) ?? own.find((skeleton) => skeleton.bones.some(({ name }) => bones.has(name))) ?? null
	);
}

const listAncestors = (node: Node): Node[] => (node.parent ? [node, ...listAncestors(node.parent)] : [node]);

function decompose(matrix: Matrix): RagdollFrame {
	const [scaling, rotation] = [new Vector3(), new Quaternion()];
	matrix.decompose(scaling, rotation);
	return { rotation, scale: Math.cbrt(Math.abs(scaling.x * scaling.y * scaling.z)) };
}

/** The length of the boxes relative to the distances between their bones and the bones above. NaN when there is nothing to compare. */
function compareBoxes(skeleton: Skeleton, space: TransformNode, configurations: readonly RagdollBodyConfiguration[]): number {
	let [boxes, distances] = [0, 0];
	for (const { bones = [], width = 0, height = 0, depth = 0 } of configurations) {
		for (const bone of skeleton.bones.filter(({ name }) => bones.includes(name))) {
			const above = bone.getParent()?.getAbsolutePosition(space) ?? space.getAbsolutePosition();
			boxes += Math.max(width, height, depth);
			distances += Vector3.Distance(above, bone.getAbsolutePosition(space));
		}
	}
	return boxes / distances;
}

/**
 * The character's scale and rotation in its rest pose, compared with the model on which the bodies were measured. Older files
 * don't say how that model stood. Usually it was like the common ancestor of script and bones, mostly the root of the model. But
 * if the script is on another node, or the bones use other units, this can be wrong by a factor of 100. So the first ancestor is
 * used with which the boxes fit the bones.
 */
function findFrame(configuration: RagdollConfiguration, character: TransformNode, skeleton: Skeleton, space: TransformNode): RagdollFrame {
	const { skeletonPlace, scalingFactor, runtimeConfiguration } = configuration;
	const ofCharacter = new Set(listAncestors(character));
	const aboveBones = listAncestors(space);
	const common = aboveBones.find((node) => ofCharacter.has(node)) ?? character;
	const frames = [common, ...aboveBones.reverse()].map((node) => {
		const { rotation, scale } = decompose(node.computeWorldMatrix(true));
		return { rotation, scale: scale / (scalingFactor || 1) };
	});
	if (skeletonPlace?.length === 16) {
		frames.unshift(decompose(Matrix.FromArray(skeletonPlace).inverse().multiply(space.computeWorldMatrix(true))));
	}
	const length = compareBoxes(skeleton, space, runtimeConfiguration);
	return frames.find(({ scale }) => Math.abs(Math.log10(length * scale)) < 1) ?? frames[0]!;
}

/**
 * Creates a ragdoll for a character at any position, with any scale, even in the middle of an animation. At first, its bodies
 * follow the character; `fall()` drops it, `rise()` returns it to its animations, and `dispose()` removes the bodies. If
 * characters share a skeleton, only the first gets bodies, because two sets would push each other away.
 */
export function createRagdoll(configuration: RagdollConfiguration, character: TransformNode): Ragdoll {
	const skeleton = findSkeleton(character, configuration);
	const space = skeleton && getSpace(skeleton, character);
	if (!space) {
		throw new Error(`"${character.name}" has no skeleton that fits the ragdoll.`);
	}
	if ([...getRagdolls(skeleton.getScene())].some((other) => other.skeleton === skeleton && other.parts.length > 0)) {
		console.warn(
			`The ragdoll of "${character.name}" has no bodies: its skeleton has a ragdoll already, as that of a clone that shares it. Clone the character with a skeleton of its own, or dispose the other ragdoll first.`,
		);
		return new Ragdoll(skeleton, space, []);
	}
	const pose = rememberPose(skeleton.bones);
	try {
		skeleton.returnToRest();
		const frame = findFrame(configuration, character, skeleton, space);
		const ragdoll = new Ragdoll(skeleton, space, configuration.runtimeConfiguration, frame, character);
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
	const localMatrices = bones.map((bone) => bone.getLocalMatrix().clone());
	return {
		restore: () => {
			for (const [index, bone] of bones.entries()) {
				bone.applyLocalMatrix(localMatrices[index]!);
			}
		},
	};
}
