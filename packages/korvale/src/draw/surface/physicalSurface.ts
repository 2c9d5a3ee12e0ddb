/*
 * Builds the shader nodes that turn a surface's rows of numbers and its textures into the inputs
 * of the lighting model. Roughness gathers its factors from the textures first and is bounded and
 * widened last, then the reflecting and scattering colours follow, and the optional layers come at
 * the end because sheen and anisotropy read the finished roughness. Questions to the variant are
 * answered while the nodes are built, not per pixel, so they decide which nodes the shader has.
 */
import { tsl, type Value } from "../tsl.ts";
import type { ShaderVariant } from "./shaderVariant.ts";
import type { SurfaceTextures } from "./surfaceTextures.ts";
import { tangentFrame } from "./tangentFrame.ts";

const { float, vec2, vec3, mix, max, dot } = tsl;

/** Below this roughness, highlights shrink to less than a pixel. */
const minRoughness = 0.045;

/**
 * Keeps roughness between minRoughness and 1, since a highlight of zero width could not be drawn.
 */
function widened(roughness: Value, variant: ShaderVariant): Value {
	const bounded = max(roughness, minRoughness);
	if (!variant.has("specularAntiAliasing")) {
		return bounded.min(1).toVar();
	}
	// Where the normal changes quickly from pixel to pixel, a highlight would flicker: make it wider there.
	const change = max(tsl.normalView.dFdx().abs(), tsl.normalView.dFdy().abs());
	// The largest change among the three components is added: a roughness of 0.2 where the normal
	// changes by 0.3 becomes 0.5, and 0.8 stops at 1.
	return bounded
		.add(max(max(change.x, change.y), change.z))
		.min(1)
		.toVar();
}

/** Sets the inputs of the lighting model. `own`: those of a custom shader's layer. */
export function assignPhysicalSurface(
	variant: ShaderVariant,
	textures: SurfaceTextures,
	own?: { metallic: Value; roughness: Value; gloss: Value },
): void {
	const surface = textures.row("surface");
	const specular = textures.row("specular");
	const base = tsl.diffuseColor.rgb;
	// Copied into variables because the textures below multiply them in place; values handed in by
	// a custom shader's layer take the place of the row's.
	const metallic = (own?.metallic ?? surface.x).toVar();
	const roughness = (own?.roughness ?? surface.y).toVar();

	const metal = textures.read("metallic");
	if (metal) {
		metallic.mulAssign(variant.has("metallicFromBlue") ? metal.b : metal.r);
		// Alpha wins when the variant has both switches. Texture and number multiply, so a
		// roughness of 0.8 with a texel of 0.5 gives 0.4.
		if (variant.has("roughnessFromAlpha")) {
			roughness.mulAssign(metal.a);
		} else if (variant.has("roughnessFromGreen")) {
			roughness.mulAssign(metal.g);
		}
	}
	const reflectivity = vec3(specular.rgb).toVar();
	const reflectivityTexture = textures.read("reflectivity");
	if (reflectivityTexture) {
		reflectivity.mulAssign(reflectivityTexture.rgb);
	}
	if (variant.has("specularWorkflow")) {
		// In this workflow textures scale smoothness instead of roughness: a roughness of 0.2 is a
		// smoothness of 0.8, an alpha of 0.5 halves that to 0.4, and the roughness ends at 0.6.
		const smoothness = roughness.oneMinus().toVar();
		if (reflectivityTexture && variant.has("smoothnessFromAlpha")) {
			smoothness.mulAssign(reflectivityTexture.a);
		} else if (reflectivityTexture && variant.has("smoothnessFromColor")) {
			// Bright reflections are taken for smooth ones.
			smoothness.mulAssign(dot(reflectivity, vec3(0.33, 0.33, 0.34)));
		}
		roughness.assign(smoothness.oneMinus());
	}
	const smoothnessTexture = textures.read("smoothness");
	if (smoothnessTexture) {
		// The same texel works in opposite directions: from a roughness of 0.5, a red of 0.5 gives
		// 0.75 in the specular workflow but 0.25 otherwise.
		roughness.assign(
			variant.has("specularWorkflow") ? roughness.oneMinus().mul(smoothnessTexture.r).oneMinus() : roughness.mul(smoothnessTexture.r),
		);
	}
	const detail = textures.read("detail");
	if (detail) {
		// A blue of 0.5, or a blend level of 0, changes nothing, as the doubled grain is then 1.
		// At full blend a blue of 0.75 multiplies the roughness by 1.5, hence the clamp.
		const grain = mix(0.5, detail.b, textures.row("detail").z);
		roughness.assign(roughness.mul(grain.mul(2)).clamp(0, 1));
	}
	tsl.roughness.assign(widened(roughness, variant));

	const atGrazingAngles = own ? specular.w.mul(own.gloss) : specular.w;
	if (variant.has("specularWorkflow")) {
		const reflected = reflectivity.mul(atGrazingAngles);
		tsl.metalness.assign(float(0));
		// The blended colour keeps the full reflection, while the plain one below is capped at
		// 0.04 without an environment: 0.5 stays 0.5 here and becomes 0.04 there.
		tsl.specularColorBlended.assign(reflected);
		// What a surface reflects, it doesn't scatter. New materials are perfect mirrors: black, if that held where there is
		// nothing to reflect.
		tsl.specularColor.assign(variant.has("environment") ? reflected : reflected.min(0.04));
		tsl.diffuseContribution.assign(base);
	} else {
		const strength = surface.z.toVar();
		const tint = vec3(specular.rgb).toVar();
		const reflectance = textures.read("reflectance");
		if (reflectance) {
			strength.mulAssign(reflectance.a);
			if (!variant.has("onlyMetallicReflectance")) {
				tint.mulAssign(reflectance.rgb);
			}
		}
		tsl.metalness.assign(metallic);
		tsl.specularColor.assign(tint.mul(strength.mul(0.04)).mul(atGrazingAngles));
		// Reads the specular colour assigned just before, so the order matters. With a white tint,
		// a strength of 1, a base of 0.8 and a metallic of 0.5, it mixes 0.04 and 0.8 to 0.42, and
		// the scattered part below is 0.4.
		tsl.specularColorBlended.assign(mix(tsl.specularColor, base.mul(atGrazingAngles), metallic));
		tsl.diffuseContribution.assign(base.mul(metallic.oneMinus()));
	}
	tsl.specularF90.assign(atGrazingAngles);
	assignLayers(variant, textures);
}

