import { type AbstractMesh, type Light, type Node, Quaternion, Vector3 } from "korvale";
import { isQuaternion, isVector3 } from "../../../../tools/guards/math.ts";
import { isAbstractMesh, isLight } from "../../../../tools/guards/nodes.ts";
import { updateLightShadowMapRefreshRate, updatePointLightShadowMapRenderListPredicate } from "../../../../tools/light/shadows.ts";

export type DraggedProperty = "position" | "rotation" | "scaling";

type Value = Vector3 | Quaternion;

/**
 * The value that a gizmo drags. Rotations live in the quaternion when the node has one. Lights and cameras lack some
 * of these members; then there is nothing to drag.
 */
export function readValue(node: Node, property: DraggedProperty): Value | null {
	const values = node as unknown as Record<string, unknown>;
	const value = property === "rotation" ? (values["rotationQuaternion"] ?? values["rotation"]) : values[property];
	return isVector3(value) || isQuaternion(value) ? (value.clone() as Value) : null;
}

export function writeValue(node: Node, property: DraggedProperty, value: Value): void {
	const values = node as unknown as Record<string, Value | null | undefined>;
	const target = property === "rotation" ? (values["rotationQuaternion"] ?? values["rotation"]) : values[property];
	if (target instanceof Vector3 && value instanceof Vector3) {
		target.copyFrom(value);
	} else if (target instanceof Quaternion && value instanceof Quaternion) {
		target.copyFrom(value);
	}
}

function refreshLight(light: Light) {
	updateLightShadowMapRefreshRate(light);
	updatePointLightShadowMapRenderListPredicate(light);
}

/** Shadow maps that are drawn once or seldom must follow what moves. */
export function refreshShadowsOf(node: Node): void {
	if (isLight(node)) {
		refreshLight(node);
	} else if (isAbstractMesh(node)) {
		for (const light of node.getScene().lights) {
			if (
				light
					.getShadowGenerator()
					?.getShadowMap()
					?.renderList?.includes(node as AbstractMesh)
			) {
				refreshLight(light);
			}
		}
	}
}

/** One drag: the value before it, and the value when it ends. */
export class TransformDrag {
	readonly before: Value | null;

	constructor(
		readonly node: Node,
		readonly property: DraggedProperty,
	) {
		this.before = readValue(node, property);
	}

	move(): void {
		refreshShadowsOf(this.node);
	}

	/** What undo and redo write; null when there was nothing to drag. */
	finish(): { before: Value; after: Value } | null {
		const after = readValue(this.node, this.property);
		return this.before && after ? { before: this.before, after } : null;
	}
}
