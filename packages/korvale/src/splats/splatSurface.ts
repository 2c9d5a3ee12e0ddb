import { Vector3 } from "../maths/vector3.ts";
import { Ray } from "../picking/ray.ts";
import type { GaussianSplattingMeshBase } from "./gaussianSplattingMesh.ts";
import { bytesPerSplat, readSplats } from "./splatData.ts";

/**
 * Where splats along a ray hide half of what is behind them, in the world: their surface, as one sees it. Null if they never do. All of
 * them are asked, which takes some hundredths of a second: for drops, not for each move of the pointer.
 */
export function FindSplatSurface(mesh: GaussianSplattingMeshBase, ray: Ray): Vector3 | null {
	const data = mesh._shownSplats;
	const world = mesh.getWorldMatrix();
	if (!data || world.determinant() === 0) {
		return null;
	}
	const { origin, direction } = Ray.Transform(ray, world.inverse());
	const { x, y, z } = direction.clone().normalize();
	const { count, floats, bytes } = readSplats(data);
	const hits: { distance: number; opacity: number }[] = [];
	for (let index = 0, at = 0; index < count; index++, at += 8) {
		const [dx, dy, dz] = [floats[at]! - origin.x, floats[at + 1]! - origin.y, floats[at + 2]! - origin.z];
		const distance = dx * x + dy * y + dz * z;
		const beside = dx * dx + dy * dy + dz * dz - distance * distance;
		const [a, b, c] = [floats[at + 3]!, floats[at + 4]!, floats[at + 5]!];
		// Most splats are flat discs.
		const size = Math.max(Math.min(a, b), Math.min(Math.max(a, b), c));
		if (distance > 0 && beside < 9 * size * size) {
			hits.push({ distance, opacity: (bytes[index * bytesPerSplat + 27]! / 255) * Math.exp(-beside / (2 * size * size)) });
		}
	}
	let seen = 1;
	for (const { distance, opacity } of hits.sort((one, other) => one.distance - other.distance)) {
		seen *= 1 - opacity;
		if (seen <= 0.5) {
			return Vector3.TransformPoint(new Vector3(x, y, z).scaleInPlace(distance).addInPlace(origin), world);
		}
	}
	return null;
}
