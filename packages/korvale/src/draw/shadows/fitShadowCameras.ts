// Fits the cameras of shadow maps to what casts shadows.

import { type Camera as DrawnCamera, type OrthographicCamera, type PerspectiveCamera, Vector3 } from "three/webgpu";
import type { CascadedShadowGenerator, DirectionalLight, Light, ShadowGenerator, SpotLight } from "../../lights/index.ts";
import type { LightShadow } from "./lightShadow.ts";
import { type Extent, ShadowCamera } from "./shadowCamera.ts";

const position = new Vector3();
const direction = new Vector3();
const cornerPoint = new Vector3();

const faceDirections = [
	[1, 0, 0],
	[-1, 0, 0],
	[0, 1, 0],
	[0, -1, 0],
	[0, 0, 1],
	[0, 0, -1],
].map(([x, y, z]) => new Vector3(x, y, z));

export function asCascaded(generator: ShadowGenerator): CascadedShadowGenerator | null {
	return generator.getClassName() === "CascadedShadowGenerator" ? (generator as CascadedShadowGenerator) : null; // told by its class name
}

export function countMaps(generator: ShadowGenerator): number {
	const cascaded = asCascaded(generator);
	if (cascaded) {
		return Math.max(1, Math.min(4, Math.round(cascaded.numCascades)));
	}
	return generator.getLight().getClassName() === "PointLight" ? 6 : 1;
}

/** Points the shadow cameras of a light at all that casts its shadows, or at the part of that in the view frustum. */
export function fitShadowCameras(shadow: LightShadow, camera: DrawnCamera): void {
	const { tiles, views, generator } = shadow;
	const { extent } = shadow.casters;
	const light = generator.getLight();
	while (views.length < tiles.length) {
		views.push(new ShadowCamera());
	}
	// Of fewer cascades than before, the last ones would remain outdated, since nothing draws them.
	views.length = tiles.length;
	const { m } = light.worldMatrix;
	position.set(m[12]!, m[13]!, -m[14]!);
	const size = tiles[0]!.size;
	const kind = light.getClassName();
	if (kind === "PointLight") {
		const far = findFarPlane(extent, position, light.worldRange);
		for (const [face, faceDirection] of faceDirections.entries()) {
			views[face]?.fitCone(position, faceDirection, Math.PI / 2 + 8 / size, nearPlane(far), far, size);
		}
		return;
	}
	updateDirection(light);
	const cascaded = asCascaded(generator);
	if (kind === "SpotLight") {
		const { angle, shadowAngleScale } = light as SpotLight; // told by its class name
		const far = findFarPlane(extent, position, light.worldRange);
		views[0]!.fitCone(position, direction, Math.min(3.1, Math.max(0.01, angle * shadowAngleScale)), nearPlane(far), far, size);
	} else if (cascaded) {
		fitCascades(cascaded, shadow, camera as PerspectiveCamera | OrthographicCamera); // there are no others
	} else {
		views[0]!.fitExtent(extent, direction, size, (light as DirectionalLight).shadowFrustumSize); // the one kind that is left
	}
}

function updateDirection(light: Light): void {
	const { m } = light.worldMatrix;
	const { x, y, z } = (light as DirectionalLight).direction; // only point lights have none
	direction.set(x * m[0]! + y * m[4]! + z * m[8]!, x * m[1]! + y * m[5]! + z * m[9]!, -(x * m[2]! + y * m[6]! + z * m[10]!)).normalize();
}

/** What `shadowMaxZ` is from the start, also in files. Large scenes would have no shadows beyond 100 metres. */
const noLimit = 10_000;

/** Each cascade covers a slice of the view frustum. */
function fitCascades(generator: CascadedShadowGenerator, shadow: LightShadow, camera: PerspectiveCamera | OrthographicCamera): void {
	const { views, tiles } = shadow;
	const { extent } = shadow.casters;
	const { autoCalcDepthBounds, shadowMaxZ } = generator;
	const end = autoCalcDepthBounds ? Math.max(camera.near * 2, findDepth(extent, camera)) : Number.POSITIVE_INFINITY;
	const limit = autoCalcDepthBounds && shadowMaxZ === noLimit ? Number.POSITIVE_INFINITY : shadowMaxZ;
	const far = Math.min(camera.far, limit, end);
	// Nearer than this nothing would use the fine texels.
	const near = Math.max(camera.near, Math.min(far, shadowMaxZ) / 500);
	let start = near;
	for (let index = 0; index < tiles.length; index++) {
		const share = (index + 1) / tiles.length;
		const sliceEnd = generator.lambda * near * (far / near) ** share + (1 - generator.lambda) * (near + (far - near) * share);
		views[index]!.fitSlice(
			sliceCorners(camera, index === 0 ? camera.near : start, sliceEnd),
			extent,
			direction,
			tiles[index]!.size,
			generator.stabilizeCascades,
		);
		shadow.ends[index] = sliceEnd;
		// Cascades overlap here and are blended.
		start = sliceEnd * (1 - generator.cascadeBlendPercentage);
	}
}

/** Of a point or spot light. In a large level, what hangs close to the lamp must cast a shadow, too. */
const nearPlane = (far: number): number => Math.min(far / 2000, 20);

/** The far plane of a point or spot light. */
function findFarPlane(extent: Extent, from: Vector3, range: number): number {
	let far = 0;
	for (let index = 0; index < 8; index++) {
		far = Math.max(far, extent.corner(index, cornerPoint).distanceTo(from));
	}
	return Math.max(0.01, Math.min(far * 1.01, range > 0 ? range : Number.POSITIVE_INFINITY));
}

/** How far from the camera the last caster ends. */
function findDepth(extent: Extent, camera: DrawnCamera): number {
	let depth = 0;
	for (let index = 0; index < 8; index++) {
		depth = Math.max(depth, -extent.corner(index, position).applyMatrix4(camera.matrixWorldInverse).z);
	}
	return depth * 1.2;
}

const corners = Array.from({ length: 8 }, () => new Vector3());

/** The corners of the view frustum between two distances. */
function sliceCorners(camera: PerspectiveCamera | OrthographicCamera, near: number, far: number): Vector3[] {
	for (const [index, corner] of corners.entries()) {
		const depth = index & 4 ? far : near;
		if ("fov" in camera) {
			const height = Math.tan((camera.fov * Math.PI) / 360) * depth;
			corner.set((index & 1 ? 1 : -1) * height * camera.aspect, (index & 2 ? 1 : -1) * height, -depth);
		} else {
			corner.set(index & 1 ? camera.right : camera.left, index & 2 ? camera.top : camera.bottom, -depth);
		}
		corner.applyMatrix4(camera.matrixWorld);
	}
	return corners;
}
