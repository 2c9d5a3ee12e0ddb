import { Color3, CustomMaterial, type CustomShader, RegisterClass } from "korvale";

const customShader: CustomShader = {
	values: {
		topColor: "color",
		bottomColor: "color",
		topColorAlpha: "number",
		bottomColorAlpha: "number",
		scale: "number",
		offset: "number",
		smoothness: "number",
	},
	textures: {},
	color(context) {
		const { vec4, mix, max, smoothstep } = context.tsl;
		// As seen from the middle of the mesh, whatever its size.
		const height = context.localPosition.normalize().y.mul(context.value("scale")).add(context.value("offset"));
		const half = max(context.value("smoothness"), 0.001);
		const share = smoothstep(half.negate(), half, height);
		const bottom = vec4(context.value("bottomColor"), context.value("bottomColorAlpha"));
		return mix(bottom, vec4(context.value("topColor"), context.value("topColorAlpha")), share);
	},
};

/** From one colour at the top of a mesh to another one at its bottom. */
export class GradientMaterial extends CustomMaterial {
	static override serializedFields = {
		topColor: "color3",
		bottomColor: "color3",
		topColorAlpha: "value",
		bottomColorAlpha: "value",
		scale: "value",
		offset: "value",
		smoothness: "value",
		disableLighting: "value",
	} as const;

	topColor = new Color3(1, 0, 0);
	bottomColor = new Color3(0, 0, 1);
	topColorAlpha = 1;
	bottomColorAlpha = 1;
	scale = 1;
	offset = 0;
	/** How far above and below the middle the colours blend. */
	smoothness = 1;
	disableLighting = false;

	override getClassName(): string {
		return "GradientMaterial";
	}

	override get customShader(): CustomShader {
		return customShader;
	}

	override get isLit(): boolean {
		return !this.disableLighting;
	}

	override needAlphaBlending(): boolean {
		return super.needAlphaBlending() || (this.transparencyMode === null && Math.min(this.topColorAlpha, this.bottomColorAlpha) < 1);
	}
}

RegisterClass("KORVALE.GradientMaterial", GradientMaterial);
