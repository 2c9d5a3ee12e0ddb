import { type BaseTexture, type Brush, Color3, PaintedMaterial, type Painting, type PaintValue, RegisterClass } from "korvale";

/** How much the picture of each direction counts. */
function shares({ words: { vec3, dot }, meshNormal }: Brush): PaintValue {
	const facing = meshNormal.abs().pow(vec3(4)).toVar();
	return facing.div(dot(facing, vec3(1)).max(0.0001)).toVar();
}

const painting: Painting = {
	values: { diffuseColor: "color", tileSize: "number" },
	textures: {
		diffuseTextureX: "color",
		diffuseTextureY: "color",
		diffuseTextureZ: "color",
		normalTextureX: "bumps",
		normalTextureY: "bumps",
		normalTextureZ: "bumps",
	},
	paint(brush) {
		const share = shares(brush);
		const at = place(brush);
		const color = brush
			.picture("diffuseTextureX", at.yz)
			.mul(share.x)
			.add(brush.picture("diffuseTextureY", at.xz).mul(share.y), brush.picture("diffuseTextureZ", at.xy).mul(share.z));
		return brush.words.vec4(color.rgb.mul(brush.value("diffuseColor")), color.a);
	},
	bend(brush) {
		const { vec3 } = brush.words;
		const share = shares(brush);
		const at = place(brush);
		const slope = (name: string, coordinates: PaintValue) => brush.picture(name, coordinates).xy.sub(0.502).mul(2);
		const [x, y, z] = [slope("normalTextureX", at.yz), slope("normalTextureY", at.xz), slope("normalTextureZ", at.xy)];
		const lean = vec3(0, x.x, x.y)
			.mul(share.x)
			.add(vec3(y.x, 0, y.y).mul(share.y), vec3(z.x, z.y, 0).mul(share.z));
		return brush.normal.add(brush.turn(lean)).normalize();
	},
};

const place = (brush: Brush) => brush.meshPosition.div(brush.value("tileSize").max(0.0001)).toVar();

/** Lays pictures on a mesh from three sides: it needs no texture coordinates. */
export class TriPlanarMaterial extends PaintedMaterial {
	static override serializedFields = {
		diffuseColor: "color3",
		tileSize: "value",
		diffuseTextureX: "texture",
		diffuseTextureY: "texture",
		diffuseTextureZ: "texture",
		normalTextureX: "texture",
		normalTextureY: "texture",
		normalTextureZ: "texture",
		disableLighting: "value",
	} as const;

	diffuseColor = new Color3(1, 1, 1);
	/** Width of a picture on the mesh, in its units. */
	tileSize = 1;
	diffuseTextureX: BaseTexture | null = null;
	diffuseTextureY: BaseTexture | null = null;
	diffuseTextureZ: BaseTexture | null = null;
	normalTextureX: BaseTexture | null = null;
	normalTextureY: BaseTexture | null = null;
	normalTextureZ: BaseTexture | null = null;
	disableLighting = false;

	override getClassName(): string {
		return "TriPlanarMaterial";
	}

	override get painting(): Painting {
		return painting;
	}

	override get isLit(): boolean {
		return !this.disableLighting;
	}
}

RegisterClass("KORVALE.TriPlanarMaterial", TriPlanarMaterial);
