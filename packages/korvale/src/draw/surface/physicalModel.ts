import { type NodeBuilder, PhysicalLightingModel } from "three/webgpu";
import { iblShadowFactor } from "../iblShadows/iblShadowShader.ts";
import type { SkyLight } from "../lights/surfaceLights.ts";
import { sampleTransmission } from "../transmission/transmissionShader.ts";
import { tsl, type Value } from "../tsl.ts";
import { sampleEnvironment } from "./environmentLight.ts";
import type { ShaderVariant } from "./shaderVariant.ts";
import { contextOf, type DirectLight, keepHighlights } from "./standardModel.ts";
import { ambientLight, ambientShare } from "./surfaceAmbient.ts";
import type { SurfaceTextures } from "./surfaceTextures.ts";

const { vec3, mix, float } = tsl;

/** The direction of reflections. Those of rough surfaces lean to the normal, away from a mirror's. */
function reflectionDirection(): Value {
	const reflected = tsl.reflect(tsl.positionViewDirection.negate(), tsl.normalView);
	return mix(reflected, tsl.normalView, tsl.roughness.pow2().pow2()).normalize();
}

/** The physically based lighting model of three.js, and what our materials can do besides. */
export class PhysicalModel extends PhysicalLightingModel {
	private readonly variant: ShaderVariant;
	private readonly textures: SurfaceTextures;

	constructor(variant: ShaderVariant, textures: SurfaceTextures) {
		super(variant.has("coat"), variant.has("sheen"), variant.has("iridescence"), variant.has("anisotropy"));
		this.variant = variant;
		this.textures = textures;
	}

	/** Adds the environment's light before the model of three.js computes reflections of it. */
	override start(builder: NodeBuilder): void {
		const context = contextOf(builder);
		if (this.variant.has("ambientLight")) {
			context.irradiance.addAssign(ambientLight(this.textures).mul(Math.PI));
		}
		if (this.variant.has("environment")) {
			const normal = tsl.normalView;
			const blur = tsl.roughness;
			const reflected = reflectionDirection();
			const radiance = sampleEnvironment(this.textures, reflected.transformDirection(tsl.cameraWorldMatrix), blur).toVar();
			if (this.variant.has("horizonOcclusion")) {
				// Normal maps must not reflect what lies behind the surface that they are on.
				const above = tsl.normalViewGeometry.dot(reflected).add(1).clamp(0, 1);
				radiance.mulAssign(above.mul(above));
			}
			const around = sampleEnvironment(this.textures, normal.transformDirection(tsl.cameraWorldMatrix), float(1)).mul(Math.PI).toVar();
			if (this.variant.has("iblShadows")) {
				const share = iblShadowFactor(builder).toVar();
				around.mulAssign(share);
				// Shadows don't darken what a mirror reflects.
				radiance.mulAssign(mix(1, share, blur));
			}
			context.radiance.addAssign(radiance);
			context.iblIrradiance.addAssign(around);
		}
		super.start(builder);
	}

	/** Hemispheric light. Metals reflect it, as they do their environment. */
	hemispheric({ up, ground, diffuse, specular }: SkyLight, builder: NodeBuilder): void {
		const context = contextOf(builder);
		const strength = this.textures.row("lighting").x;
		const lightFrom = (direction: Value, below: Value, above: Value) =>
			mix(below, above, direction.dot(up).mul(0.5).add(0.5)).mul(strength);
		context.irradiance.addAssign(lightFrom(tsl.normalView, ground, diffuse).mul(Math.PI));
		// A light without highlights isn't reflected, its ground neither.
		const tint = specular.div(tsl.max(diffuse, 1e-6)).min(1);
		context.radiance.addAssign(lightFrom(reflectionDirection(), ground.mul(tint), specular));
	}

	override direct(light: never, builder: NodeBuilder): void {
		const { lightDirection, lightColor, reflectedLight } = light as DirectLight;
		const color = lightColor.mul(this.textures.row("lighting").x).toVar();
		super.direct({ lightDirection, lightColor: color, reflectedLight } as never, builder);
		if (this.variant.has("translucency")) {
			// Light from behind comes through, spread by what is inside.
			const behind = tsl.normalView.dot(lightDirection).negate().add(0.2).div(1.2).clamp();
			const through = this.tintInside().mul(this.textures.row("inside").x).mul(this.mask("b"));
			reflectedLight.directDiffuse.addAssign(color.mul(behind).mul(through).mul(tsl.diffuseContribution).div(Math.PI));
		}
	}

