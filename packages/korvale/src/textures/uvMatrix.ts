import type { Texture } from "./texture.ts";

/**
 * Converts a mesh's texture coordinates to those of the image: scales, rotates about the texture's centre, moves. Nine numbers,
 * row by row, for (u, v, 1).
 */
export function readUvMatrix(texture: Texture, result: number[] = []): number[] {
	const { uScale, vScale, uOffset, vOffset, uAng, vAng, wAng, uRotationCenter: u0, vRotationCenter: v0 } = texture;
	const [cos, sin] = [Math.cos(wAng), Math.sin(wAng)];
	// If the image is rotated out of its plane, it only becomes narrower.
	const [scaleU, scaleV] = [uScale * Math.cos(vAng), vScale * Math.cos(uAng)];
	result[0] = cos * scaleU;
	result[1] = sin * scaleV;
	result[2] = uOffset + u0 - cos * u0 - sin * v0;
	result[3] = -sin * scaleU;
	result[4] = cos * scaleV;
	result[5] = vOffset + v0 + sin * u0 - cos * v0;
	result[6] = 0;
	result[7] = 0;
	result[8] = 1;
	return result;
}
