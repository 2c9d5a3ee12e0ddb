import { CustomMaterial, type CustomShader, RegisterClass, type ShaderContext, type ShaderNode, Vector3 } from "korvale";

/** Optical depth of the atmosphere towards a height above the horizon, relative to straight up. */
const thickness = ({ tsl: { max } }: ShaderContext, height: ShaderNode): ShaderNode => max(height, 0).add(0.06).reciprocal();

const customShader: CustomShader = {
	values: {
		sunDirection: "vector3",
		luminance: "number",
		turbidity: "number",
		rayleigh: "number",
		mieCoefficient: "number",
		mieDirectionalG: "number",
		grain: "number",
	},
	textures: {},
	color(context) {
		const { vec3, vec4, vec2, exp, max, mix, dot, smoothstep, screenCoordinate } = context.tsl;
		const view = context.viewDirection.negate().toVar();
		const sun = context.value("sunDirection").toVar();
		const facing = dot(view, sun).toVar();
		// Extinction by air (Rayleigh) and haze (Mie): blue most of all.
		const rayleigh = vec3(0.049, 0.113, 0.278)
			.mul(max(context.value("rayleigh"), -0.22).add(0.22))
			.toVar();
		const haze = max(context.value("turbidity").mul(context.value("mieCoefficient").add(0.1)).mul(0.05), 0).toVar();
		const sum = rayleigh.add(haze).add(0.0001).toVar();
		const sunlight = exp(sum.mul(thickness(context, sun.y)).negate()).toVar();
		const day = smoothstep(-0.12, 0.1, sun.y);
		const scattered = exp(sum.mul(thickness(context, view.y)).negate())
			.oneMinus()
			.toVar();
		// Air scatters light to all sides, haze mostly forwards.
		const g = context.value("mieDirectionalG").clamp(0, 0.99);
		const forward = g
			.mul(g)
			.oneMinus()
			.div(max(g.mul(g).add(1).sub(g.mul(facing).mul(2)), 0.0001).pow(1.5))
			.mul(0.35);
		const spread = facing.mul(facing).add(1).mul(0.75);
		const glow = rayleigh
			.mul(spread)
			.add(vec3(haze.mul(forward)))
			.div(sum);
		const disc = smoothstep(0.9994, 0.9997, facing).mul(view.y.greaterThan(0).select(1, 0));
		const light = scattered
			.mul(glow)
			.mul(mix(sunlight, vec3(1), 0.35))
			.mul(1.6)
			.add(sunlight.mul(disc).mul(20))
			.mul(day)
			.add(vec3(0.001, 0.0015, 0.004));
		const shown = exp(light.mul(context.value("luminance")).negate()).oneMinus();
		const grain = dot(screenCoordinate.xy, vec2(12.9898, 78.233)).sin().mul(43758.5453).fract().sub(0.5);
		return vec4(max(shown.add(grain.mul(context.value("grain"))), 0), 1);
	},
};

/** The sky at any time of the day, for a box or sphere around the scene. */
export class SkyMaterial extends CustomMaterial {
	static override serializedFields = {
		inclination: "value",
		azimuth: "value",
		luminance: "value",
		turbidity: "value",
		rayleigh: "value",
		mieCoefficient: "value",
		mieDirectionalG: "value",
		useSunPosition: "value",
		sunPosition: "vector3",
		dithering: "value",
	} as const;

	/** How low the sun stands: 0 at noon, half at the horizon on either side. */
	inclination = 0.4;
	/** Where on the horizon it would set, as a share of the full circle. */
	azimuth = 0.25;
	luminance = 1;
	turbidity = 10;
	rayleigh = 2;
	mieCoefficient = 0.005;
	mieDirectionalG = 0.8;
	/** Overrides inclination and azimuth. */
	useSunPosition = false;
	sunPosition = new Vector3(0, 100, 0);
	dithering = false;
	/** It lies behind all fog. */
	override fogEnabled = false;

	override getClassName(): string {
		return "SkyMaterial";
	}

	override get customShader(): CustomShader {
		return customShader;
	}

	get sunDirection(): Vector3 {
		if (this.useSunPosition) {
			return this.sunPosition.clone().normalize();
		}
		const [low, angle] = [this.inclination * Math.PI, this.azimuth * 2 * Math.PI];
		return new Vector3(Math.sin(low) * Math.cos(angle), Math.cos(low), Math.sin(low) * Math.sin(angle));
	}

	get grain(): number {
		return this.dithering ? 1 / 255 : 0;
	}
}

RegisterClass("KORVALE.SkyMaterial", SkyMaterial);
