/*
 * Turns a live physics body into a plain record that survives JSON, and builds a body from such a
 * record again. Saving turns vectors into arrays and drops what is unset. Loading first creates
 * the aggregate, then puts the saved values over those that the new body and shape start with, and
 * finally hangs the aggregate on its node.
 */
import {
	InstancedMesh,
	Mesh,
	PhysicsAggregate,
	type PhysicsMaterial,
	type PhysicsMotionType,
	type PhysicsShapeType,
	Quaternion,
	type TransformNode,
	Vector3,
} from "korvale";

/** A physics body with its shape, as saved in `metadata.physicsAggregate`. Values that aren't set are left out. */
export interface SerializedPhysicsAggregate {
	shape: { type: PhysicsShapeType; density: number };
	body: { motionType: PhysicsMotionType };
	massProperties: { mass?: number; inertia?: number[]; centerOfMass?: number[]; inertiaOrientation?: number[] };
	material: PhysicsMaterial;
}

export function serializePhysicsAggregate({ body, shape }: PhysicsAggregate): SerializedPhysicsAggregate {
	const { mass, inertia, centerOfMass, inertiaOrientation } = body.getMassProperties();
	return dropUnset({
		shape: { type: shape.type, density: shape.density },
		body: { motionType: body.getMotionType() },
		massProperties: {
			mass,
			inertia: inertia?.asArray(),
			centerOfMass: centerOfMass?.asArray(),
			inertiaOrientation: inertiaOrientation?.asArray(),
		},
		material: { ...shape.material },
	});
}

function dropUnset<T extends object>(record: T): T {
	// JSON leaves out keys whose value is undefined, also in nested objects, so a missing key
	// means "not set" when the record is read.
	return JSON.parse(JSON.stringify(record));
}

/** Adds a physics body to a node. For an instance, uses the triangles of its source. */
export function parsePhysicsAggregate(node: TransformNode, record: SerializedPhysicsAggregate): PhysicsAggregate {
	// Stays undefined for a node without geometry, such as a plain transform node.
	const mesh = node instanceof InstancedMesh ? node.sourceMesh : node instanceof Mesh ? node : undefined;
	const { mass, inertia, centerOfMass, inertiaOrientation } = record.massProperties ?? {};
	const aggregate = new PhysicsAggregate(node, record.shape.type, { mass, mesh });
	aggregate.body.setMassProperties({
		mass,
		inertia: inertia && Vector3.FromArray(inertia),
		centerOfMass: centerOfMass && Vector3.FromArray(centerOfMass),
		inertiaOrientation: inertiaOrientation && Quaternion.FromArray(inertiaOrientation),
	});
	// Only a missing density keeps that of the new shape; a saved 0 is applied.
	aggregate.shape.density = record.shape.density ?? aggregate.shape.density;
	aggregate.body.setMotionType(record.body?.motionType ?? aggregate.body.getMotionType());
	// A copy, so that replacing a value in the shape's material doesn't change the record.
	aggregate.shape.material = { ...record.material };
	node.physicsAggregate = aggregate;
	return aggregate;
}
