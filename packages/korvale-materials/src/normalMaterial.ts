import { type BaseTexture, Color3, PaintedMaterial, type Painting, RegisterClass } from "korvale";

const painting: Painting = {
	values: { diffuseColor: "color" },
	textures: { diffuseTexture: "color" },
	paint(brush) {
		const { vec3, vec4 } = brush.words;
		const direction = brush.normal.mul(0.5).add(0.5);
		const picture = brush.picture("diffuseTexture");
		// The directions are shades as screens show them.
		return vec4(direction.pow(vec3(2.2)).mul(picture.rgb).mul(brush.value("diffuseColor")), 1);
	},
};

/** Shows in which direction each part of a surface looks. */
export class NormalMaterial extends PaintedMaterial {
	static override serializedFields = { diffuseColor: "color3", diffuseTexture: "texture" } as const;

	diffuseColor = new Color3(1, 1, 1);
	diffuseTexture: BaseTexture | null = null;

	override getClassName(): string {
		return "NormalMaterial";
	}

	override get painting(): Painting {
		return painting;
	}
}

RegisterClass("KORVALE.NormalMaterial", NormalMaterial);
