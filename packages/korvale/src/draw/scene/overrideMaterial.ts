import { DoubleSide, type Node, type NodeBuilder, NodeMaterial } from "three/webgpu";
import { deform } from "../surface/deformation.ts";
import { transformInstance } from "../surface/instanceTransform.ts";
import type { SurfaceFlag } from "../surface/shaderVariant.ts";
import type { Slot } from "../surface/slots.ts";
import type { GroupData, SurfaceMaterial } from "../surface/surfaceMaterial.ts";
import { SurfaceTextures } from "../surface/surfaceTextures.ts";
import { asNode, tsl } from "../tsl.ts";
import { Rows } from "../valueTable.ts";

/** Values for everything that is drawn in one pass. */
export const overrideRows = new Rows(
	[
		/** 1 when transparent surfaces are dithered. */
		"dithering",
	],
	() => tsl.int(0),
);

const deformationFlags: readonly SurfaceFlag[] = ["skinned", "manyBones", "morphed"];

/**
 * Everything else that decides where a surface has holes. Lighting is excluded, so that these shaders stay the same when lights
 * are added.
 */
const holeFlags: readonly SurfaceFlag[] = [
	"alphaTest",
	"blended",
	"baseAlpha",
	"opacityFromColor",
	"vertexColors",
	"lines",
	"flat",
	"parallax",
	"parallaxOcclusion",
];
const holeSlots: readonly Slot[] = ["base", "opacity", "detail", "bump", "refraction"];

/**
 * Draws the silhouettes of a group's members, in white, whatever they look like. Cut-out parts stay out. Its fields begin
 * with "_" for the same reason as those of `SurfaceMaterial`.
 */
export class OverrideMaterial extends NodeMaterial {
	protected readonly _surface: SurfaceMaterial;
	private readonly _key: string;
	private readonly _isGlass: boolean;

	/** With `passesLight`, glass has holes, too. */
	constructor(surface: SurfaceMaterial, { passesLight = false } = {}) {
		super();
		this._surface = surface;
		this._isGlass = passesLight && surface.variant.has("refraction");
		this.side = DoubleSide;
		this.lights = false;
		const { variant } = surface;
		// Most surfaces need the same shader here.
		const deformation = deformationFlags.map((flag) => variant.has(flag));
		const holes = this.hasHoles ? [...holeFlags.map((flag) => variant.has(flag)), ...holeSlots.map((slot) => variant.useOf(slot))] : [];
		const custom = surface.hasCustomSilhouette ? surface.customProgramCacheKey() : "";
		this._key = [...deformation, this._isGlass, ...holes, custom].join();
		// Its values come with each object, which three.js only expects of materials that hold a node.
		this.maskNode = asNode(tsl.bool(true));
	}

	private get hasHoles(): boolean {
		return this._isGlass || this._surface.hasHoles;
	}

	override customProgramCacheKey(): string {
		return this._key;
	}

	override setupPosition(builder: NodeBuilder): Node {
		tsl.OnObjectUpdate(({ object, material }) => {
			(material as OverrideMaterial)._surface.bind((object as { userData: GroupData }).userData); // draws no other kind
		});
		deform(this._surface.variant, builder);
		transformInstance(builder);
		this._surface.moveVertices(builder);
		return asNode(tsl.positionLocal);
	}

	override setupDiffuseColor(builder: NodeBuilder): void {
		if (this.hasHoles) {
			const textures = new SurfaceTextures(this._surface.variant, builder);
			const color = this._surface.readColor(textures, builder).toVar();
			if (this._isGlass) {
				const strength = textures.row("tint").w.mul(textures.read("refraction")?.r ?? 1);
				color.a.mulAssign(strength.clamp(0, 1).oneMinus());
			}
			// Only some of the pixels of a transparent surface stop the light, and filtering turns them into a lighter shadow.
			const pattern = tsl.dot(tsl.screenCoordinate.xy, tsl.vec2(0.06711056, 0.00583715)).fract().mul(52.9829189).fract();
			const isDithered = overrideRows.row("dithering").x.greaterThan(0.5);
			isDithered.and(color.a.lessThan(pattern)).discard();
			color.a.lessThan(0.02).discard();
		}
		tsl.diffuseColor.assign(tsl.vec4(1, 1, 1, 1));
	}
}
