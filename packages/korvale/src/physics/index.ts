// Bodies, shapes and the physics engine of a scene are plain values here. The folder simulation/ applies them to Jolt, and is the
// only one that uses it.

export { PhysicsAggregate, type PhysicsAggregateOptions } from "./physicsAggregate.ts";
export { PhysicsBody, type PhysicsMassProperties } from "./physicsBody.ts";
export { PhysicsEngine, PhysicsPlugin } from "./physicsEngine.ts";
export { PhysicsJoint, type PhysicsJointOptions } from "./physicsJoint.ts";
export { PhysicsConstraintType, PhysicsMaterialCombineMode, PhysicsMotionType, PhysicsShapeType } from "./physicsKinds.ts";
export { type PhysicsMaterial, PhysicsShape, type PhysicsShapeParameters } from "./physicsShape.ts";
export { PhysicsViewer } from "./physicsViewer.ts";
export { getRagdolls, Ragdoll, type RagdollBodyConfiguration, type RagdollFrame, type RagdollPart } from "./ragdoll.ts";
export { startPhysics } from "./simulation/library.ts";
