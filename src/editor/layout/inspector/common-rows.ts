import type { Node, Vector3 } from "korvale";
import { getWorldScale } from "../../../tools/node/parent-space.ts";
import { onNodeModifiedObservable } from "../../../tools/observables.ts";
import { on, type Row } from "../../fields/row-kinds.ts";
import { getAngles, type Turning } from "./euler-angles.ts";

// Rows that most objects of a scene have.

export const nameRow: Row<Node> = {
	kind: "text",
	label: "Name",
	property: "name",
	follow: (node) => onNodeModifiedObservable.notify(node),
};

/** The name of its class. */
export const typeRow: Row<Node> = { kind: "info", label: "Type", text: (node) => node.getClassName() };

/** Lengths are in centimetres. The usual step of fields is for values around 1. */
export const lengthStep = 1;

/** About a centimetre in the world: parts of imported models count metres. */
const getPositionStep = ({ parent }: { parent?: Node | null }): number => 10 ** -Math.round(Math.log10(getWorldScale(parent ?? null)));

export const positionRow: Row<{ position: Vector3; parent?: Node | null }> = {
	kind: "vector",
	label: "Position",
	property: "position",
	step: getPositionStep,
};

/** In degrees, for nodes with Euler angles and with quaternions alike. */
export const rotationRow: Row<Turning> = on(getAngles, [
	{ kind: "vector", label: "Rotation", property: "rotation", asDegrees: true, step: 0.1 },
]);

export const scalingRow: Row<{ scaling: Vector3 }> = { kind: "vector", label: "Scaling", property: "scaling" };
