import type { AbstractMesh, Material, MorphTargetManager, MultiMaterial, Node, Scene, Skeleton } from "korvale";
import { isMaterialUsed } from "../material/in-use.ts";
import { listShown } from "../scene/contents.ts";
import { isTextureUsed } from "../texture/in-use.ts";

/** Deforms meshes. */
type Shaping = Skeleton | MorphTargetManager;

/** Animations move bones and morph targets. */
const listMoved = (shaping: Shaping): unknown[] =>
	"bones" in shaping ? shaping.bones : Array.from({ length: shaping.numTargets }, (_, index) => shaping.getTarget(index));

/** What nodes use. When they are removed, it is disposed after them, unless something else uses it. */
export class NodeDependencies {
	readonly materials: Material[];
	readonly shaping: Set<Shaping>;
	/** What animations of the nodes can have as targets. */
	readonly moved: Set<unknown>;
	private readonly _textures;
	private readonly _groups;

	constructor(nodes: ReadonlySet<Node>, meshes: readonly AbstractMesh[]) {
		const scene = meshes[0]?.getScene();
		// Instances use the materials and skeletons of their source, even while an undo step keeps that out of the scene.
		const owners = meshes.filter(({ isAnInstance }) => !isAnInstance);
		const materials = owners.flatMap(({ material }) => [material, ...((material as MultiMaterial | null)?.subMaterials ?? [])]);
		this.materials = [...new Set(materials)].filter((material) => material !== null);
		this._textures = new Set(this.materials.flatMap((material) => material.getActiveTextures()));
		this.shaping = new Set(owners.flatMap(({ skeleton, morphTargetManager }) => [skeleton ?? [], morphTargetManager ?? []].flat()));
		this.moved = new Set<unknown>([...nodes, ...[...this.shaping].flatMap(listMoved)]);
		this._groups = (scene ? listShown(scene, "animationGroups") : []).filter(
			({ targetedAnimations }) => targetedAnimations.length > 0 && targetedAnimations.every(({ target }) => this.moved.has(target)),
		);
	}

	dispose(scene: Scene): void {
		const inUse = new Set<Shaping | null>(
			listShown(scene, "meshes").flatMap(({ skeleton, morphTargetManager }) => [skeleton, morphTargetManager]),
		);
		const used = [...this.shaping].filter((shaping) => inUse.has(shaping));
		const stillMoved = new Set(used.flatMap(listMoved));
		for (const group of this._groups) {
			if (!group.targetedAnimations.some(({ target }) => stillMoved.has(target))) {
				group.dispose();
			}
		}
		for (const shaping of this.shaping) {
			if (!used.includes(shaping)) {
				shaping.dispose();
			}
		}
		// Owners come before what they own.
		for (const material of this.materials.toSorted((a, b) => Number("subMaterials" in b) - Number("subMaterials" in a))) {
			if (!isMaterialUsed(material)) {
				material.dispose();
			}
		}
		for (const texture of this._textures) {
			if (!isTextureUsed(texture)) {
				texture.dispose();
			}
		}
	}
}
