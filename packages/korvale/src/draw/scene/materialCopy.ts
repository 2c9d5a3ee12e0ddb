import { BackSide, DoubleSide, FrontSide } from "three/webgpu";
import type { Material, PBRMaterial, StandardMaterial } from "../../materials/index.ts";
import { readPbr } from "../surface/readPbr.ts";
import { readStandard } from "../surface/readStandard.ts";
import { SurfaceMaterial } from "../surface/surfaceMaterial.ts";
import { SurfaceShape } from "../surface/surfaceShape.ts";

/** What a mesh adds to its material, as far as the shader must know. */
export interface MeshTraits {
	hasColors: boolean;
	isFlat: boolean;
	isTransparent: boolean;
	hasOverlay: boolean;
}

function traitKey(traits: MeshTraits): number {
	return (traits.hasColors ? 1 : 0) | (traits.isFlat ? 2 : 0) | (traits.isTransparent ? 4 : 0) | (traits.hasOverlay ? 8 : 0);
}

interface Variant {
	traits: MeshTraits;
	surface: SurfaceMaterial;
}

/** A material of the scene as the graphics card knows it: one block of values, and a shader for each kind of mesh. */
export class MaterialCopy {
	readonly material: Material;
	private readonly variants = new Map<number, Variant>();
	private readonly shape = new SurfaceShape();

	constructor(material: Material) {
		this.material = material;
	}

	surfaceFor(traits: MeshTraits): SurfaceMaterial {
		const key = traitKey(traits);
		let variant = this.variants.get(key);
		if (!variant) {
			variant = { traits, surface: new SurfaceMaterial() };
			this.variants.set(key, variant);
			this.updateVariant(variant);
		}
		return variant.surface;
	}

	update(): void {
		for (const variant of this.variants.values()) {
			this.updateVariant(variant);
		}
	}

	private updateVariant({ surface, traits }: Variant): void {
		const { material, shape } = this;
		shape.clear();
		switch (material.getClassName()) {
			case "PBRMaterial":
				readPbr(material as PBRMaterial, shape, surface.values); // told by its class name
				break;
			default:
				readStandard(material as StandardMaterial, shape, surface.values); // told by its class name
		}
		shape.set("vertexColors", traits.hasColors);
		shape.set("flat", traits.isFlat);
		shape.set("overlay", traits.hasOverlay);
		surface.setShape(shape);
		surface.side = material.backFaceCulling ? FrontSide : DoubleSide;
		surface.transparent = traits.isTransparent;
		surface.depthWrite = !traits.isTransparent && !material.disableDepthWrite;
		void BackSide;
	}

	dispose(): void {
		for (const { surface } of this.variants.values()) {
			surface.dispose();
		}
		this.variants.clear();
	}
}
