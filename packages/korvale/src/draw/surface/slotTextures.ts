import { DataTexture, LinearFilter, LinearMipmapLinearFilter, RepeatWrapping, type Texture } from "three/webgpu";
import { textureInput } from "../threeInternals/textureInput.ts";
import type { Value } from "../tsl.ts";
import { type Slot, slots } from "./slots.ts";

/** A texture of one colour. */
export function makePixel(red: number, green: number, blue: number): DataTexture {
	const texture = new DataTexture(new Uint8Array([red, green, blue, 255]), 1, 1);
	// Like those of `makeTexture`, never the plain nearest filter.
	texture.wrapS = texture.wrapT = RepeatWrapping;
	texture.magFilter = LinearFilter;
	texture.minFilter = LinearMipmapLinearFilter;
	texture.needsUpdate = true;
	return texture;
}

/** One texture of the shader for each slot; what is bound to it changes from one drawn object to the next. */
const nodes = Object.fromEntries(slots.map((slot) => [slot, textureInput(makePixel(255, 255, 255))])) as Record<Slot, Value>;
const inOrder = slots.map((slot) => nodes[slot]);
const placeholders = inOrder.map(({ value }) => value as Texture);

export function slotTexture(slot: Slot): Value {
	return nodes[slot];
}

let shown: readonly (Texture | null)[] | null = null;

/** In the order of `slots`. */
export function setSlotTextures(textures: readonly (Texture | null)[]): void {
	if (shown === textures) {
		return;
	}
	shown = textures;
	for (let index = 0; index < slots.length; index++) {
		inOrder[index]!.value = textures[index] ?? placeholders[index]!;
	}
}
