import type { AbstractMesh, Material, MorphTargetManager, MultiMaterial, Node, Scene, Skeleton } from "korvale";
import { isMaterialUsed } from "../material/in-use.ts";
import { listShown } from "../scene/contents.ts";
import { isTextureUsed } from "../texture/in-use.ts";

/** What bends meshes. */
type Shaping = Skeleton | MorphTargetManager;

/** Animations move bones and morph targets. */
const listMoved = (shaping: Shaping): unknown[] =>
	"bones" in shaping ? shaping.bones : Array.from({ length: shaping.numTargets }, (_, index) => shaping.getTarget(index));

/** What nodes use: it ends after them, as far as nobody else uses it. */
export class NodeDependencies {
	private readonly _materials: Material[];
	private readonly _textures;
	private readonly _shaping: Set<Shaping>;
	private readonly _groups;

	constructor(nodes: ReadonlySet<Node>, meshes: readonly AbstractMesh[]) {
		const scene = meshes[0]?.getScene();
		// Instances show what their source has, and that may be out of the scene until an undo brings it back.
		const owners = meshes.filter(({ isAnInstance }) => !isAnInstance);
		const materials = owners.flatMap(({ material }) => [material, ...((material as MultiMaterial | null)?.subMaterials ?? [])]);
		this._materials = [...new Set(materials)].filter((material) => material !== null);
		this._textures = new Set(this._materials.flatMap((material) => material.getActiveTextures()));
		this._shaping = new Set(owners.flatMap(({ skeleton, morphTargetManager }) => [skeleton ?? [], morphTargetManager ?? []].flat()));
		const moved = new Set<unknown>([...nodes, ...[...this._shaping].flatMap(listMoved)]);
		this._groups = (scene ? listShown(scene, "animationGroups") : []).filter(
			({ targetedAnimations }) => targetedAnimations.length > 0 && targetedAnimations.every(({ target }) => moved.has(target)),
		);
	}

	dispose(scene: Scene): void {
		const inUse = new Set<Shaping | null>(
			listShown(scene, "meshes").flatMap(({ skeleton, morphTargetManager }) => [skeleton, morphTargetManager]),
		);
		const used = [...this._shaping].filter((shaping) => inUse.has(shaping));
		const stillMoved = new Set(used.flatMap(listMoved));
		for (const group of this._groups) {
			if (!group.targetedAnimations.some(({ target }) => stillMoved.has(target))) {
				group.dispose();
			}
		}
		for (const shaping of this._shaping) {
			if (!used.includes(shaping)) {
				shaping.dispose();
			}
		}
		// Those that hold others come first.
		for (const material of this._materials.toSorted((a, b) => Number("subMaterials" in b) - Number("subMaterials" in a))) {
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
