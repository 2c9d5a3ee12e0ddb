/*
 * Remembers which materials, textures, skeletons and animation groups a set of nodes uses, and
 * later disposes those that nothing else needs. The constructor reads them from the meshes while
 * these still have them. `dispose` belongs after the removal of the nodes, since a skeleton counts
 * as used while a mesh of the scene has it.
 */
import type { AbstractMesh, Material, MultiMaterial, Node, Scene } from "korvale";
import { isMaterialUsed } from "../material/in-use.ts";
import { isTextureUsed } from "../texture/in-use.ts";

/** What nodes use: it ends after them, as far as nobody else uses it. */
export class Belongings {
	private readonly _materials: Material[];
	private readonly _textures;
	private readonly _skeletons;
	private readonly _groups;

	constructor(nodes: ReadonlySet<Node>, meshes: readonly AbstractMesh[]) {
		const scene = meshes[0]?.getScene();
		const worn = meshes.flatMap(({ material }) => [material, ...((material as MultiMaterial | null)?.subMaterials ?? [])]);
		this._materials = [...new Set(worn)].filter((material) => material !== null);
		this._textures = new Set(this._materials.flatMap((material) => material.getActiveTextures()));
		this._skeletons = new Set(meshes.flatMap(({ skeleton }) => skeleton ?? []));
		const moved = new Set<unknown>([...nodes, ...[...this._skeletons].flatMap(({ bones }) => bones)]);
		// `every` is true for an empty list, so groups without targets are left out first. A group
		// that also moves a foreign node doesn't belong here.
		this._groups = (scene?.animationGroups ?? []).filter(
			({ targetedAnimations }) => targetedAnimations.length > 0 && targetedAnimations.every(({ target }) => moved.has(target)),
		);
	}

	dispose(scene: Scene): void {
		const used = [...this._skeletons].filter((skeleton) => scene.meshes.some((mesh) => mesh.skeleton === skeleton));
		const usedBones = new Set<unknown>(used.flatMap(({ bones }) => bones));
		// A skeleton that another mesh shares survives, and so do the groups that move its bones.
		for (const group of this._groups) {
			if (!group.targetedAnimations.some(({ target }) => usedBones.has(target))) {
				group.dispose();
			}
		}
		for (const skeleton of this._skeletons) {
			if (!used.includes(skeleton)) {
				skeleton.dispose();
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
