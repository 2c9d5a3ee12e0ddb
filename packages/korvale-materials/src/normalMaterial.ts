/*
 * Colours a surface by its normal, tinted by a texture and a colour that the shader reads through
 * the names in its values and textures.
 */
import { type BaseTexture, Color3, CustomMaterial, type CustomShader, RegisterClass } from "korvale";

const customShader: CustomShader = {
	values: { diffuseColor: "color" },
	textures: { diffuseTexture: "color" },
	color(context) {
		const { vec3, vec4 } = context.tsl;
		// Moves each component from -1..1 to 0..1, so that the power below gets no negative base:
		// -1 becomes 0, and 0 becomes 0.5.
		const direction = context.normal.mul(0.5).add(0.5);
		const texture = context.sampleTexture("diffuseTexture");
		// The directions are sRGB values.
		return vec4(direction.pow(vec3(2.2)).mul(texture.rgb).mul(context.value("diffuseColor")), 1);
	},
};

/** Shows the normals of a surface as colours. */
export class NormalMaterial extends CustomMaterial {
	static override serializedFields = { diffuseColor: "color3", diffuseTexture: "texture" } as const;

	diffuseColor = new Color3(1, 1, 1);
	diffuseTexture: BaseTexture | null = null;

	override getClassName(): string {
		return "NormalMaterial";
	}

	override get customShader(): CustomShader {
		return customShader;
	}
}

RegisterClass("KORVALE.NormalMaterial", NormalMaterial);
