/** How the viewport's gizmos snap. */
export interface GizmoSnapPreferences {
	translationEnabled: boolean;
	/** In scene units. */
	translationStep: number;
	rotationEnabled: boolean;
	rotationStepDegrees: number;
	scaleEnabled: boolean;
	scaleStep: number;
}

export const defaultGizmoSnapPreferences: GizmoSnapPreferences = {
	translationEnabled: false,
	translationStep: 1,
	rotationEnabled: false,
	rotationStepDegrees: 15,
	scaleEnabled: false,
	scaleStep: 0.25,
};

/** Steps have two decimals, so none can be smaller. */
export const gizmoSnapMinStep = 0.01;

/**
 * Raising the step first turns zero and negative input into 0.01. Then 0.126 becomes 12.6, rounds
 * to 13 and gives 0.13. NaN stays NaN.
 */
export const roundGizmoSnapStep = (step: number) => Math.max(Math.round(Math.max(step, gizmoSnapMinStep) * 100) / 100, gizmoSnapMinStep);

/**
 * Returns a copy and leaves the argument as it was. Further fields of `T` are carried over, and a
 * step is rounded even while its switch is off.
 */
export function roundGizmoSnapSteps<T extends GizmoSnapPreferences>(preferences: T): T {
	return {
		...preferences,
		translationStep: roundGizmoSnapStep(preferences.translationStep),
		rotationStepDegrees: roundGizmoSnapStep(preferences.rotationStepDegrees),
		scaleStep: roundGizmoSnapStep(preferences.scaleStep),
	};
}
