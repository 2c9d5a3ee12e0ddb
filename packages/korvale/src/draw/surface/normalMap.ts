/*
 * Computes view-space normals for the surface and its clear coat. Texels are unpacked from 0..1 to
 * -1..1 and tilt the frame that `tangentFrame` builds around the smooth normal; object-space maps
 * skip that frame.
 */
import { tsl, type Value } from "../tsl.ts";
import { transformNormal } from "./instanceTransform.ts";
import type { ShaderVariant } from "./shaderVariant.ts";
import type { SurfaceTextures } from "./surfaceTextures.ts";
import { smoothNormal, tangentFrame } from "./tangentFrame.ts";

const { vec2, vec3, float } = tsl;

/** The surface's normal in view space, with its normal map. */
export function mappedNormal(textures: SurfaceTextures, variant: ShaderVariant): Value {
	const smooth = smoothNormal(variant.has("flat"));
	const bump = textures.read("bump");
	const detail = textures.read("detail");
	let normal = smooth;
	if (bump && variant.has("objectSpaceBump")) {
		// These texels are directions in the mesh's own space, so the instance and the model turn
		// them before the view does. Detail is left out here.
		const own = bump.xyz.mul(2).sub(1);
		const turned = tsl.modelNormalMatrix.mul(transformNormal(own));
		normal = turned.transformDirection(tsl.cameraViewMatrix);
	} else if (bump || detail) {
		const { along, across, up } = tangentFrame(textures.coordinates(bump ? "bump" : "detail"), smooth);
		const signs = textures.row("bump");
		const slope = bump ? bump.xy.mul(2).sub(1).mul(signs.xy) : vec2(0, 0);
		// Detail keeps x in alpha and y in green; `signs.z` scales the bump's slope alone.
		const grain = detail ? vec2(detail.a, detail.g).mul(2).sub(1).mul(signs.xy).mul(textures.row("detail").y) : vec2(0, 0);
		// Stays above 0, so that the normal can't tip below the surface: a blue of 0.5 gives
		// 0.001.
		const height = bump ? tsl.max(bump.z.mul(2).sub(1), 0.001) : float(1);
		const sum = slope.mul(signs.z).add(grain).toVar();
		normal = along.mul(sum.x).add(across.mul(sum.y), up.mul(height)).normalize();
	}
	if (variant.has("forwardNormal")) {
		normal = normal.mul(normal.dot(tsl.positionViewDirection).lessThan(0).select(-1, 1));
	}
	return vec3(normal);
}

/** The clear coat follows the surface's normal map, unless it has one of its own. */
export function clearcoatNormal(textures: SurfaceTextures, variant: ShaderVariant): Value {
	const bump = textures.read("coatBump");
	if (!bump) {
		return tsl.normalView;
	}
	const { along, across, up } = tangentFrame(textures.coordinates("coatBump"), smoothNormal(variant.has("flat")));
	const { z: strength, w: sign } = textures.row("coat");
	// The sign applies to y alone: green 0.75 with sign -1 and strength 2 gives -1.
	const slope = bump.xy.mul(2).sub(1).mul(vec2(1, sign)).mul(strength).toVar();
	const height = tsl.max(bump.z.mul(2).sub(1), 0.001);
	return vec3(along.mul(slope.x).add(across.mul(slope.y), up.mul(height)).normalize());
}
