// Scenes and ragdolls hold these numbers in their files: add new ones behind the last, and change none.

/** What a body collides with the world as. */
export const PhysicsShapeType = { BOX: 0, SPHERE: 1, CAPSULE: 2, CYLINDER: 3, MESH: 4, CONVEX_HULL: 5 } as const;
export type PhysicsShapeType = (typeof PhysicsShapeType)[keyof typeof PhysicsShapeType];

export const PhysicsMotionType = {
	/** Never moved by anything. */
	STATIC: 0,
	/** Moved by whoever moves its node; pushes others and is pushed by none. */
	ANIMATED: 1,
	/** Falls, and is pushed. */
	DYNAMIC: 2,
} as const;
export type PhysicsMotionType = (typeof PhysicsMotionType)[keyof typeof PhysicsMotionType];

/** How the values of two touching materials become one. */
export const PhysicsMaterialCombineMode = { GEOMETRIC_MEAN: 0, MINIMUM: 1, MAXIMUM: 2, ARITHMETIC_MEAN: 3, MULTIPLY: 4 } as const;
export type PhysicsMaterialCombineMode = (typeof PhysicsMaterialCombineMode)[keyof typeof PhysicsMaterialCombineMode];

/** How two bodies hang together. */
export const PhysicsConstraintType = {
	/** Rotates about all axes, as a shoulder. */
	BALL: 1,
	/** Rotates about one axis, as a knee. */
	HINGE: 2,
} as const;
export type PhysicsConstraintType = (typeof PhysicsConstraintType)[keyof typeof PhysicsConstraintType];
