import { BackSide, DoubleSide, type Node, type NodeBuilder, NodeMaterial } from "three/webgpu";
import { Rows } from "../parameters.ts";
import { asNode, tsl } from "../shaderWords.ts";
import { deform } from "../surface/deformation.ts";
import { placeInstance } from "../surface/placement.ts";
import { surfaceColor } from "../surface/surfaceColor.ts";
import type { GroupData, SurfaceMaterial } from "../surface/surfaceMaterial.ts";
import { SurfacePictures } from "../surface/surfacePictures.ts";
import type { SurfaceFlag } from "../surface/surfaceShape.ts";

/** What the map being drawn asks of everything that casts shadows. */
export const casterRows = new Rows(
	[
		/** The bit of this light in the instances' entries; 1 when see-through surfaces cast thinner shadows. */
		"map",
	],
	() => tsl.int(0),
);

const shapeFlags: readonly SurfaceFlag[] = ["skinned", "manyBones", "morphed"];

/** Draws how far surfaces are from a light, and nothing else. */
export class CasterMaterial extends NodeMaterial {
	private readonly surface: SurfaceMaterial;
	private readonly _key: string;

	constructor(surface: SurfaceMaterial, onlyBackFaces: boolean) {
		super();
		this.surface = surface;
		this.side = onlyBackFaces ? BackSide : DoubleSide;
		this.colorWrite = false;
		this.lights = false;
		const { shape } = surface;
		// Most surfaces cast the same kind of shadow, whatever they look like.
		this._key = this.hasHoles ? `holes ${shape.key}` : `solid ${shapeFlags.map((flag) => shape.has(flag)).join()}`;
		// Its values come with each object, which the library only expects of materials that hold a node.
		this.maskNode = asNode(tsl.bool(true));
	}

	private get hasHoles(): boolean {
		return this.surface.shape.has("alphaTest") || this.surface.shape.has("blended");
	}

	override customProgramCacheKey(): string {
		return this._key;
	}

	override setupPosition(builder: NodeBuilder): Node {
		tsl.OnObjectUpdate(({ object, material }) => {
			(material as CasterMaterial).surface.show((object as { userData: GroupData }).userData); // draws no other kind
		});
		deform(this.surface.shape, builder);
		placeInstance(builder);
		// Instances that cast no shadow of this light shrink to a point.
		const bits = tsl.attribute("entries", "vec4").x;
		const isCasting = bits.div(casterRows.row("map").x).floor().mod(2).greaterThan(0.5);
		tsl.positionLocal.assign(isCasting.select(tsl.positionLocal, tsl.vec3(0)));
		return asNode(tsl.positionLocal);
	}

	override setupDiffuseColor(builder: NodeBuilder): void {
		if (this.hasHoles) {
			const color = surfaceColor(this.surface.shape, new SurfacePictures(this.surface.shape, builder)).toVar();
			// Fewer points of a see-through surface stop the light; smoothing turns them into a thinner shadow.
			const pattern = tsl.dot(tsl.screenCoordinate.xy, tsl.vec2(0.06711056, 0.00583715)).fract().mul(52.9829189).fract();
			const isThin = casterRows.row("map").y.greaterThan(0.5);
			isThin.and(color.a.lessThan(pattern)).discard();
			color.a.lessThan(0.02).discard();
		}
		tsl.diffuseColor.assign(tsl.vec4(0, 0, 0, 1));
	}
}
