import type { WebGPURenderer } from "three/webgpu";
import { internalsOf } from "./threeInternals/internals.ts";

export interface GpuCapabilities {
	maxTextureSize: number;
	/** Suffixes of compressed textures that it supports, the best first. */
	textureFormats: string[];
	/** There is none: software rendering, many times slower. */
	isSoftware: boolean;
}

/** Compressed texture formats by the names under which the two interfaces know them. */
const formats = [
	{ suffix: "-astc.ktx", webgl: "WEBGL_compressed_texture_astc", webgpu: "texture-compression-astc" },
	{ suffix: "-dxt.ktx", webgl: "WEBGL_compressed_texture_s3tc", webgpu: "texture-compression-bc" },
	{ suffix: "-pvrtc.ktx", webgl: "WEBGL_compressed_texture_pvrtc", webgpu: null },
	{ suffix: "-etc2.ktx", webgl: "WEBGL_compressed_texture_etc", webgpu: "texture-compression-etc2" },
	{ suffix: "-etc1.ktx", webgl: "WEBGL_compressed_texture_etc1", webgpu: null },
] as const;

const softwareNames = /swiftshader|llvmpipe|basic render/i;

export function readGpuCapabilities(renderer: WebGPURenderer, context: WebGL2RenderingContext | null): GpuCapabilities {
	if (context) {
		const details = context.getExtension("WEBGL_debug_renderer_info");
		const name = String(context.getParameter(details?.UNMASKED_RENDERER_WEBGL ?? context.RENDERER));
		return {
			maxTextureSize: context.getParameter(context.MAX_TEXTURE_SIZE),
			textureFormats: formats.filter(({ webgl }) => context.getExtension(webgl)).map(({ suffix }) => suffix),
			isSoftware: softwareNames.test(name),
		};
	}
	const device = internalsOf(renderer).backend.device!; // there without a WebGL context
	return {
		maxTextureSize: device.limits.maxTextureDimension2D,
		textureFormats: formats.filter(({ webgpu }) => webgpu && device.features.has(webgpu)).map(({ suffix }) => suffix),
		isSoftware: softwareNames.test(device.adapterInfo?.architecture ?? ""),
	};
}
