import type { Node, PlainRecord } from "korvale";
import { toVector3 } from "./properties.ts";

/** Argument name → whether the node supports it, and how to set it. */
const setters: Record<string, (node: PlainRecord, value: unknown) => boolean> = {
	position: (node, value) => copyInto(node["position"], value),
	rotation(node, value) {
		const angles = node["rotation"] && toVector3(value);
		if (angles && node["rotationQuaternion"]) {
			node["rotationQuaternion"] = null;
		}
		return copyInto(node["rotation"], angles);
	},
	scaling: (node, value) => copyInto(node["scaling"], value),
	direction: (node, value) => copyInto(node["direction"], value),
	target(node, value) {
		node["setTarget"]?.(toVector3(value));
		return typeof node["setTarget"] === "function";
	},
};

function copyInto(transform: PlainRecord | undefined, value: unknown): boolean {
	transform?.["copyFrom"](toVector3(value));
	return transform !== undefined && transform !== null;
}

export const transformNames: readonly string[] = Object.keys(setters);

/** Sets those of the values that the node supports, such as `position`. Returns false if there was none. */
export function setTransformValues(node: Node, values: PlainRecord): boolean {
	const taken = Object.entries(setters).filter(([name, apply]) => values[name] !== undefined && apply(node, values[name]));
	return taken.length > 0;
}