	override indirect(builder: NodeBuilder): void {
		const hasEnvironment = this.variant.has("environment");
		// three.js keeps the clear coat's reflections apart.
		const clearcoatRadiance = this.clearcoatRadiance as Value | null;
		if (hasEnvironment && clearcoatRadiance) {
			const reflected = tsl.reflect(tsl.positionViewDirection.negate(), tsl.clearcoatNormalView).transformDirection(tsl.cameraWorldMatrix);
			clearcoatRadiance.addAssign(sampleEnvironment(this.textures, reflected, tsl.clearcoatRoughness));
		}
		super.indirect(builder);
		const context = contextOf(builder);
		const { directDiffuse, directSpecular, indirectDiffuse, indirectSpecular } = context.reflectedLight;
		if (hasEnvironment && this.variant.has("translucency")) {
			const fromBehind = sampleEnvironment(this.textures, tsl.normalView.negate().transformDirection(tsl.cameraWorldMatrix), float(1));
			const through = this.tintInside().mul(this.textures.row("inside").x).mul(this.mask("b"));
			indirectDiffuse.addAssign(fromBehind.mul(through).mul(tsl.diffuseContribution));
		}
		if (this.variant.has("refraction")) {
			const inside = this.textures.row("inside");
			const ahead = tsl.positionViewDirection.negate();
			// A sheet without thickness, as of a window, bends no light.
			const bent = inside.w.greaterThan(0).select(tsl.refract(ahead, tsl.normalView, inside.y.reciprocal()), ahead);
			const transmitted = sampleTransmission(bent, tsl.roughness, builder);
			// Where nothing stands, the environment shows, if there is one.
			const behind = hasEnvironment
				? mix(
						sampleEnvironment(this.textures, bent.transformDirection(tsl.cameraWorldMatrix), tsl.roughness),
						transmitted.rgb,
						transmitted.a.clamp(0, 1),
					)
				: transmitted.rgb;
			const texture = this.textures.read("refraction");
			const strength = this.textures
				.row("tint")
				.w.mul(this.mask("g"))
				.mul(texture ? texture.r : 1)
				.clamp(0, 1)
				.toVar();
			// What it reflects doesn't come through: this draws the rim of a clear sphere.
			const reflected = tsl.EnvironmentBRDF({
				dotNV: tsl.normalView.dot(tsl.positionViewDirection).clamp(),
				specularColor: tsl.specularColor,
				specularF90: tsl.specularF90,
				roughness: tsl.roughness,
			});
			const seen = behind.mul(this.tintInside()).mul(tsl.diffuseColor.rgb).mul(reflected.oneMinus());
			indirectDiffuse.assign(mix(indirectDiffuse, seen, strength));
			directDiffuse.mulAssign(strength.oneMinus());
		}
		const share = ambientShare(this.variant, this.textures);
		if (share) {
			indirectDiffuse.mulAssign(share);
			indirectSpecular.mulAssign(this.variant.has("radianceOcclusion") ? share : vec3(1));
			const impact = mix(vec3(1), share, this.textures.row("lighting").y);
			directDiffuse.mulAssign(impact);
			directSpecular.mulAssign(impact);
		}
		if (this.variant.has("specularOverAlpha")) {
			keepHighlights(directSpecular);
		}
		if (this.variant.has("radianceOverAlpha")) {
			keepHighlights(indirectSpecular);
		}
	}

	/** three.js's own use of ambient textures isn't asked for. */
	override ambientOcclusion(): void {}

	/** The colour that light has after it has passed through the surface. */
	private tintInside(): Value {
		const { z, w } = this.textures.row("inside");
		const texture = this.textures.read("thickness");
		const thickness = texture ? mix(z, w, this.variant.has("maskFromThickness") ? texture.r : texture.g) : w;
		const tint = tsl.max(this.textures.row("tint").rgb, 0.001);
		return tint.pow(vec3(thickness.div(tsl.max(this.textures.row("lighting").z, 0.0001))));
	}

	/** The other channels of the thickness texture may say where light comes through. */
	private mask(channel: "g" | "b"): Value {
		const texture = this.variant.has("maskFromThickness") ? this.textures.read("thickness") : null;
		return texture ? texture[channel] : float(1);
	}
}
