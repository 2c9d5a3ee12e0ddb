// Data textures change a little with each frame. three.js would upload all of a texture, and set its parameters, every time.

import type { DataTexture, Texture, WebGPURenderer } from "three/webgpu";
import { type GpuTexture, internalsOf, type WebGLBackend } from "./internals.ts";

/** A range of numbers in a data texture. */
interface TextureRange {
	from: number;
	to: number;
}

/** The last upload of each texture, and the version that it has since. */
const newest = new WeakMap<Texture, TextureRange & { version: number }>();

/** What has changed since this version, when it is known to be a part. */
export function findNewPart(texture: Texture, version: number): TextureRange | null {
	const part = newest.get(texture);
	return part && part.version === texture.version && part.version === version + 1 ? part : null;
}

/** Has the numbers of this range uploaded with the next frame that reads the texture. */
export function sendPart(texture: DataTexture, from: number, to: number): void {
	const [waiting] = texture.updateRanges;
	if (waiting) {
		// Join both parts, since many more may follow before the texture is uploaded.
		const end = Math.max(waiting.start + waiting.count, to);
		waiting.start = Math.min(waiting.start, from);
		waiting.count = end - waiting.start;
	} else {
		texture.addUpdateRange(from, to - from);
	}
	texture.needsUpdate = true;
	newest.set(texture, { from, to, version: texture.version });
}

/** What was uploaded in full: a part alone would leave the rest of a new texture empty. */
const whole = new WeakSet<WebGLTexture>();

/** Tells whether a part of the texture is all that waits for its upload. */
export function needsPart(texture: Texture, { textureGPU }: GpuTexture): boolean {
	return texture.updateRanges.length > 0 && textureGPU !== undefined && whole.has(textureGPU);
}

/** The texture must be bound to the active unit. */
export function sendWaitingPart({ gl, state }: WebGLBackend, texture: Texture, { glTextureType, glFormat, glType }: GpuTexture): void {
	const part = texture.updateRanges[0]!; // see `needsPart`
	const { data, width } = texture.image as { data: Float32Array; width: number }; // only tables are sent in parts
	const line = width * 4;
	const top = Math.floor(part.start / line);
	const height = Math.floor((part.start + part.count - 1) / line) - top + 1;
	// Several lines are uploaded in their full width.
	const left = height === 1 ? part.start / 4 - top * width : 0;
	const across = height === 1 ? part.count / 4 : width;
	state.pixelStorei(gl!.UNPACK_FLIP_Y_WEBGL, false);
	state.pixelStorei(gl!.UNPACK_PREMULTIPLY_ALPHA_WEBGL, false);
	gl!.texSubImage2D(glTextureType, 0, left, top, across, height, glFormat, glType, data, top * line + left * 4);
}

/** Patches the renderer so that it can upload parts of textures. With WebGPU it goes on uploading all. */
export function patchPartialUploads(renderer: WebGPURenderer): void {
	const backend = internalsOf(renderer).backend;
	const { gl, textureUtils, state } = backend;
	if (!gl) {
		return;
	}
	const last = gl.TEXTURE0 + gl.getParameter(gl.MAX_COMBINED_TEXTURE_IMAGE_UNITS);
	const sendAll = textureUtils.updateTexture;
	textureUtils.updateTexture = (texture, options) => {
		const known = backend.get(texture);
		const textureGPU = known.textureGPU!; // three.js makes it first
		if (!needsPart(texture, known)) {
			sendAll.call(textureUtils, texture, options);
			whole.add(textureGPU);
			return;
		}
		// Mostly it is still bound where the last frame read it. Bound elsewhere, it would replace another one.
		const bound = state.currentBoundTextures;
		let unit = gl.TEXTURE0;
		while (unit < last && bound[unit]?.texture !== textureGPU) {
			unit++;
		}
		if (unit === last) {
			state.bindTexture(known.glTextureType, textureGPU);
		} else {
			state.activeTexture(unit);
		}
		sendWaitingPart(backend, texture, known);
	};
}
