import type { Node } from "korvale";

/** The nearest link to another scene among what a node hangs on. */
export const findSceneLink = ({ parent }: Node): Node | null =>
	!parent || parent.metadata?.["isSceneLink"] ? parent : findSceneLink(parent);
