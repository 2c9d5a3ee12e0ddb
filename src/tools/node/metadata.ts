import type { PlainRecord } from "korvale";
import { isLinked } from "../scene/contents.ts";
import { cloneJSObject } from "../tools.ts";

/** Whatever carries the editor's record: nodes, sprites, particle systems, textures, the scene. */
interface Carrier {
	metadata?: PlainRecord | null;
}

/** The editor stores its own state of an object here, and every file format keeps it. */
export function ensureNodeMetadata(node: Carrier): PlainRecord {
	node.metadata ??= {};
	return node.metadata;
}

/** Shown, but not editable. */
export const isNodeLocked = (node: Carrier): boolean => ensureNodeMetadata(node).isLocked ?? false;

/** Also false for linked objects: a change would be lost at the next opening. */
export const isNodeEditable = (node: Carrier): boolean => !isNodeLocked(node) && !isLinked(node);

export function setNodeLocked(node: Carrier, locked: boolean): void {
	ensureNodeMetadata(node).isLocked = locked;
}

/** False: saved with its scene, but left out of the exported game and of scenes that link this one. */
export const isNodeSerializable = (node: Carrier): boolean => !(ensureNodeMetadata(node).doNotSerialize ?? false);

export function setNodeSerializable(node: Carrier, serializable: boolean): void {
	ensureNodeMetadata(node).doNotSerialize = !serializable;
}

/** False: part of something else, which the editor made and keeps itself. */
export const isNodeVisibleInGraph = (node: Carrier): boolean => !(node.metadata?.["notVisibleInGraph"] ?? false);

export function setNodeVisibleInGraph(node: Carrier, visible: boolean): void {
	ensureNodeMetadata(node).notVisibleInGraph = !visible;
}

/** For silent copies: if a record can't be copied, the original keeps it. */
export function copyMetadata(source: Carrier, copy: Carrier): void {
	copy.metadata = null;
	try {
		copy.metadata = source.metadata && cloneJSObject(source.metadata);
	} catch {
		// It refers to itself, so no scene can be saved with it either.
	}
}
