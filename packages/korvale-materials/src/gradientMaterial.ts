import { Color3, PaintedMaterial, type Painting, RegisterClass } from "korvale";

const painting: Painting = {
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
	paint(brush) {
		const { vec4, mix, max, smoothstep } = brush.words;
		// As seen from the middle of the mesh, whatever its size.
		const height = brush.meshPosition.normalize().y.mul(brush.value("scale")).add(brush.value("offset"));
		const half = max(brush.value("smoothness"), 0.001);
		const share = smoothstep(half.negate(), half, height);
		const bottom = vec4(brush.value("bottomColor"), brush.value("bottomColorAlpha"));
		return mix(bottom, vec4(brush.value("topColor"), brush.value("topColorAlpha")), share);
	},
};

/** From one colour at the top of a mesh to another one at its bottom. */
export class GradientMaterial extends PaintedMaterial {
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

	override get painting(): Painting {
		return painting;
	}

	override get isLit(): boolean {
		return !this.disableLighting;
	}

	override needAlphaBlending(): boolean {
		return super.needAlphaBlending() || (this.transparencyMode === null && Math.min(this.topColorAlpha, this.bottomColorAlpha) < 1);
	}
}

RegisterClass("KORVALE.GradientMaterial", GradientMaterial);
