/*
 * Table of image cases about lights: each builds a scene, names one change, and says how much the
 * picture must or must not differ. Most rows set a value by its path; a `change` function takes
 * over where a path isn't enough. Several builders rely on the light that the shared scene helpers
 * bring along as `scene.lights[0]`.
 */
import { ClusteredLightContainer, HemisphericLight, type Light, PointLight, type Scene, Vector3 } from "../../index.ts";
import type { Case } from "./case.page.ts";
import { addSun, fromAbove, pbr, pointLight, sphere, spot, standard, withLight } from "./things.page.ts";

/** Without a directional light. */
const skyOn = (build: (scene: Scene) => Promise<unknown>) => async (scene: Scene) => {
	// Has to come first, since it makes the light that is switched off next. That light stays in
	// the list, so its index remains 0.
	await build(scene);
	scene.lights[0]!.setEnabled(false);
	return new HemisphericLight("sky", new Vector3(0, 1, 0), scene);
};

export const lights: Case[] = [
	...(
		[
			["lamp", pointLight, "intensity", 0.3],
			["lamp", pointLight, "position.x", -3],
			["lamp", pointLight, "diffuse.g", 0],
			["lamp", pointLight, "specular.g", 0],
			["lamp", pointLight, "range", 5],
			["lamp", pointLight, "intensityMode", 1],
			["lamp", pointLight, "excludedMeshes", null],
			["spot", spot, "angle", 0.5],
			["spot", spot, "exponent", 20],
			["spot", spot, "innerAngle", 1],
			["spot", spot, "direction.x", 0.5],
			["sky", fromAbove, "groundColor.r", 1, 0.3],
			["sky", fromAbove, "direction.y", -1],
			["sky on a matt ball", skyOn(standard()), "specular.g", 0],
			["sky on metal", skyOn(pbr((m) => void (m.metallic = 1))), "specular.g", 0, 5],
			["sun", withLight(addSun), "direction.y", -0.2],
		] as const
	).map(([light, build, path, to, min = 0.5]) => ({
		name: `${light} ${path}`,
		build,
		path,
		to,
		min,
		...(path === "excludedMeshes" && { change: (target: Light, scene: Scene) => void (target.excludedMeshes = [...scene.meshes]) }),
	})),
	{
		name: "a lamp of range 0 gives no light",
		// The lamp must already be dark, so taking its intensity to 0 may change next to nothing.
		build: (scene) => Object.assign(pointLight(scene), { range: 0 }),
		path: "intensity",
		to: 0,
		max: 0.01,
	},
	{
		name: "the last of a hundred lamps",
		// The hundred lamps at x = 100000 come before the one that matters, so a limit that simply
		// takes the first lights would lose it.
		build: (scene) => {
			for (let count = 0; count < 100; count++) {
				new PointLight("far away", new Vector3(1e5, count, 0), scene);
			}
			return pointLight(scene);
		},
		path: "intensity",
		to: 0.3,
		min: 0.5,
	},
	{
		// More than a shader's numbers hold: if it were computed, nothing would be left of the picture.
		name: "of many lamps, one behind the ball that doesn't reach its front",
		// At z 1.5 with a range of 1, the lamp reaches no nearer than z 0.5, while the camera sees
		// the other side of the ball.
		build: (scene) => {
			sphere(scene);
			for (let count = 0; count < 9; count++) {
				new PointLight("weak", new Vector3(0, 3, -3), scene).intensity = 0.01;
			}
			return Object.assign(new PointLight("near", new Vector3(0, 0, 1.5), scene), { range: 1 });
		},
		path: "intensity",
		to: 1e39,
		max: 0.01,
	},
	{ name: "lamp radius", build: pbr(), change: (_, scene) => void (scene.lights[0]!.radius = 1) },
	{
		name: "lamp held by a container",
		build: pointLight,
		// The container is switched off, not the lamp. The picture must change because the lamp
		// now depends on its container.
		change: (light: Light, scene) => void new ClusteredLightContainer("container", [light], scene).setEnabled(false),
	},
	{
		name: "clustered lights end sooner",
		build: (scene) => new ClusteredLightContainer("container", [pointLight(scene)], scene),
		path: "maxRange",
		to: 1,
		min: 0.5,
	},
	{
		name: "a light no longer leaves out a mesh, among more than its material takes",
		// The ball's own light leaves it out at first, and five weak lamps compete for the places
		// in its material.
		build: (scene) => {
			const shown = sphere(scene);
			for (let count = 0; count < 5; count++) {
				new PointLight("weak", new Vector3(0, 3, -3), scene).intensity = 0.01;
			}
			scene.lights[0]!.excludedMeshes.push(shown);
			return scene.lights[0]!;
		},
		// Alters the list in place, so the change must be noticed without an assignment to
		// `excludedMeshes`.
		change: (light: Light) => void light.excludedMeshes.pop(),
	},
	{
		name: "light from all around, on faces without a normal",
		build: (scene) => {
			const mesh = sphere(scene);
			// Normals of length 0 can't be normalized; light from the sky must still arrive and be
			// seen to go.
			mesh.setVerticesData("normal", new Float32Array(mesh.getTotalVertices() * 3));
			scene.lights[0]!.setEnabled(false);
			return new HemisphericLight("sky", new Vector3(0, 1, 0), scene);
		},
		path: "intensity",
		to: 0,
		min: 5,
	},
	{
		name: "a material takes fewer lights",
		build: standard((_, scene) => void new PointLight("second", new Vector3(0, 0, -3), scene)),
		path: "maxSimultaneousLights",
		to: 1,
	},
];
