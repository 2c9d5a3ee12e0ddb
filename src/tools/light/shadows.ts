/*
 * Installs a filter on the shadow maps of point and spot lights that drops Gaussian splats and
 * meshes out of range; other lights are left as they are.
 */
import { type Light, type Scene, Vector3 } from "korvale";
import { isAnyGaussianSplattingMesh, isPointLight, isSpotLight } from "../guards/nodes.ts";
import { listShown } from "../scene/contents.ts";

/** Keeps what lies beyond a point or spot light's range out of its shadow map. Follows later moves by itself. */
export function updatePointLightShadowMapRenderListPredicate(light: Light): void {
	const shadowMap = light.getShadowGenerator()?.getShadowMap();
	if (!shadowMap || !(isPointLight(light) || isSpotLight(light))) {
		return;
	}
	shadowMap.renderListPredicate = (mesh) => {
		// The annotation keeps the guard from narrowing `mesh`, which would have no type left
		// after the return.
		const isSplat: boolean = isAnyGaussianSplattingMesh(mesh);
		if (isSplat) {
			return false;
		}
		const { minimumWorld, maximumWorld } = mesh.getBoundingInfo().boundingBox;
		const position = light.getAbsolutePosition();
		// The light's position clamped to the mesh's world box: for a light at x = 0 and a box
		// from 2 to 4, x becomes 2. Inside the box the distance is 0.
		const nearest = Vector3.Minimize(Vector3.Maximize(position, minimumWorld), maximumWorld);
		return Vector3.Distance(nearest, position) <= light.worldRange;
	};
}

export function limitShadowsByRange(scene: Scene): void {
	listShown(scene, "lights").forEach(updatePointLightShadowMapRenderListPredicate);
}
