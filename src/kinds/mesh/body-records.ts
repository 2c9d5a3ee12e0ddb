import { type AbstractMesh, type PhysicsAggregate, PhysicsMotionType, PhysicsShapeType, type PlainRecord } from "korvale";
import { type SerializedPhysicsAggregate, serializePhysicsAggregate } from "korvale-editor-tools";
import { findWrongValues, isRecord, keepUnread, leaveOut } from "../files/unread-values.ts";
import { createBody } from "./body.ts";

// Meshes and instances have their bodies in their metadata, under `physicsAggregate`.

/** One of each value, to know the wrong ones by. */
const sample: SerializedPhysicsAggregate = {
	shape: { type: PhysicsShapeType.BOX, density: 1 },
	body: { motionType: PhysicsMotionType.STATIC },
	massProperties: { mass: 1, inertia: [1, 1, 1], centerOfMass: [0, 0, 0], inertiaOrientation: [0, 0, 0, 1] },
	material: { friction: 1, restitution: 1, staticFriction: 1, frictionCombine: 0, restitutionCombine: 0 },
};

const shapeTypes: readonly unknown[] = Object.values(PhysicsShapeType);

/** What bodies said when they were read: while one says the same, its file is right. */
const saidWhenRead = new WeakMap<PhysicsAggregate, SerializedPhysicsAggregate>();

/** Makes the body that a mesh has by its record. One that can't be made stays in the record as it is. */
export function readBody(mesh: AbstractMesh, fail: (error: Error) => void): void {
	const record: unknown = mesh.metadata?.physicsAggregate;
	if (record === undefined || record === null) {
		return;
	}
	if (!isRecord(record) || !shapeTypes.includes(record.shape?.type)) {
		fail(new Error("its body has no known shape"));
		return;
	}
	const wrong = findWrongValues(record, sample);
	if (wrong.length > 0) {
		fail(new Error(`its body has wrong values for ${wrong.join(", ")}. The usual ones count`));
	}
	createBody(mesh, leaveOut(record, wrong) as SerializedPhysicsAggregate); // its shape is known, and the rest may be missing
	saidWhenRead.set(mesh.physicsAggregate!, serializePhysicsAggregate(mesh.physicsAggregate!));
}

/** Puts the body into the metadata of its mesh's record, which are the record's own. */
export function writeBody({ physicsAggregate }: AbstractMesh, record: PlainRecord): void {
	if (!physicsAggregate) {
		return;
	}
	const now = serializePhysicsAggregate(physicsAggregate);
	const said = saidWhenRead.get(physicsAggregate);
	const { parentId, physicsAggregate: stored, ...metadata } = record.metadata;
	// The parent stands last: it leaves the metadata when they are read, and a save must not change the order.
	record.metadata = {
		...metadata,
		physicsAggregate: said && stored ? keepUnread(stored, said, now) : now,
		...(parentId !== undefined && { parentId }),
	};
}
