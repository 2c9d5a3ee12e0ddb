import { DoubleSide, FrontSide } from "three/webgpu";
import type { Material, PBRMaterial, StandardMaterial } from "../../materials/index.ts";
import { isPremultiplied, setBlending } from "../surface/blending.ts";
import { readPbr } from "../surface/readPbr.ts";
import { readStandard } from "../surface/readStandard.ts";
import { SurfaceMaterial } from "../surface/surfaceMaterial.ts";
import type { SurfaceReader } from "../surface/surfaceReader.ts";
import type { SurfaceFlag } from "../surface/surfaceShape.ts";

/** What a mesh adds to its material, as far as the shader must know. */
export const meshTraits = [
	"vertexColors",
	"flat",
	"blended",
	"overlay",
	"lines",
	"skinned",
	"manyBones",
	"morphed",
	"edges",
] as const satisfies SurfaceFlag[];

export type MeshTrait = (typeof meshTraits)[number];

/** Traits as bits, in the order of `meshTraits`. */
export function traitBit(trait: MeshTrait): number {
	return 1 << meshTraits.indexOf(trait);
}

/** A material of the scene as the graphics card knows it: one surface for each kind of mesh that it is on. */
export class MaterialCopy {
	readonly material: Material;
	/** Groups that draw with it. */
	users = 0;
	/** It is see-through, so that its meshes are drawn one by one, the farthest first. */
	isBlended = false;
	private readonly surfaces = new Map<number, SurfaceMaterial>();

	constructor(material: Material) {
		this.material = material;
		this.updateState();
	}

	updateState(): void {
		this.isBlended = this.material.needAlphaBlending();
	}

	surfaceFor(traits: number, reader: SurfaceReader): SurfaceMaterial {
		let surface = this.surfaces.get(traits);
		if (!surface) {
			surface = new SurfaceMaterial();
			this.surfaces.set(traits, surface);
			this.updateSurface(surface, traits, reader);
		}
		return surface;
	}

	update(reader: SurfaceReader): void {
		for (const [traits, surface] of this.surfaces) {
			this.updateSurface(surface, traits, reader);
		}
	}

	private updateSurface(surface: SurfaceMaterial, traits: number, reader: SurfaceReader): void {
		const { material } = this;
		const { shape, look } = reader;
		reader.begin(surface);
		if (traits & traitBit("lines")) {
			reader.write("color", 1, 1, 1, 1);
			reader.write("emissive", 0, 0, 0, 0);
		} else if (material.getClassName() === "PBRMaterial") {
			readPbr(material as PBRMaterial, reader); // told by its class name
		} else {
			readStandard(material as StandardMaterial, reader); // told by its class name
		}
		for (const [place, trait] of meshTraits.entries()) {
			shape.set(trait, (traits & (1 << place)) !== 0);
		}
		const isBlended = shape.has("blended");
		shape.set("premultiplied", isBlended && isPremultiplied(material.alphaMode));
		shape.set("fog", look.hasFog && material.fogEnabled);
		shape.set("clipped", look.isClipped);
		shape.set("lightMask", shape.has("lit") && look.hasLightMasks);
		if (shape.has("lit")) {
			for (const flag of look.shadowFlags) {
				shape.set(flag, true);
			}
		}
		surface.setShape(shape);

		surface.side = material.backFaceCulling ? FrontSide : DoubleSide;
		surface.forceSinglePass = !material.separateCullingPass;
		surface.wireframe = material.wireframe || look.isWireframe;
		surface.depthWrite = !isBlended && !material.disableDepthWrite;
		surface.polygonOffset = material.zOffset !== 0 || material.zOffsetUnits !== 0;
		surface.polygonOffsetFactor = material.zOffset;
		surface.polygonOffsetUnits = material.zOffsetUnits;
		setBlending(surface, isBlended, material.alphaMode);
	}

	dispose(): void {
		for (const surface of this.surfaces.values()) {
			surface.dispose();
		}
		this.surfaces.clear();
	}
}
