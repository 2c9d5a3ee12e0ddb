/*
 * Lays textures on a mesh along its three local axes and blends them by where the surface faces.
 * Colour and normal both start from the same shares and coordinates, so bumps stay aligned with
 * the picture they belong to. Since position and normal are local, the pattern sticks to the mesh
 * when it moves.
 */
import { type BaseTexture, Color3, CustomMaterial, type CustomShader, RegisterClass, type ShaderContext, type ShaderNode } from "korvale";

/** Blend weight of each direction's texture. */
function shares({ tsl: { vec3, dot }, localNormal }: ShaderContext): ShaderNode {
	// The fourth power narrows the transitions: a normal of (0.6, 0.8, 0) gives 0.13 and 0.41, so
	// shares of about 0.24 and 0.76.
	const facing = localNormal.abs().pow(vec3(4)).toVar();
	// Dividing by the sum makes the shares add up to 1, which keeps brightness even. The lower
	// limit avoids a division by zero.
	return facing.div(dot(facing, vec3(1)).max(0.0001)).toVar();
}

const customShader: CustomShader = {
	values: { diffuseColor: "color", tileSize: "number" },
	textures: {
		diffuseTextureX: "color",
		diffuseTextureY: "color",
		diffuseTextureZ: "color",
		normalTextureX: "normalMap",
		normalTextureY: "normalMap",
		normalTextureZ: "normalMap",
	},
	color(context) {
		const share = shares(context);
		const at = coordinates(context);
		const color = context
			.sampleTexture("diffuseTextureX", at.yz)
			.mul(share.x)
			.add(context.sampleTexture("diffuseTextureY", at.xz).mul(share.y), context.sampleTexture("diffuseTextureZ", at.xy).mul(share.z));
		return context.tsl.vec4(color.rgb.mul(context.value("diffuseColor")), color.a);
	},
	normal(context) {
		const { vec3 } = context.tsl;
		const share = shares(context);
		const at = coordinates(context);
		// A stored 0.502 means no slope. The parameter hides the function of the same name inside
		// this line.
		const slope = (name: string, coordinates: ShaderNode) => context.sampleTexture(name, coordinates).xy.sub(0.502).mul(2);
		const [x, y, z] = [slope("normalTextureX", at.yz), slope("normalTextureY", at.xz), slope("normalTextureZ", at.xy)];
		// Each slope goes to the two axes its texture was read along, at.yz to y and z for
		// instance, and the axis of projection gets 0.
		const lean = vec3(0, x.x, x.y)
			.mul(share.x)
			.add(vec3(y.x, 0, y.y).mul(share.y), vec3(z.x, z.y, 0).mul(share.z));
		// The lean is in local space and has to be transformed before it is added, or bumps
		// wouldn't turn with the mesh.
		return context.normal.add(context.transformDirection(lean)).normalize();
	},
};

/**
 * With tileSize 2, a position of 3 becomes 1.5 textures. The limit keeps a size of 0 from dividing
 * by zero.
 */
const coordinates = (context: ShaderContext) => context.localPosition.div(context.value("tileSize").max(0.0001)).toVar();

/** Projects textures onto a mesh from three sides: it needs no texture coordinates. */
export class TriPlanarMaterial extends CustomMaterial {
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
	/** Width of a texture on the mesh, in its units. */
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

	override get customShader(): CustomShader {
		return customShader;
	}

	override get isLit(): boolean {
		return !this.disableLighting;
	}
}

RegisterClass("KORVALE.TriPlanarMaterial", TriPlanarMaterial);
