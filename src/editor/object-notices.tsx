/*
 * Shows up to three badges for an object: that it can't be edited, that it belongs to the running
 * game, and that a cinematic currently sets how it is shown. The checks don't depend on each
 * other, so several badges can stand together, and with none the fragment stays empty. The object
 * may be something other than a node; isUneditable is then false, and LockedBadge is left out.
 */
import { isOfGame } from "../tools/activity.ts";
import { isNode } from "../tools/guards/nodes.ts";
import { isNodeEditable } from "../tools/node/metadata.ts";
import { shownCinematic } from "../tools/scene/animation-preview.ts";
import { isLinked } from "../tools/scene/contents.ts";
import { Badge } from "../ui/badge.tsx";
import { HoverCard, HoverCardContent, HoverCardTrigger } from "../ui/hover-card.tsx";

/** Whether the object can only be viewed here, because it is locked or belongs to a linked scene. */
export const isUneditable = (object: unknown): boolean => isNode(object) && !isNodeEditable(object);

/** Notices that a panel shows above the fields of an object. */
export function ObjectNotices({ object }: { object: unknown }) {
	// Null and primitives don't reach findNameFor. The badge below tests against null, so even an
	// empty name would show it.
	const cinematic = typeof object === "object" && object ? shownCinematic.findNameFor(object) : null;
	return (
		<>
			{isUneditable(object) && <LockedBadge isLinked={isLinked(object as object)} />}
			{isOfGame(object) && (
				<Badge variant="warning" className="w-full justify-center rounded-lg text-center">
					Runtime object — changes are not saved and will be lost on stop.
				</Badge>
			)}
			{cinematic !== null && (
				<Badge variant="secondary" className="w-full justify-center">
					Shown as in the cinematic "{cinematic}".
				</Badge>
			)}
		</>
	);
}

/**
 * The prop only chooses the wording: ObjectNotices has already found the object uneditable, so
 * false here means that it is locked itself.
 */
function LockedBadge({ isLinked }: { isLinked: boolean }) {
	return (
		<HoverCard>
			<HoverCardTrigger asChild>
				<Badge variant="secondary" className="w-full justify-center">
					{isLinked ? "Object belongs to a linked scene and cannot be edited here." : "Object is locked and cannot be edited."}
				</Badge>
			</HoverCardTrigger>
			<HoverCardContent>
				{isLinked
					? 'Only the scene that it belongs to can save it. Choose "Edit..." in the menu of that scene in the assets browser.'
					: "The object is locked, meaning it cannot be modified in the inspector. You can unlock it in the scene graph."}
			</HoverCardContent>
		</HoverCard>
	);
}
