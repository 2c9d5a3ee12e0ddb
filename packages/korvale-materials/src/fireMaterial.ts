/*
 * Draws moving flames whose shape comes from cloud noise that shifts as time goes on. The rise
 * getter turns time and speed into one number, which moves both the distortion lookups and the
 * noise. Own colours and opacity are mixed with those of the textures, by whether a texture is
 * there.
 */
import { type BaseTexture, CustomMaterial, type CustomShader, RegisterClass } from "korvale";
import { cloud } from "./noise.ts";

const customShader: CustomShader = {
	values: { rise: "number" },
	textures: { diffuseTexture: "color", distortionTexture: "normalMap", opacityTexture: "numbers" },
	glows: true,
	color(context) {
		const { vec2, vec3, vec4, mix, smoothstep } = context.tsl;
		const { uv } = context;
		const rise = context.value("rise");
		// Two copies that rise at different speeds never repeat as a whole.
		const push = (speed: number, size: number) =>
			context.sampleTexture("distortionTexture", uv.mul(size).sub(vec2(0, rise.mul(speed)))).xy.sub(0.502);
		// The sway grows with height: its factor is 0.05 where uv.y is 0 and 0.25 where it is 1.
		const lean = push(1, 1).add(push(1.7, 2.3)).mul(uv.y.mul(0.2).add(0.05)).toVar();
		const flame = cloud(
			context,
			vec3(
				uv
					.add(lean)
					.mul(vec2(5, 3))
					.sub(vec2(0, rise.mul(2))),
				rise,
			),
		).toVar();
		// Adds 0.25 to the noise at uv.y 0 and takes 0.55 away at uv.y 1, so flames thin out
		// upwards.
		const body = flame.add(uv.y.oneMinus().mul(0.8)).sub(0.55).toVar();
		const own = mix(vec3(0.9, 0.08, 0), vec3(1.2, 0.75, 0.2), smoothstep(0.1, 0.6, body));
		const texture = context.sampleTexture("diffuseTexture", uv.add(lean));
		const color = mix(own, texture.rgb, context.hasTexture("diffuseTexture"));
		const opacity = mix(
			smoothstep(0, 0.3, body),
			context.sampleTexture("opacityTexture", uv.add(lean)).r,
			context.hasTexture("opacityTexture"),
		);
		return vec4(color, opacity.mul(mix(1, texture.a, context.hasTexture("diffuseTexture"))));
	},
};

/** Flames that rise over a surface. Without textures it makes its own. */
export class FireMaterial extends CustomMaterial {
	static override serializedFields = {
		diffuseTexture: "texture",
		distortionTexture: "texture",
		opacityTexture: "texture",
		speed: "value",
	} as const;

	diffuseTexture: BaseTexture | null = null;
	distortionTexture: BaseTexture | null = null;
	opacityTexture: BaseTexture | null = null;
	speed = 1;

	override getClassName(): string {
		return "FireMaterial";
	}

	override get customShader(): CustomShader {
		return customShader;
	}

	get rise(): number {
		return this.time * this.speed * 0.5;
	}

	override needAlphaBlending(): boolean {
		// Flames have soft edges, so they blend unless a transparency mode was set.
		return this.transparencyMode === null || super.needAlphaBlending();
	}
}

RegisterClass("KORVALE.FireMaterial", FireMaterial);
