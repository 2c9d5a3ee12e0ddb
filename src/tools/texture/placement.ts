import { type BaseTexture, Color3, type Texture } from "korvale";
import { isPBRMaterial } from "../guards/material.ts";
import { isTexture } from "../guards/texture.ts";
import { mirrorPlacement } from "./upside-down.ts";

/** The coordinates of a texture on the surface. */
export const placement = [
	"uScale",
	"vScale",
	"uOffset",
	"vOffset",
	"uAng",
	"vAng",
	"wAng",
	"uRotationCenter",
	"vRotationCenter",
	"wrapU",
	"wrapV",
	"coordinatesIndex",
] as const;

export const standsOnItsHead = ({ invertY, vScale }: Texture): boolean => invertY !== vScale > 0;

export function layLike(texture: Texture, other: Texture): void {
	for (const property of placement) {
		texture[property] = other[property];
	}
	if (texture.invertY !== other.invertY) {
		mirrorPlacement(texture);
	}
}

/** These aren't laid on the surface by its coordinates. */
const mirrored = ["reflectionTexture", "refractionTexture"];

/** Lays a new picture as the former one in its slot lies, or else as the colours of the surface. Lightmaps have coordinates of their own. */
export function layInSlot(texture: BaseTexture, owner: object, slot: string): void {
	const { [slot]: former, albedoTexture, diffuseTexture } = owner as Record<string, unknown>;
	const colours = albedoTexture ?? diffuseTexture;
	if (!isTexture(texture)) {
		return;
	}
	if (isTexture(former)) {
		layLike(texture, former);
	} else if (isTexture(colours) && slot === "lightmapTexture") {
		if (standsOnItsHead(texture) !== standsOnItsHead(colours)) {
			mirrorPlacement(texture);
		}
	} else if (isTexture(colours) && !mirrored.includes(slot)) {
		layLike(texture, colours);
	}
}

/**
 * For a picture that comes into a slot, or leaves it. On physical materials, a black "Emissive" would hide it, and a white one would
 * make all of the surface glow without it. The result sets the colour that belongs to either state.
 */
export function matchGlow(owner: object, slot: string, next: unknown): (picture: unknown) => void {
	if (slot !== "emissiveTexture" || !isPBRMaterial(owner) || !owner.emissiveTexture === !next) {
		return () => {};
	}
	const [former, matching] = next ? [Color3.Black(), Color3.White()] : [Color3.White(), Color3.Black()];
	const isMatched = owner.emissiveColor.equals(former);
	return (picture) => isMatched && owner.emissiveColor.copyFrom(!picture === !next ? matching : former);
}
