/*
 * Copies the common values of a saved record onto an existing node, then its animations, which it
 * may also start. Values that the record lacks mostly leave the node as it was.
 */
import { Animation } from "../animations/animation.ts";
import { CopyRecord, type PlainRecord } from "../misc/plainRecord.ts";
import type { Node } from "./node.ts";

/** Reads the values that all kinds of nodes have. Only stores the reference to the parent, which may not be loaded yet. */
export function readNodeRecord(node: Node, record: PlainRecord): void {
	node.name = record.name ?? node.name;
	node.id = record.id ?? node.id;
	node.uniqueId = record.uniqueId ?? node.uniqueId;
	// Stays null without a saved id, although the node then keeps the `uniqueId` it was created
	// with.
	node._waitingParsedUniqueId = record.uniqueId ?? null;
	node._waitingParentId = record.parentId ?? null;
	node._waitingParentInstanceIndex = record.parentInstanceIndex ?? null;
	if (record.metadata) {
		node.metadata = CopyRecord(record.metadata);
	}
	// Compared with undefined, because a saved false must count.
	if (record.isEnabled !== undefined) {
		node.setEnabled(record.isEnabled);
	}
	readAnimations(node, record);
}

function readAnimations(node: Node, record: PlainRecord): void {
	if (record.animations) {
		node.animations = record.animations.map(Animation.Parse);
	}
	if (record.ranges) {
		node.animationRanges = record.ranges.map((range: Node["animationRanges"][number]) => ({ ...range }));
	}
	if (record.autoAnimate) {
		const { autoAnimateFrom: from, autoAnimateTo: to, autoAnimateLoop: loop, autoAnimateSpeed: speed } = record;
		// A speed of 0 also becomes 1, unlike the other values, where only null and undefined are
		// replaced.
		node.getScene().beginAnimation(node, from ?? 0, to ?? 0, loop ?? false, speed || 1);
	}
}
