import { type AbstractMesh, type BaseParticleSystem, Node, type PlainRecord, type Scene } from "korvale";
import { getKind } from "../../kinds/index.ts";
import { isCollisionMesh, isMesh, isNode } from "../../tools/guards/nodes.ts";

interface Flagged {
	metadata?: PlainRecord | null;
	reservedDataStore?: PlainRecord | null;
}

export const isEquipment = (object: object): boolean => object instanceof Node && getKind(object)?.isEquipment === true;

const isMadeAnew = (object: object) =>
	(object as Partial<BaseParticleSystem>).isNodeGenerated === true ||
	(object as { getClassName?(): string }).getClassName?.() === "ShaderMaterial";

/**
 * Tells what of a scene stays out of its game: what the user has marked, with all below it. Without its parent it would land
 * elsewhere, and its collider would stand there as an unseen wall.
 */
export function findLeftOut(scene: Scene): (object: object) => boolean {
	const masters = new Map<object, AbstractMesh[]>();
	const equipment = new Set<object>();
	for (const mesh of scene.meshes) {
		if (isCollisionMesh(mesh) && mesh.material) {
			equipment.add(mesh.material);
		}
		for (const { mesh: level } of isMesh(mesh) ? mesh.getLODLevels() : []) {
			if (level) {
				masters.set(level, [...(masters.get(level) ?? []), mesh]);
			}
		}
	}

	const known = new Map<object, boolean>();
	const isMarked = (object: object): boolean => {
		const answer = known.get(object);
		if (answer !== undefined) {
			return answer;
		}
		// Levels of detail may name each other in a circle.
		known.set(object, false);
		const { metadata, reservedDataStore } = object as Flagged;
		const owner: Node | null | undefined = isNode(object) ? object.parent : ((object as Partial<BaseParticleSystem>).emitter as Node);
		const levelOf = masters.get(object) ?? [];
		const isOut =
			metadata?.doNotSerialize === true ||
			reservedDataStore?.hidden === true ||
			(isNode(owner) && isMarked(owner)) ||
			(levelOf.length > 0 && levelOf.every(isMarked));
		known.set(object, isOut);
		return isOut;
	};
	return (object) => equipment.has(object) || isEquipment(object) || isMadeAnew(object) || isMarked(object);
}
