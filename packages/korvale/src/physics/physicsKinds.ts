// Scenes and ragdolls contain these numbers in their files: add new ones at the end, and never change existing ones.

/** The geometry that is used for collisions. */
export const PhysicsShapeType = { BOX: 0, SPHERE: 1, CAPSULE: 2, CYLINDER: 3, MESH: 4, CONVEX_HULL: 5 } as const;
export type PhysicsShapeType = (typeof PhysicsShapeType)[keyof typeof PhysicsShapeType];

export const PhysicsMotionType = {
	/** Never moves. */
	STATIC: 0,
	/** Only moved by changes of its node. Pushes other bodies, but isn't pushed. */
	ANIMATED: 1,
	/** Falls, and can be pushed. */
	DYNAMIC: 2,
} as const;
export type PhysicsMotionType = (typeof PhysicsMotionType)[keyof typeof PhysicsMotionType];

/** How the values of two touching materials are combined. */
export const PhysicsMaterialCombineMode = { GEOMETRIC_MEAN: 0, MINIMUM: 1, MAXIMUM: 2, ARITHMETIC_MEAN: 3, MULTIPLY: 4 } as const;
export type PhysicsMaterialCombineMode = (typeof PhysicsMaterialCombineMode)[keyof typeof PhysicsMaterialCombineMode];

/** How two bodies are connected. */
export const PhysicsConstraintType = {
	/** Rotates about all axes, like a shoulder. */
	BALL: 1,
	/** Rotates about one axis, like a knee. */
	HINGE: 2,
} as const;
export type PhysicsConstraintType = (typeof PhysicsConstraintType)[keyof typeof PhysicsConstraintType];
