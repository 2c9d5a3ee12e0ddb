// The one shader that all surfaces are drawn with, put together after the surface's shape.

import { MeshPhysicalNodeMaterial, type Node, type NodeBuilder, type PhysicalLightingModel, type Texture } from "three/webgpu";
import { SurfaceLights } from "../lights/surfaceLights.ts";
import { groupRows, sceneRows } from "../parameters.ts";
import { asNode, tsl, type Value } from "../shaderWords.ts";
import { finishColor } from "./finishColor.ts";
import { PhysicalModel, StandardModel } from "./lightingModels.ts";
import { placeInstance } from "./placement.ts";
import type { Slot } from "./slots.ts";
import { showPictures } from "./slotTextures.ts";
import { SurfacePictures } from "./surfacePictures.ts";
import { surfaceRows } from "./surfaceRows.ts";
import { SurfaceShape } from "./surfaceShape.ts";

const { float, vec3, vec4, mix, max } = tsl;

/** What the drawn object brings along for the shader. */
export interface GroupData {
	values: Float32Array;
}

export class SurfaceMaterial extends MeshPhysicalNodeMaterial {
	readonly shape = new SurfaceShape();
	readonly values = surfaceRows.create();
	readonly slotPictures: Partial<Record<Slot, Texture>> = {};
	private _key = "";

	constructor() {
		super();
		this.fog = false;
	}

	/** Takes over a shape; the shader is looked up or built again only when it differs. */
	setShape(shape: SurfaceShape): void {
		if (this._key !== "" && this.shape.equals(shape)) {
			return;
		}
		this.shape.copyFrom(shape);
		this._key = shape.key;
		this.flatShading = shape.has("flat");
		this.lights = shape.has("lit");
		this.lightsNode = new SurfaceLights({
			isPhysical: shape.has("physicalFalloff"),
			hasMask: shape.has("lightMask"),
			shadow: () => null,
		});
		this.needsUpdate = true;
	}

	override customProgramCacheKey(): string {
		return this._key;
	}

	override setupPosition(builder: NodeBuilder): Node {
		tsl.OnObjectUpdate(({ object, material }) => {
			const surface = material as SurfaceMaterial; // this shader draws no other kind
			surfaceRows.show(surface.values);
			groupRows.show((object as { userData: GroupData }).userData.values);
			showPictures(surface.slotPictures);
		});
		placeInstance(builder);
		return asNode(tsl.positionLocal);
	}

	override setupDiffuseColor(builder: NodeBuilder): void {
		const { shape } = this;
		const pictures = new SurfacePictures(shape, builder);
		const color = vec4(surfaceRows.row("color")).toVar();
		if (shape.has("vertexColors")) {
			const vertex = tsl.attribute("color", "vec4");
			color.assign(shape.has("vertexAlpha") ? color.mul(vertex) : vec4(color.rgb.mul(vertex.rgb), color.a));
		}
		const base = pictures.read("base");
		if (base) {
			color.assign(vec4(color.rgb.mul(base.rgb), shape.has("baseAlpha") ? color.a.mul(base.a) : color.a));
		}
		const opacity = pictures.read("opacity");
		if (opacity) {
			color.a.mulAssign(shape.has("opacityFromColor") ? tsl.dot(opacity.rgb, vec3(0.3, 0.59, 0.11)) : opacity.a);
		}
		if (shape.has("alphaTest")) {
			color.a.lessThan(surfaceRows.row("emissive").w).discard();
		}
		tsl.diffuseColor.assign(vec4(color.rgb, color.a.mul(groupRows.row("look").x)));
	}

	override setupVariants(_builder: NodeBuilder): void {
		const surface = surfaceRows.row("surface");
		const specular = surfaceRows.row("specular");
		if (!this.shape.has("physical")) {
			return;
		}
		const metallic = surface.x;
		tsl.metalness.assign(metallic);
		tsl.roughness.assign(max(surface.y, 0.045));
		if (this.shape.has("specularWorkflow")) {
			tsl.specularColor.assign(specular.rgb);
			tsl.specularColorBlended.assign(specular.rgb);
			tsl.diffuseContribution.assign(tsl.diffuseColor.rgb.mul(max(max(specular.r, specular.g), specular.b).oneMinus()));
		} else {
			tsl.specularColor.assign(specular.rgb.mul(surface.z.mul(0.04)));
			tsl.specularColorBlended.assign(mix(tsl.specularColor, tsl.diffuseColor.rgb, metallic));
			tsl.diffuseContribution.assign(tsl.diffuseColor.rgb.mul(metallic.oneMinus()));
		}
		tsl.specularF90.assign(float(1));
	}

	override setupLightingModel(): PhysicalLightingModel {
		// The library only asks for what every lighting model has.
		return this.shape.has("physical") ? new PhysicalModel(this.shape) : (new StandardModel() as unknown as PhysicalLightingModel);
	}

	override setupEnvironment(): null {
		return null;
	}

	override setupLighting(builder: NodeBuilder): Node {
		const light = this.shape.has("lit")
			? (super.setupLighting(builder) as unknown as Value) // the library's type of the same node
			: tsl.diffuseColor.rgb;
		return asNode(light.add(surfaceRows.row("emissive").rgb));
	}

	override setupOutput(_builder: NodeBuilder, output: Node): Node {
		return asNode(finishColor(output as unknown as Value, this.shape, sceneRows, groupRows));
	}
}
