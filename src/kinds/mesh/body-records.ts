import { type AbstractMesh, type PhysicsAggregate, PhysicsMotionType, PhysicsShapeType, type PlainRecord } from "korvale";
import { type SerializedPhysicsAggregate, serializePhysicsAggregate } from "korvale-editor-tools";
import { keepUnread } from "../files/merge/merge.ts";
import { findWrongValues, isRecord, leaveOut } from "../files/unread-values.ts";
import { createBody } from "./body.ts";

// Meshes and instances have their bodies in their metadata, under `physicsAggregate`.

/** A body with default values, to check the types of others. */
const sample: SerializedPhysicsAggregate = {
	shape: { type: PhysicsShapeType.BOX, density: 1 },
	body: { motionType: PhysicsMotionType.STATIC },
	massProperties: { mass: 1, inertia: [1, 1, 1], centerOfMass: [0, 0, 0], inertiaOrientation: [0, 0, 0, 1] },
	material: { friction: 1, restitution: 1, staticFriction: 1, frictionCombine: 0, restitutionCombine: 0 },
};

const shapeTypes: readonly unknown[] = Object.values(PhysicsShapeType);

/** What bodies serialized to when they were read: as long as that hasn't changed, the file's record is kept. */
const bodiesWhenRead = new WeakMap<PhysicsAggregate, SerializedPhysicsAggregate>();

/** Creates the physics body in a mesh's record. If that fails, the record is kept as it is. */
export function readBody(mesh: AbstractMesh, fail: (error: Error) => void): void {
	const record: unknown = mesh.metadata?.physicsAggregate;
	if (record === undefined || record === null) {
		return;
	}
	if (!isRecord(record) || !shapeTypes.includes(record.shape?.type)) {
		fail(new Error("its physics body has an unknown shape"));
		return;
	}
	const wrong = findWrongValues(record, sample);
	if (wrong.length > 0) {
		fail(new Error(`its physics body has invalid values for ${wrong.join(", ")}. Defaults are used instead`));
	}
	createBody(mesh, leaveOut(record, wrong) as SerializedPhysicsAggregate); // its shape is known, and the rest may be missing
	bodiesWhenRead.set(mesh.physicsAggregate!, serializePhysicsAggregate(mesh.physicsAggregate!));
}

/** Writes the body into the metadata of its mesh's record, which the mesh must not share. */
export function writeBody({ physicsAggregate }: AbstractMesh, record: PlainRecord): void {
	if (!physicsAggregate) {
		return;
	}
	const now = serializePhysicsAggregate(physicsAggregate);
	const before = bodiesWhenRead.get(physicsAggregate);
	const { parentId, physicsAggregate: stored, ...metadata } = record.metadata;
	// The parent comes last, as a load removes and adds it: a save must not change the order of keys.
	record.metadata = {
		...metadata,
		physicsAggregate: before && stored ? keepUnread(stored, before, now) : now,
		...(parentId !== undefined && { parentId }),
	};
}
