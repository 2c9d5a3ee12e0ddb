/*
 * Shades a surface in bands. The lit colour is reduced to its brightness, rounded to one of a few
 * levels, and then multiplied by texture and diffuse colour. The shader reads its values from
 * properties of the same name, so the steps getter turns computeHighLevel into a number.
 */
import { type BaseTexture, Color3, CustomMaterial, type CustomShader, RegisterClass } from "korvale";

const customShader: CustomShader = {
	values: { diffuseColor: "color", steps: "number" },
	textures: { diffuseTexture: "color" },
	// Light comes back from white, and gets its colour once it stands in steps.
	color: (context) => context.tsl.vec4(1, 1, 1, context.sampleTexture("diffuseTexture").a),
	output(light, context) {
		const { max, dot, vec3 } = context.tsl;
		// Black light would otherwise divide by zero below.
		const brightness = max(dot(light, vec3(0.2126, 0.7152, 0.0722)), 0.0001).toVar();
		const steps = context.value("steps");
		// With 5 steps, brightness 0.45 gives 2.25 + 0.5, floored to 2, so level 0.4; 0.05 falls
		// to 0 and is lifted to 0.08.
		const level = brightness.min(1).mul(steps).add(0.5).floor().div(steps).max(0.08);
		return light.div(brightness).mul(level).mul(context.sampleTexture("diffuseTexture").rgb).mul(context.value("diffuseColor"));
	},
};

/** Light in a few even steps, as in cartoons (cel shading). */
export class CellMaterial extends CustomMaterial {
	static override serializedFields = {
		diffuseColor: "color3",
		diffuseTexture: "texture",
		computeHighLevel: "value",
		disableLighting: "value",
	} as const;

	diffuseColor = new Color3(1, 1, 1);
	diffuseTexture: BaseTexture | null = null;
	/** More steps. */
	computeHighLevel = true;
	disableLighting = false;

	override getClassName(): string {
		return "CellMaterial";
	}

	override get customShader(): CustomShader {
		return customShader;
	}

	override get isLit(): boolean {
		return !this.disableLighting;
	}

	get steps(): number {
		return this.computeHighLevel ? 5 : 2;
	}
}

RegisterClass("KORVALE.CellMaterial", CellMaterial);
