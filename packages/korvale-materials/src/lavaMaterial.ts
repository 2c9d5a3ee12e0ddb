/*
 * Draws flowing lava from noise or textures. The getters of the class turn its time and speeds
 * into flow, drift and swell, which the shader reads by those names in its values. Drift moves the
 * coordinates first; ripples are then taken there, and they both choose the glow and displace the
 * diffuse texture. Heat scales the result before haze covers it by distance.
 */
import { type BaseTexture, Color3, CustomMaterial, type CustomShader, RegisterClass } from "korvale";
import { cloud } from "./noise.ts";

const customShader: CustomShader = {
	values: {
		flow: "number",
		drift: "number",
		swell: "number",
		fogColor: "color",
		fogDensity: "number",
	},
	textures: { diffuseTexture: "color", noiseTexture: "numbers" },
	glows: true,
	color(context) {
		const { vec2, vec3, vec4, mix, smoothstep, exp } = context.tsl;
		const at = context.uv.add(vec2(context.value("drift"), 0)).toVar();
		const coordinates = vec3(at.mul(6), context.value("flow"));
		// hasTexture is the weight of the blend: 0 keeps the computed cloud, 1 takes the red
		// channel of the texture.
		const ripples = mix(
			cloud(context, coordinates),
			context.sampleTexture("noiseTexture", at.add(vec2(0, context.value("flow").mul(0.1)))).r,
			context.hasTexture("noiseTexture"),
		).toVar();
		const texture = context.sampleTexture("diffuseTexture", at.add(vec2(ripples, ripples.oneMinus()).mul(0.25)));
		const glowing = mix(vec3(0.12, 0.01, 0), vec3(1.2, 0.35, 0.03), smoothstep(0.35, 0.75, ripples));
		const heat = context
			.noise(vec3(at.mul(2), context.value("swell")))
			.mul(0.6)
			.add(0.7);
		const color = mix(glowing, texture.rgb, context.hasTexture("diffuseTexture")).mul(heat);
		// Haze grows with the square of distance times density. Density 0.1 at distance 10 gives
		// 1, so exp(-1) leaves about 37% of the lava; density 0 leaves all of it.
		const far = context.position.sub(context.cameraPosition).length().mul(context.value("fogDensity"));
		return vec4(mix(context.value("fogColor"), color, exp(far.mul(far).negate())), 1);
	},
};

/** A molten surface that flows. Without textures it makes its own. */
export class LavaMaterial extends CustomMaterial {
	static override serializedFields = {
		diffuseTexture: "texture",
		noiseTexture: "texture",
		speed: "value",
		movingSpeed: "value",
		lowFrequencySpeed: "value",
		fogColor: "color3",
		fogDensity: "value",
		unlit: "value",
		disableLighting: "value",
	} as const;

	diffuseTexture: BaseTexture | null = null;
	noiseTexture: BaseTexture | null = null;
	/** How fast it seethes. */
	speed = 1;
	/** How fast all of it moves on. */
	movingSpeed = 1;
	/** How fast its heat comes and goes. */
	lowFrequencySpeed = 1;
	/** Haze that lies over it. */
	fogColor = new Color3(0, 0, 0);
	fogDensity = 0;
	unlit = false;
	disableLighting = false;

	override getClassName(): string {
		return "LavaMaterial";
	}

	override get customShader(): CustomShader {
		return customShader;
	}

	override get isLit(): boolean {
		return !this.unlit && !this.disableLighting;
	}

	get flow(): number {
		return this.time * this.speed * 0.3;
	}

	/**
	 * At time 100 with movingSpeed 1 this is 1, one full width of the texture coordinates.
	 */
	get drift(): number {
		return this.time * this.movingSpeed * 0.01;
	}

	get swell(): number {
		return this.time * this.lowFrequencySpeed * 0.5;
	}
}

RegisterClass("KORVALE.LavaMaterial", LavaMaterial);
