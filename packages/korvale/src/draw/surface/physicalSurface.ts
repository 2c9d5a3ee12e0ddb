import { tsl, type Value } from "../shaderWords.ts";
import { bumpFrame } from "./bumpFrame.ts";
import type { SurfacePictures } from "./surfacePictures.ts";
import type { SurfaceShape } from "./surfaceShape.ts";

const { float, vec2, vec3, mix, max, dot } = tsl;

/** Below this, highlights shrink to less than a pixel. */
const smoothest = 0.045;

function widened(roughness: Value, shape: SurfaceShape): Value {
	const bounded = max(roughness, smoothest);
	if (!shape.has("specularAntiAliasing")) {
		return bounded.min(1).toVar();
	}
	// Where the normal turns quickly from pixel to pixel, a highlight would flicker: make it wider there.
	const change = max(tsl.normalView.dFdx().abs(), tsl.normalView.dFdy().abs());
	return bounded
		.add(max(max(change.x, change.y), change.z))
		.min(1)
		.toVar();
}

/** Tells the lighting model what the surface is made of. `own`: a painting says so. */
export function assignPhysicalSurface(
	shape: SurfaceShape,
	pictures: SurfacePictures,
	own?: { metallic: Value; roughness: Value; gloss: Value },
): void {
	const surface = pictures.row("surface");
	const specular = pictures.row("specular");
	const base = tsl.diffuseColor.rgb;
	const metallic = (own?.metallic ?? surface.x).toVar();
	const roughness = (own?.roughness ?? surface.y).toVar();

	const metal = pictures.read("metallic");
	if (metal) {
		metallic.mulAssign(shape.has("metallicFromBlue") ? metal.b : metal.r);
		if (shape.has("roughnessFromAlpha")) {
			roughness.mulAssign(metal.a);
		} else if (shape.has("roughnessFromGreen")) {
			roughness.mulAssign(metal.g);
		}
	}
	const reflectivity = vec3(specular.rgb).toVar();
	const reflectivityPicture = pictures.read("reflectivity");
	if (reflectivityPicture) {
		reflectivity.mulAssign(reflectivityPicture.rgb);
	}
	if (shape.has("specularWorkflow")) {
		const smoothness = roughness.oneMinus().toVar();
		if (reflectivityPicture && shape.has("smoothnessFromAlpha")) {
			smoothness.mulAssign(reflectivityPicture.a);
		} else if (reflectivityPicture && shape.has("smoothnessFromColor")) {
			// Bright reflections are taken for smooth ones.
			smoothness.mulAssign(dot(reflectivity, vec3(0.33, 0.33, 0.34)));
		}
		roughness.assign(smoothness.oneMinus());
	}
	const smoothnessPicture = pictures.read("smoothness");
	if (smoothnessPicture) {
		roughness.assign(
			shape.has("specularWorkflow") ? roughness.oneMinus().mul(smoothnessPicture.r).oneMinus() : roughness.mul(smoothnessPicture.r),
		);
	}
	const detail = pictures.read("detail");
	if (detail) {
		const grain = mix(0.5, detail.b, pictures.row("detail").z);
		roughness.assign(roughness.mul(grain.mul(2)).clamp(0, 1));
	}
	tsl.roughness.assign(widened(roughness, shape));

	const atGrazingAngles = own ? specular.w.mul(own.gloss) : specular.w;
	if (shape.has("specularWorkflow")) {
		const mirrored = reflectivity.mul(atGrazingAngles);
		tsl.metalness.assign(float(0));
		tsl.specularColorBlended.assign(mirrored);
		// What a surface mirrors, it doesn't scatter. New materials are perfect mirrors: black, if that held where there is
		// nothing to mirror.
		tsl.specularColor.assign(shape.has("surroundings") ? mirrored : mirrored.min(0.04));
		tsl.diffuseContribution.assign(base);
	} else {
		const strength = surface.z.toVar();
		const tint = vec3(specular.rgb).toVar();
		const reflectance = pictures.read("reflectance");
		if (reflectance) {
			strength.mulAssign(reflectance.a);
			if (!shape.has("onlyMetallicReflectance")) {
				tint.mulAssign(reflectance.rgb);
			}
		}
		tsl.metalness.assign(metallic);
		tsl.specularColor.assign(tint.mul(strength.mul(0.04)).mul(atGrazingAngles));
		tsl.specularColorBlended.assign(mix(tsl.specularColor, base.mul(atGrazingAngles), metallic));
		tsl.diffuseContribution.assign(base.mul(metallic.oneMinus()));
	}
	tsl.specularF90.assign(atGrazingAngles);
	assignLayers(shape, pictures);
}

/** Cloth, soap, varnish and brushed metal. */
function assignLayers(shape: SurfaceShape, pictures: SurfacePictures): void {
	if (shape.has("sheen")) {
		const sheen = pictures.row("sheen");
		const picture = pictures.read("sheen");
		const own = pictures.read("sheenRoughness");
		const fromPicture = shape.has("sheenRoughnessFromMain") ? picture?.a : own?.a;
		const roughness = shape.has("sheenOwnRoughness") ? sheen.w : tsl.roughness;
		tsl.sheen.assign(picture ? sheen.rgb.mul(picture.rgb) : sheen.rgb);
		tsl.sheenRoughness.assign(max(fromPicture ? roughness.mul(fromPicture) : roughness, 0.07));
	}
	if (shape.has("iridescence")) {
		const film = pictures.row("iridescence");
		const strength = pictures.read("iridescence");
		const thickness = pictures.read("iridescenceThickness");
		tsl.iridescence.assign(strength ? film.x.mul(strength.r) : film.x);
		tsl.iridescenceIOR.assign(film.y);
		tsl.iridescenceThickness.assign(thickness ? mix(film.z, film.w, thickness.g) : film.w);
	}
	if (shape.has("coat")) {
		const coat = pictures.row("coat");
		const strength = pictures.read("coat");
		const roughness = pictures.read("coatRoughness");
		tsl.clearcoat.assign(strength ? coat.x.mul(strength.r) : coat.x);
		tsl.clearcoatRoughness.assign(max(roughness ? coat.y.mul(roughness.g) : coat.y, smoothest));
	}
	if (shape.has("anisotropy")) {
		const { x: cosine, y: sine, z: intensity, w: up } = pictures.row("anisotropy");
		const picture = pictures.read("anisotropy");
		const own = picture ? picture.xy.mul(2).sub(1).mul(vec2(1, up)).normalize().toVar() : vec2(1, 0);
		const grain = vec2(own.x.mul(cosine).sub(own.y.mul(sine)), own.x.mul(sine).add(own.y.mul(cosine))).toVar();
		const strength = (picture ? intensity.mul(picture.z) : intensity).clamp(0, 1).toVar();
		const frame = bumpFrame(tsl.attribute("uv", "vec2"), tsl.normalView);
		// Of equal length, however the picture is stretched: an angle is one on the surface.
		const [along, across] = [frame.along, frame.across].map((side) => side.div(max(side.length(), 1e-6)).toVar()) as [Value, Value];
		tsl.anisotropy.assign(strength);
		tsl.alphaT.assign(mix(tsl.roughness.pow2(), 1, strength.pow2()));
		tsl.anisotropyT.assign(along.mul(grain.x).add(across.mul(grain.y)));
		tsl.anisotropyB.assign(across.mul(grain.x).sub(along.mul(grain.y)));
	}
}
