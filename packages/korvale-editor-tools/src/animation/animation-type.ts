import { Animation } from "korvale";

const typesByClassName: Record<string, number> = {
	Vector2: Animation.ANIMATIONTYPE_VECTOR2,
	Vector3: Animation.ANIMATIONTYPE_VECTOR3,
	Quaternion: Animation.ANIMATIONTYPE_QUATERNION,
	Matrix: Animation.ANIMATIONTYPE_MATRIX,
	Color3: Animation.ANIMATIONTYPE_COLOR3,
	Color4: Animation.ANIMATIONTYPE_COLOR4,
};

/** The engine's constant for the type of a value; null for values that can't be animated. */
export function getAnimationTypeForObject(value: unknown): number | null {
	if (typeof value === "number") {
		return Animation.ANIMATIONTYPE_FLOAT;
	}
	const className = (value as { getClassName?: () => string } | null | undefined)?.getClassName?.() ?? "";
	return Object.hasOwn(typesByClassName, className) ? typesByClassName[className]! : null;
}
