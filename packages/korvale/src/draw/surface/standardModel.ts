/*
 * Works out Phong light as shader nodes, adding it up in the `reflectedLight` that belongs to the
 * surface. Each direct light adds diffuse light and a highlight at once, while hemispheric lights
 * first put their diffuse part into `irradiance`. `indirect` has to come after all lights: it
 * turns the irradiance into diffuse light, then tints the highlights and applies occlusion to the
 * sums.
 */
import { LightingModel, type NodeBuilder } from "three/webgpu";
import type { SkyLight } from "../lights/surfaceLights.ts";
import { tsl, type Value } from "../tsl.ts";
import { sampleEnvironment } from "./environmentLight.ts";
import type { ShaderVariant } from "./shaderVariant.ts";
import { ambientLight, ambientShare } from "./surfaceAmbient.ts";
import { brightness } from "./surfaceColor.ts";
import type { SurfaceTextures } from "./surfaceTextures.ts";

export interface DirectLight {
	lightDirection: Value;
	lightColor: Value;
	reflectedLight: { directDiffuse: Value; directSpecular: Value };
}

interface SurfaceContext {
	irradiance: Value;
	iblIrradiance: Value;
	radiance: Value;
	reflectedLight: { directDiffuse: Value; directSpecular: Value; indirectDiffuse: Value; indirectSpecular: Value };
}

/** three.js makes one for each surface. */
export const contextOf = (builder: NodeBuilder): SurfaceContext => builder.context as unknown as SurfaceContext;

/** Highlights stay visible on transparent surfaces. */
export function keepHighlights(highlights: Value): void {
	// Alpha grows by the luminance of the highlights: 0.2 with highlights of luminance 0.5 becomes
	// 0.7, and nothing goes past 1.
	const strength = tsl.dot(highlights, brightness);
	tsl.diffuseColor.a.assign(tsl.diffuseColor.a.add(strength).clamp(0, 1));
}

/** Phong shading: a diffuse colour, and highlights of any colour and sharpness. Lights come in multiplied by pi. */
export class StandardModel extends LightingModel {
	private readonly variant: ShaderVariant;
	private readonly textures: SurfaceTextures;
	private readonly reflectsEnvironment: boolean;

	/** `hasCustomShader`: the material's custom shader says what is reflected. */
	constructor(variant: ShaderVariant, textures: SurfaceTextures, hasCustomShader: boolean) {
		super();
		this.reflectsEnvironment = !hasCustomShader && variant.has("environment");
		this.variant = variant;
		this.textures = textures;
	}

	override direct(light: never): void {
		const { lightDirection, lightColor, reflectedLight } = light as DirectLight;
		const facing = tsl.normalView.dot(lightDirection).clamp();
		// Takes the pi out of the light's colour: a white light of strength pi, straight onto a
		// white surface, adds 1 when the row's x is 1.
		const color = lightColor.mul(this.textures.row("lighting").x.div(Math.PI)).toVar();
		reflectedLight.directDiffuse.addAssign(color.mul(facing).mul(tsl.diffuseColor.rgb));
		reflectedLight.directSpecular.addAssign(color.mul(this.highlight(lightDirection)));
	}

	/** Hemispheric light. Its highlight is that of a light straight above. */
	hemispheric({ up, ground, diffuse, specular }: SkyLight, builder: NodeBuilder): void {
		const { irradiance, reflectedLight } = contextOf(builder);
		// Normals along `up` get `diffuse`, those against it `ground`, sideways ones half of each.
		// The pi is there because `indirect` divides by it.
		irradiance.addAssign(tsl.mix(ground, diffuse, tsl.normalView.dot(up).mul(0.5).add(0.5)).mul(Math.PI));
		reflectedLight.directSpecular.addAssign(specular.mul(this.textures.row("lighting").x).mul(this.highlight(up)));
	}

	private highlight(toLight: Value): Value {
		const half = toLight.add(tsl.positionViewDirection).normalize();
		const sharpness = tsl.max(this.textures.row("surface").w, 0.0001);
		// The blunter, the wider: at 0 the whole surface would be one highlight, so it fades on the way there.
		const strength = tsl.normalView.dot(toLight).greaterThan(0).select(sharpness.min(1), 0);
		// Shaders leave `pow` undefined for negative bases, so the cosine is kept just above 0.
		// With sharpness 0.25 even the centre of a highlight reaches only 0.25.
		return tsl.max(tsl.normalView.dot(half), 0.00001).pow(sharpness).mul(strength);
	}

	override indirect(builder: NodeBuilder): void {
		const { irradiance, reflectedLight } = contextOf(builder);
		const hemispheric = irradiance.div(Math.PI).mul(this.textures.row("lighting").x);
		const light = this.variant.has("ambientLight") ? hemispheric.add(ambientLight(this.textures)) : hemispheric;
		reflectedLight.indirectDiffuse.addAssign(light.mul(tsl.diffuseColor.rgb));
		const specular = this.textures.read("reflectivity");
		const color = this.textures.row("specular").rgb;
		// Tints the sum of all highlights so far; one added later would miss it.
		reflectedLight.directSpecular.mulAssign(specular ? color.mul(specular.rgb) : color);
		const share = ambientShare(this.variant, this.textures);
		// Occlusion dims only the diffuse sums; highlights and reflections keep their strength.
		if (share) {
			reflectedLight.indirectDiffuse.mulAssign(share);
			reflectedLight.directDiffuse.mulAssign(share);
		}
		if (this.variant.has("specularOverAlpha")) {
			// Comes after the tint, so alpha follows the highlights in their final colour. The
			// environment's reflection goes into another sum and leaves alpha alone.
			keepHighlights(reflectedLight.directSpecular);
		}
		if (this.reflectsEnvironment) {
			const reflected = tsl.reflect(tsl.positionViewDirection.negate(), tsl.normalView).transformDirection(tsl.cameraWorldMatrix);
			reflectedLight.indirectSpecular.addAssign(sampleEnvironment(this.textures, reflected, tsl.float(0)));
		}
	}
}
