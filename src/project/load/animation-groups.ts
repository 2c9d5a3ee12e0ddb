/*
 * Turns each saved record into a live animation group with its saved number, and gives this parser
 * to the shared object reader.
 */
import { AnimationGroup, type PlainRecord, type Scene } from "korvale";
import { rememberMissingElements } from "../missing-references.ts";
import { createReader } from "./read-objects.ts";

/** A group that finds none of its objects is dropped. */
export function parseAnimationGroup(record: PlainRecord, scene: Scene): AnimationGroup | null {
	const group = AnimationGroup.Parse(record, scene);
	group.uniqueId = record.uniqueId ?? group.uniqueId;
	group.doNotSerialize = record.doNotSerialize ?? false;
	if (group.targetedAnimations.length === 0) {
		group.dispose();
		return null;
	}
	// A group that finds only some of its objects stays. The saved animations whose targetId isn't
	// among the found ids are remembered, so that they aren't lost.
	const found = new Set(group.targetedAnimations.map(({ target }) => (target as { id?: string }).id));
	const isFound = ({ targetId }: PlainRecord) => found.has(targetId);
	rememberMissingElements<PlainRecord>(group, record.targetedAnimations, isFound, (saved) => saved.targetedAnimations);
	return group;
}

export const loadAnimationGroups = createReader({
	folder: "animationGroups",
	words: "animation group",
	parse: parseAnimationGroup,
	getList: ({ loadResult }) => loadResult.animationGroups,
});
