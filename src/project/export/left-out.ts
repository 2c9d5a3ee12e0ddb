import {
	type AbstractMesh,
	type BaseParticleSystem,
	type InstancedMesh,
	Material,
	type Mesh,
	MorphTargetManager,
	type MultiMaterial,
	Node,
	type ObjectLists,
	Skeleton,
} from "korvale";
import { getKind } from "../../kinds/index.ts";
import { isCollisionMesh, isMesh } from "../../tools/guards/nodes.ts";
import { getOwner } from "../../tools/scene/contents.ts";

export const isEquipment = (object: object): boolean => object instanceof Node && getKind(object)?.isEquipment === true;

/** Created again when the game loads the nodes that generate them. */
export const isMadeAnew = (object: object): boolean =>
	(object as Partial<BaseParticleSystem>).isNodeGenerated === true ||
	(object as { getClassName?(): string }).getClassName?.() === "ShaderMaterial";

/**
 * Finds the objects that are left out of the game, and of scenes that link to this one. If the user has excluded an object, its
 * children are left out, too, because they would be elsewhere without their parent.
 */
export function findLeftOut({ meshes }: Pick<ObjectLists, "meshes">) {
	const masters = new Map<object, Mesh[]>();
	const equipment = new Set<object>();
	let inUse: ReadonlySet<unknown> | undefined;
	for (const mesh of meshes) {
		if (isCollisionMesh(mesh) && mesh.material) {
			equipment.add(mesh.material);
		}
		for (const { mesh: level } of isMesh(mesh) ? mesh.getLODLevels() : []) {
			if (level) {
				masters.set(level, [...(masters.get(level) ?? []), mesh as Mesh]); // only those have levels
			}
		}
	}

	const listUsed = ({ material, morphTargetManager, skeleton }: AbstractMesh): unknown[] => [
		...[material, morphTargetManager, skeleton],
		...((material as MultiMaterial | null)?.subMaterials ?? []),
	];
	/** They only belong to meshes that were removed, or that the game doesn't get. */
	const isUnused = (object: object): boolean => {
		if (!(object instanceof Material || object instanceof MorphTargetManager || object instanceof Skeleton)) {
			return false;
		}
		inUse ??= new Set(meshes.filter((mesh) => !isLeftOut(mesh)).flatMap(listUsed));
		return !inUse.has(object);
	};

	const known = new Map<object, boolean>();
	const isMarked = (object: object): boolean => {
		const answer = known.get(object);
		if (answer !== undefined) {
			return answer;
		}
		// Levels of detail may refer to each other in a circle.
		known.set(object, false);
		const { metadata, reservedDataStore } = object as Partial<AbstractMesh>;
		const owner = object instanceof Node ? object.parent : ((object as Partial<BaseParticleSystem>).emitter ?? getOwner(object));
		const levelOf = masters.get(object) ?? [];
		const isOut =
			metadata?.doNotSerialize === true ||
			reservedDataStore?.hidden === true ||
			(owner instanceof Node && isMarked(owner)) ||
			(levelOf.length > 0 && levelOf.every((master) => isMarked(master) && !isUnseen(master)));
		known.set(object, isOut);
		return isOut;
	};
	/** The game gets the object invisible, because instances that it does get need it. */
	const isUnseen = (object: object): boolean => {
		const instances = (object as { instances?: InstancedMesh[] }).instances ?? []; // only meshes have some
		return instances.length > 0 && isMarked(object) && !instances.every(isMarked);
	};
	/** The game doesn't get the object at all. */
	const isLeftOut = (object: object): boolean =>
		equipment.has(object) || isEquipment(object) || isMadeAnew(object) || isUnused(object) || (isMarked(object) && !isUnseen(object));
	return { isLeftOut, isUnseen };
}
