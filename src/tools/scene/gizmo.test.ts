/*
 * Checks that rounding a set of snap preferences changes its three steps alone, each to two
 * decimals and to at least 0.01, while the switches keep their values.
 */
import { expect, test } from "vitest";
import { defaultGizmoSnapPreferences, roundGizmoSnapSteps } from "./gizmo.ts";

test.each([
	[0.004, 0.01],
	[0.126, 0.13],
	[-3, 0.01],
	[15, 15],
])("a snap step of %f becomes %f", (step, expected) => {
	const preferences = {
		...defaultGizmoSnapPreferences,
		translationEnabled: true,
		translationStep: step,
		rotationStepDegrees: step,
		scaleStep: step,
	};
	expect(roundGizmoSnapSteps(preferences)).toEqual({
		...preferences,
		translationStep: expected,
		rotationStepDegrees: expected,
		scaleStep: expected,
	});
});
