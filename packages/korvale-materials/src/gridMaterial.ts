import { Color3, CustomMaterial, type CustomShader, RegisterClass, type ShaderContext, type ShaderNode, Vector3 } from "korvale";

/** How much of a pixel lies on a line, for lines at each whole number; one value for each of the three directions. */
function lines({ tsl: { vec3, fwidth, max } }: ShaderContext, at: ShaderNode): ShaderNode {
	const pixel = max(fwidth(at), 0.00001).toVar();
	const distance = at.sub(0.5).fract().sub(0.5).abs().div(pixel);
	// Lines that stand closer than pixels would flicker: they fade.
	return vec3(1.5)
		.sub(distance)
		.clamp(0, 1)
		.mul(vec3(1).sub(pixel.mul(1.5)).clamp(0, 1));
}

const customShader: CustomShader = {
	values: {
		gridOffset: "vector3",
		gridRatio: "number",
		majorUnitFrequency: "number",
		minorUnitVisibility: "number",
		gridVisibility: "number",
		opacity: "number",
		isPremultiplied: "number",
		mainColor: "color",
		lineColor: "color",
	},
	textures: {},
	color(context) {
		const { vec4, max, mix } = context.tsl;
		const at = context.localPosition
			.sub(context.value("gridOffset"))
			.div(max(context.value("gridRatio"), 0.001))
			.toVar();
		const major = at.div(max(context.value("majorUnitFrequency"), 1).add(0.5).floor()).toVar();
		const visible = max(lines(context, major), lines(context, at).mul(context.value("minorUnitVisibility")));
		// A face that looks along a direction has no lines across it: it would be one line as a whole.
		const shown = visible.mul(context.localNormal.abs().lessThan(0.99).select(1, 0)).toVar();
		const line = max(max(shown.x, shown.y), shown.z).mul(context.value("gridVisibility")).toVar();
		const alpha = mix(context.value("opacity"), 1, line).toVar();
		const color = mix(context.value("mainColor"), context.value("lineColor"), line);
		return vec4(color.mul(mix(1, alpha, context.value("isPremultiplied"))), alpha);
	},
};

/** Lines at even distances, with a bold one at every so many. */
export class GridMaterial extends CustomMaterial {
	static override serializedFields = {
		gridOffset: "vector3",
		gridRatio: "value",
		majorUnitFrequency: "value",
		minorUnitVisibility: "value",
		gridVisibility: "value",
		opacity: "value",
		preMultiplyAlpha: "value",
		mainColor: "color3",
		lineColor: "color3",
	} as const;

	gridOffset = new Vector3(0, 0, 0);
	/** Distance of the lines, in the units of the mesh. */
	gridRatio = 1;
	majorUnitFrequency = 10;
	minorUnitVisibility = 0.33;
	gridVisibility = 1;
	/** Of what lies between the lines. */
	opacity = 1;
	preMultiplyAlpha = false;
	mainColor = new Color3(0, 0, 0);
	lineColor = new Color3(0, 0.5, 0.5);

	override getClassName(): string {
		return "GridMaterial";
	}

	override get customShader(): CustomShader {
		return customShader;
	}

	get isPremultiplied(): number {
		return this.preMultiplyAlpha ? 1 : 0;
	}

	override needAlphaBlending(): boolean {
		return super.needAlphaBlending() || (this.transparencyMode === null && this.opacity < 1);
	}
}

RegisterClass("KORVALE.GridMaterial", GridMaterial);
