import type { AbstractMesh, Material, MorphTargetManager, MultiMaterial, Node, Scene, Skeleton } from "korvale";
import { disposeUnusedMaterials } from "../material/in-use.ts";
import { listShown, listUsedByUndone } from "../scene/contents.ts";

type Deformer = Skeleton | MorphTargetManager;

/** Its bones or morph targets. */
const listTargets = (deformer: Deformer): unknown[] =>
	"bones" in deformer ? deformer.bones : Array.from({ length: deformer.numTargets }, (_, index) => deformer.getTarget(index));

/** What animations can move in a mesh: its bones and morph targets. */
export const listInnerTargets = ({ skeleton, morphTargetManager }: AbstractMesh) =>
	[skeleton, morphTargetManager].flatMap((deformer) => (deformer ? listTargets(deformer) : [])) as { name: string }[]; // both have names

/** What nodes use. When they are removed, it is disposed after them, unless something else uses it. */
export class NodeDependencies {
	readonly materials: Material[];
	readonly deformers: Set<Deformer>;
	/** What animations can move: the nodes, their bones and morph targets. */
	readonly targets: Set<unknown>;
	private readonly _groups;

	constructor(nodes: ReadonlySet<Node>, meshes: readonly AbstractMesh[]) {
		const scene = nodes.values().next().value?.getScene();
		// Instances use the materials and skeletons of their source, even while an undo step keeps that out of the scene.
		const owners = meshes.filter(({ isAnInstance }) => !isAnInstance);
		const materials = owners.flatMap(({ material }) => [material, ...((material as MultiMaterial | null)?.subMaterials ?? [])]);
		this.materials = [...new Set(materials)].filter((material) => material !== null);
		this.deformers = new Set(owners.flatMap(({ skeleton, morphTargetManager }) => [skeleton ?? [], morphTargetManager ?? []].flat()));
		this.targets = new Set<unknown>([...nodes, ...[...this.deformers].flatMap(listTargets)]);
		this._groups = (scene ? listShown(scene, "animationGroups") : []).filter(
			({ targetedAnimations }) => targetedAnimations.length > 0 && targetedAnimations.every(({ target }) => this.targets.has(target)),
		);
	}

	dispose(scene: Scene): void {
		const usedByUndone = listUsedByUndone();
		const inUse = new Set<Deformer | null>(
			listShown(scene, "meshes").flatMap(({ skeleton, morphTargetManager }) => [skeleton, morphTargetManager]),
		);
		const used = [...this.deformers].filter((deformer) => inUse.has(deformer) || usedByUndone.has(deformer));
		const remaining = new Set(used.flatMap(listTargets));
		for (const group of this._groups) {
			if (!group.targetedAnimations.some(({ target }) => remaining.has(target))) {
				group.dispose();
			}
		}
		for (const deformer of this.deformers) {
			if (!used.includes(deformer)) {
				deformer.dispose();
			}
		}
		disposeUnusedMaterials(this.materials, usedByUndone);
	}
}
