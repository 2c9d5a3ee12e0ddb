import { BaseTexture, type Texture } from "korvale";

/**
 * Lets an image that is turned upside down lie on the surface as before, also where it is moved, turned, mirrored or drawn out at
 * its edges.
 */
export function mirrorPlacement(texture: Texture): void {
	const { wAng, vRotationCenter, vOffset, wrapV } = texture;
	const offset = 1 - vOffset - 2 * vRotationCenter * (1 - Math.cos(wAng));
	texture.vScale *= -1;
	texture.wAng = -wAng || 0;
	texture.uOffset -= 2 * vRotationCenter * Math.sin(wAng);
	// A whole image further, a repeated one is the same.
	texture.vOffset = wrapV === BaseTexture.WRAP_ADDRESSMODE ? offset - 1 || 0 : offset;
}

/** Loads an image as the editor loads all of them: upside down. It looks the same. Compressed ones can't be turned. */
export function loadUpsideDown(texture: Texture, url: string): void {
	if (!url.toLowerCase().endsWith(".ktx2")) {
		mirrorPlacement(texture);
		texture._invertY = true;
	}
	texture.reload(url, { isShared: true });
}
