import type { BaseTexture, Node, PlainRecord, Scene } from "korvale";

/** What the editor needs of objects that aren't nodes: skeletons, particle systems, sprites. */
export interface NamedObject {
	id: string;
	uniqueId: number;
	name: string;
	metadata?: PlainRecord | null;
}

/** What has a row in the scene tree, and can so be selected and edited. Its kind (src/kinds) says what it is. */
export type GraphObject = Node | Scene | BaseTexture | NamedObject;
