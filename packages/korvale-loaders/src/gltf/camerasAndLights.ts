/*
 * Creates the engine's cameras and lights from a file's records and hangs them under a node, whose
 * id theirs extend. Values that are left out get defaults, and wrong ones throw an error that
 * names them. A light also takes its parent's scale into account, so the parent must have its
 * transform by then.
 */
import {
	Camera,
	Color3,
	DirectionalLight,
	FreeCamera,
	Light,
	type Node,
	type PlainRecord,
	PointLight,
	type Scene,
	SpotLight,
	Vector3,
} from "korvale";
import { number, numbers, own } from "./checks.ts";
import type { GltfCamera } from "./gltfTypes.ts";

/** Hangs under its node, rotated: the format's cameras look along −z. */
export function buildCamera(record: GltfCamera, name: string, parent: Node, scene: Scene): void {
	const camera = new FreeCamera(record.name || name, Vector3.Zero(), scene, false);
	camera.id = `${parent.id}/camera`;
	camera.parent = parent;
	// Half a turn about y, which swaps +z and −z.
	camera.rotation = new Vector3(0, Math.PI, 0);
	// A record with neither block gives a perspective camera with the defaults.
	const values = record.perspective ?? record.orthographic;
	camera.minZ = number(values?.znear, 0.1, "a camera's nearest depth");
	camera.maxZ = number(values?.zfar, 10000, "a camera's farthest depth");
	if (record.orthographic) {
		const { xmag, ymag } = record.orthographic;
		camera.mode = Camera.ORTHOGRAPHIC_CAMERA;
		// The file gives half the width and height: an `xmag` of 2 spans −2 to 2.
		[camera.orthoLeft, camera.orthoRight] = [-xmag, xmag];
		[camera.orthoBottom, camera.orthoTop] = [-ymag, ymag];
	} else {
		camera.fov = number(record.perspective?.yfov, 0.8, "a camera's field of view");
	}
}

/**
 * Makes a new vector each time, so no two lights share one.
 */
const ahead = () => new Vector3(0, 0, -1);

const lightKinds: Record<string, (record: PlainRecord, name: string, scene: Scene) => Light> = {
	directional(_record, name, scene) {
		const light = new DirectionalLight(name, ahead(), scene);
		light.position = Vector3.Zero();
		light.intensityMode = Light.INTENSITYMODE_ILLUMINANCE;
		return light;
	},
	point(_record, name, scene) {
		const light = new PointLight(name, Vector3.Zero(), scene);
		light.intensityMode = Light.INTENSITYMODE_LUMINOUSINTENSITY;
		return light;
	},
	spot({ spot = {} }, name, scene) {
		// The file measures from the axis to the edge, the engine across the whole cone. The
		// default of π/4 thus becomes π/2.
		const outer = number(spot.outerConeAngle, Math.PI / 4, "a light's cone");
		const light = new SpotLight(name, Vector3.Zero(), ahead(), outer * 2, 2, scene);
		light.innerAngle = number(spot.innerConeAngle, 0, "a light's cone") * 2;
		light.intensityMode = Light.INTENSITYMODE_LUMINOUSINTENSITY;
		return light;
	},
};

export function buildLight(record: PlainRecord, name: string, parent: Node, scene: Scene): void {
	const build = own(lightKinds, record.type);
	if (!build) {
		throw new Error(`light "${name}" is of no known kind`);
	}
	const light = build(record, record.name || name, scene);
	light.id = `${parent.id}/light`;
	light.parent = parent;
	light.diffuse = Color3.FromArray(numbers(record.color, [1, 1, 1], "a light's colour"));
	// A copy, so that changing one colour later leaves the other alone.
	light.specular = light.diffuse.clone();
	light.intensity = number(record.intensity, 1, "a light's intensity");
	// The file's world is in metres. Where it hangs below a node that makes it smaller, as models in centimetres do, the space
	// of the light has more units in each.
	light.unitsPerMeter = 1 / (parent.getWorldMatrix().meanScale() || 1);
	// Under a node scaled to 0.01 a metre has 100 units, so a range of 5 becomes 500. Without a
	// range the light has practically no limit. A scale of 0 counts as 1, which avoids dividing by
	// zero.
	light.range = record.range === undefined ? Number.MAX_VALUE : number(record.range, 0, "a light's range") * light.unitsPerMeter;
}
