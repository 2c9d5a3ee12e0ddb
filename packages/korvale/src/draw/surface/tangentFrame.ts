import { tsl, type Value } from "../tsl.ts";

/** The surface's normal in view space without normal map, turned to the viewer on surfaces that show both sides. */
export function smoothNormal(isFlat: boolean): Value {
	return isFlat ? tsl.normalViewGeometry : tsl.negateOnBackSide(tsl.normalViewGeometry);
}

/**
 * Tangent and bitangent, from the texture coordinates on neighbouring pixels: so meshes need no tangents, and a rotated
 * texture rotates its normal map along. All in view space.
 */
export function tangentFrame(coordinates: Value, up: Value): { along: Value; across: Value; up: Value } {
	const [stepX, stepY] = [tsl.positionView.dFdx(), tsl.positionView.dFdy()];
	const [uvX, uvY] = [coordinates.dFdx(), coordinates.dFdy()];
	const [sideX, sideY] = [stepY.cross(up), up.cross(stepX)];
	const along = sideX.mul(uvX.x).add(sideY.mul(uvY.x)).toVar();
	const across = sideX.mul(uvX.y).add(sideY.mul(uvY.y)).toVar();
	const size = tsl.max(along.dot(along), across.dot(across)).toVar();
	const scale = size.greaterThan(0).select(tsl.max(size, 1e-30).inverseSqrt(), 0).toVar();
	return { along: along.mul(scale), across: across.mul(scale), up };
}