/** Sheen, iridescence, clear coat and anisotropy. */
function assignLayers(variant: ShaderVariant, textures: SurfaceTextures): void {
	if (variant.has("sheen")) {
		const sheen = textures.row("sheen");
		const texture = textures.read("sheen");
		const own = textures.read("sheenRoughness");
		// Stays undefined when the chosen texture is absent, and the roughness is then used
		// unscaled.
		const fromTexture = variant.has("sheenRoughnessFromMain") ? texture?.a : own?.a;
		const roughness = variant.has("sheenOwnRoughness") ? sheen.w : tsl.roughness;
		tsl.sheen.assign(texture ? sheen.rgb.mul(texture.rgb) : sheen.rgb);
		tsl.sheenRoughness.assign(max(fromTexture ? roughness.mul(fromTexture) : roughness, 0.07));
	}
	if (variant.has("iridescence")) {
		const film = textures.row("iridescence");
		const strength = textures.read("iridescence");
		const thickness = textures.read("iridescenceThickness");
		tsl.iridescence.assign(strength ? film.x.mul(strength.r) : film.x);
		tsl.iridescenceIOR.assign(film.y);
		// Green runs from the thinnest film to the thickest: 0.5 between 100 and 400 gives 250.
		// Without a texture the upper end holds everywhere.
		tsl.iridescenceThickness.assign(thickness ? mix(film.z, film.w, thickness.g) : film.w);
	}
	if (variant.has("coat")) {
		const coat = textures.row("coat");
		const strength = textures.read("coat");
		const roughness = textures.read("coatRoughness");
		tsl.clearcoat.assign(strength ? coat.x.mul(strength.r) : coat.x);
		tsl.clearcoatRoughness.assign(max(roughness ? coat.y.mul(roughness.g) : coat.y, minRoughness));
	}
	if (variant.has("anisotropy")) {
		const { x: cosine, y: sine, z: intensity, w: up } = textures.row("anisotropy");
		const texture = textures.read("anisotropy");
		// Texels from 0 to 1 become directions from -1 to 1. Without a texture the direction is
		// (1, 0), so the rotation below yields just the cosine and sine of the row.
		const own = texture ? texture.xy.mul(2).sub(1).mul(vec2(1, up)).normalize().toVar() : vec2(1, 0);
		const grain = vec2(own.x.mul(cosine).sub(own.y.mul(sine)), own.x.mul(sine).add(own.y.mul(cosine))).toVar();
		const strength = (texture ? intensity.mul(texture.z) : intensity).clamp(0, 1).toVar();
		const frame = tangentFrame(tsl.attribute("uv", "vec2"), tsl.normalView);
		// Of equal length, however the texture is stretched: an angle is one on the surface.
		const [along, across] = [frame.along, frame.across].map((side) => side.div(max(side.length(), 1e-6)).toVar()) as [Value, Value];
		tsl.anisotropy.assign(strength);
		// Roughness along the grain grows with the square of the strength: a roughness of 0.5 at
		// strength 0.5 gives 0.4375, and at strength 0 it stays 0.25.
		tsl.alphaT.assign(mix(tsl.roughness.pow2(), 1, strength.pow2()));
		tsl.anisotropyT.assign(along.mul(grain.x).add(across.mul(grain.y)));
		// The grain turned by a quarter within the surface: for (1, 0) the pair is along and
		// across, for (0, 1) it is across and minus along.
		tsl.anisotropyB.assign(across.mul(grain.x).sub(along.mul(grain.y)));
	}
}
