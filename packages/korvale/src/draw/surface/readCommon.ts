/*
 * Hands a material's normal map, detail map and image processing to the reader, as textures, rows
 * of four numbers and switches of the variant. The functions keep no state of their own.
 */
import type { DetailMapConfiguration, ImageProcessingConfiguration } from "../../materials/index.ts";
import type { BaseTexture } from "../../textures/index.ts";
import type { SurfaceReader } from "./surfaceReader.ts";

interface NormalMapped {
	bumpTexture: BaseTexture | null;
	invertNormalMapX: boolean;
	invertNormalMapY: boolean;
	useParallax: boolean;
	useParallaxOcclusion: boolean;
	parallaxScaleBias: number;
}

/** Green means up in the image, which is up in texture coordinates only when its lowest row comes first. */
export function greenSign(texture: BaseTexture | null): number {
	// A texture that is missing or has no internal texture yet counts as flipped and gives 1.
	return (texture?.internalTexture?.isFlipped ?? true) ? 1 : -1;
}

export function readNormalMap(material: NormalMapped, reader: SurfaceReader): void {
	const { bumpTexture } = material;
	if (!reader.texture("bump", bumpTexture)) {
		reader.write("bump", 1, 1, 1, 0);
		return;
	}
	const up = greenSign(bumpTexture);
	// The two signs of green multiply: an unflipped image gives -1, and inverting Y as well brings
	// it back to 1.
	reader.write(
		"bump",
		material.invertNormalMapX ? -1 : 1,
		material.invertNormalMapY ? -up : up,
		bumpTexture?.level ?? 1,
		material.parallaxScaleBias,
	);
	reader.variant.set("parallax", material.useParallax);
	reader.variant.set("parallaxOcclusion", material.useParallax && material.useParallaxOcclusion);
}

export function readDetail(detail: DetailMapConfiguration, reader: SurfaceReader): void {
	// A disabled detail map is handed over as null, though its blend levels are still written.
	reader.texture("detail", detail.isEnabled ? detail.texture : null);
	reader.write("detail", detail.diffuseBlendLevel, detail.bumpLevel, detail.roughnessBlendLevel, 0);
}

export function readProcessing(processing: ImageProcessingConfiguration, reader: SurfaceReader): void {
	const { exposure, contrast, toneMappingEnabled, toneMappingType, ditheringEnabled, ditheringIntensity } = processing;
	const isActive = !processing.applyByPostProcess && (exposure !== 1 || contrast !== 1 || toneMappingEnabled || ditheringEnabled);
	reader.variant.set("processed", isActive);
	// Written even when processing is inactive. A type of -1 stands for no tone mapping, an
	// intensity of 0 for no dithering.
	reader.write("processing", exposure, contrast, toneMappingEnabled ? toneMappingType : -1, ditheringEnabled ? ditheringIntensity : 0);
}
