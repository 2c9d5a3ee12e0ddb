/*
 * Translates between the names that agents use for physics shapes and motions and the engine's
 * numbers, and describes a mesh's body in those names. The tables are typed by the lists in the
 * tool descriptions, so a name added there without an entry here fails type checking.
 */
import { type AbstractMesh, PhysicsMotionType, PhysicsShapeType, type PlainRecord } from "korvale";
import { BodyValues } from "../editor/edits/body.ts";
import type { motionTypes, shapeTypes } from "./descriptions/meshes.ts";

export const physicsShapeTypes: Record<(typeof shapeTypes)[number], PhysicsShapeType> = {
	box: PhysicsShapeType.BOX,
	sphere: PhysicsShapeType.SPHERE,
	capsule: PhysicsShapeType.CAPSULE,
	cylinder: PhysicsShapeType.CYLINDER,
	mesh: PhysicsShapeType.MESH,
};

export const physicsMotionTypes: Record<(typeof motionTypes)[number], PhysicsMotionType> = {
	static: PhysicsMotionType.STATIC,
	dynamic: PhysicsMotionType.DYNAMIC,
	animated: PhysicsMotionType.ANIMATED,
};

/** What agents get to know about the body of a mesh. */
export function describePhysics({ physicsAggregate }: AbstractMesh): PlainRecord | null {
	if (!physicsAggregate) {
		return null;
	}
	const { shape, body } = physicsAggregate;
	const { motionType, mass } = new BodyValues(body);
	// Searches a table backwards, from number to name. A type that the table lacks, such as a
	// shape made elsewhere, is reported as its bare number.
	const nameOf = (types: Record<string, number>, type: number) => Object.keys(types).find((name) => types[name] === type) ?? type;
	return {
		shapeType: nameOf(physicsShapeTypes, shape.type),
		motionType: nameOf(physicsMotionTypes, motionType),
		mass,
		friction: shape.material.friction ?? null,
		restitution: shape.material.restitution ?? null,
	};
}
