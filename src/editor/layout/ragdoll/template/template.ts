// Creates the bodies of a ragdoll for a human character, whose bones must have the usual names: boxes around the vertices,
// connected by hinges with the limits of human joints. Doesn't need a page.

import {
	type AssetContainer,
	type Bone,
	getMixamoBoneName,
	type Node,
	type RagdollBodyConfiguration,
	type Skeleton,
	type TransformNode,
} from "korvale";
import { createBodies, distributeMasses } from "./bodies.ts";
import { getBodyDefinitions, type RagdollTemplateOptions } from "./body-table.ts";
import { centerRootBox, computeCharacterHeight, fitBox, resolveOverlaps } from "./boxes.ts";
import { createConfiguration, mergeSymmetricConfigurations } from "./entries.ts";
import { computeCharacterFrame } from "./frame.ts";
import { collectPoints } from "./points.ts";
import { subtract, type Triple } from "./triple.ts";

export interface RagdollTemplateResult {
	skeleton: Skeleton;
	/** The node in whose space the bones are. */
	rootNode: TransformNode;
	runtimeConfiguration: RagdollBodyConfiguration[];
	/** Parts of the body for which no bone has the usual name. */
	missing: string[];
}

/** If two bones have the same key, the first one is used. */
function getMixamoBonesMap({ bones }: Skeleton): Map<string, Bone> {
	return new Map(bones.map((bone) => [getMixamoBoneName(bone.name), bone] as const).reverse());
}

export function getRagdollRootNode({ meshes }: Pick<AssetContainer, "meshes">, skeleton: Skeleton): TransformNode | null {
	const joint = skeleton.bones.find((bone) => !bone.getParent())?.getTransformNode();
	return (joint?.parent as TransformNode | null | undefined) ?? meshes.find((mesh) => mesh.skeleton === skeleton) ?? null; // joints hang under such nodes
}

/** Updates parents before their children, including parents outside the container. */
function refreshWorldMatrices({ transformNodes, meshes }: AssetContainer): void {
	const done = new Set<Node>();
	const refresh = (node: Node | null) => {
		if (node && !done.has(node)) {
			done.add(node);
			refresh(node.parent);
			node.computeWorldMatrix(true);
		}
	};
	for (const node of [...transformNodes, ...meshes]) {
		refresh(node);
	}
}

/** Null if no skeleton has the usual names. Puts the skeleton into its rest pose. */
export function computeMixamoRagdollTemplate(
	container: AssetContainer,
	options: RagdollTemplateOptions & { skeleton?: Skeleton } = {},
): RagdollTemplateResult | null {
	const skeleton = options.skeleton ?? container.skeletons.find((skeleton) => getMixamoBonesMap(skeleton).has("hips"));
	const bones = skeleton && getMixamoBonesMap(skeleton);
	const rootNode = skeleton && getRagdollRootNode(container, skeleton);
	if (!bones?.has("hips") || !rootNode) {
		return null;
	}
	skeleton.returnToRest();
	refreshWorldMatrices(container);
	skeleton.computeAbsoluteMatrices(true);
	skeleton.prepare(true);

	const toWorld = (bone: Bone) => bone.getAbsoluteMatrix().multiply(rootNode.getWorldMatrix());
	const getBonePosition = (bone: Bone) => toWorld(bone).getTranslation().asArray() as Triple;
	const distance = (a: Bone, b: Bone) => Math.hypot(...subtract(getBonePosition(a), getBonePosition(b)));
	const hips = bones.get("hips")!; // looked for above
	const reach = Math.max(...skeleton.bones.map((bone) => distance(hips, bone)));
	const definitions = getBodyDefinitions(options);
	const bodies = createBodies(definitions, bones, (a, b) => distance(a, b) < 0.2 * reach);
	distributeMasses(bodies, options.totalMass ?? 70);
	const pointsCount = collectPoints(container.meshes, skeleton, rootNode, bodies);
	for (const body of bodies) {
		body.position = getBonePosition(body.bone);
	}
	const [root] = bodies;
	const frame = computeCharacterFrame(root!.position, (...keys) => {
		const bone = keys.map((key) => bones.get(key)).find(Boolean);
		return bone ? getBonePosition(bone) : null;
	});

	const minimumHalfExtent = Math.max(0.02 * computeCharacterHeight(bodies, frame.up, pointsCount), 0.0001);
	for (const body of bodies) {
		fitBox(body, getBonePosition, minimumHalfExtent);
	}
	centerRootBox(root!);
	resolveOverlaps(bodies, minimumHalfExtent);
	const entries = bodies.map((body) => createConfiguration(body, toWorld(body.bone), frame));
	const names = entries.flatMap((entry, index) => {
		const { symmetricName } = bodies[index]!.definition;
		return symmetricName ? [[entry, symmetricName] as const] : [];
	});
	const missing = definitions.filter((definition) => definition.enabled && !definition.bones.some((key) => bones.has(key)));
	return {
		skeleton,
		rootNode,
		runtimeConfiguration: mergeSymmetricConfigurations(entries, new Map(names)),
		missing: missing.map(({ name }) => name),
	};
}
