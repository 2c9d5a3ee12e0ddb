/*
 * Turns a skeleton into a plain record and back. Bones refer to their parents by position in the
 * list, so the order of `bones` in a record must stay as written. Reading takes two passes, first
 * all bones and then their parents, and works out the absolute bind matrices last. This module and
 * `skeleton.ts` import each other, which works because each uses the other's exports only inside
 * functions.
 */
import { Matrix } from "../../maths/matrix.ts";
import { CopyRecord, type PlainRecord } from "../../misc/plainRecord.ts";
import type { Scene } from "../../scene/index.ts";
import { readNodeRecord } from "../../scene/nodeRecord.ts";
import { Bone } from "./bone.ts";
import { Skeleton } from "./skeleton.ts";

export function serializeSkeleton(skeleton: Skeleton): PlainRecord {
	const record: PlainRecord = {
		name: skeleton.name,
		id: skeleton.id,
		uniqueId: skeleton.uniqueId,
		needInitialSkinMatrix: skeleton.needInitialSkinMatrix,
		bones: skeleton.bones.map((bone, index) => serializeBone(bone, index, skeleton)),
		ranges: skeleton.animationRanges.filter((range) => range !== null).map((range) => ({ ...range })),
	};
	if (skeleton.metadata) {
		record.metadata = CopyRecord(skeleton.metadata);
	}
	return record;
}

function serializeBone(bone: Bone, index: number, skeleton: Skeleton): PlainRecord {
	const parent = bone.getParent();
	// For a list of `upper` and its child `lower`, the parent indices are -1 and 0; -1 marks a
	// bone without parent.
	const record: PlainRecord = {
		name: bone.name,
		id: bone.id,
		uniqueId: bone.uniqueId,
		index,
		parentBoneIndex: parent ? skeleton.bones.indexOf(parent) : -1,
		matrix: bone.getLocalMatrix().asArray(),
		rest: bone.getRestMatrix().asArray(),
		bind: bone.getBindMatrix().asArray(),
	};
	if (bone._linkedNodeId) {
		record.linkedTransformNodeId = bone._linkedNodeId;
	}
	if (bone.metadata) {
		record.metadata = CopyRecord(bone.metadata);
	}
	if (bone.animations?.length) {
		record.animations = bone.animations.map((animation) => animation.serialize());
	}
	return record;
}

/** Takes the record as it comes from a file: a bone without rest or bind pose has its first pose for it. */
export function parseSkeleton(record: PlainRecord, scene: Scene): Skeleton {
	const skeleton = new Skeleton(record.name ?? "", record.id ?? "", scene);
	skeleton.uniqueId = record.uniqueId ?? skeleton.uniqueId;
	skeleton.needInitialSkinMatrix = record.needInitialSkinMatrix ?? false;
	skeleton.metadata = CopyRecord(record.metadata ?? null);
	skeleton.animationRanges = (record.ranges ?? []).map((range: PlainRecord) => ({ ...range }));
	const records: PlainRecord[] = record.bones ?? [];
	const bones = records.map((boneRecord) => {
		const local = readMatrix(boneRecord.matrix);
		const bone = new Bone(boneRecord.name ?? "", skeleton, null, local, readMatrix(boneRecord.rest), readMatrix(boneRecord.bind));
		readNodeRecord(bone, boneRecord);
		bone._linkNodeById(boneRecord.linkedTransformNodeId);
		return bone;
	});
	// A parent may stand behind its child, so parents wait until all bones exist. A missing index
	// counts as -1, which finds nothing and gives null.
	for (const [index, boneRecord] of records.entries()) {
		bones[index]!.parent = bones[boneRecord.parentBoneIndex ?? -1] ?? null;
	}
	// Must follow the parents: before that, a child 10 above a parent at 10 would count as bound
	// at 10, not 20.
	skeleton.updateBindMatrices();
	return skeleton;
}

function readMatrix(numbers: number[] | undefined): Matrix | null {
	return numbers ? Matrix.FromArray(numbers) : null;
}
