import type { BaseTexture, Node, PlainRecord, Scene } from "korvale";

/** What the editor needs of objects that aren't nodes: skeletons, particle systems, sprites. */
export interface NamedObject {
	id: string;
	uniqueId: number;
	name: string;
	metadata?: PlainRecord | null;
}

/** Anything that has a row in the scene tree, and can therefore be selected and edited. Its kind (src/kinds) describes it. */
export type GraphObject = Node | Scene | BaseTexture | NamedObject;
