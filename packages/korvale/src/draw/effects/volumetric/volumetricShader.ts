// Volumetric light. Each view ray is marched in steps; how much of the light at each point reaches the camera is what
// transmittance loses between two steps, so that fog gives exactly as much light as it takes from what lies behind.

import { Color, type NodeBuilder } from "three/webgpu";
import { forEachLightNear } from "../../lights/lightClusters.ts";
import { lightCount, lightKinds, physicalLightReach, readLight, spotAttenuation } from "../../lights/lightTable.ts";
import { openVolumetricMaps } from "../../shadows/shadowShader.ts";
import { tsl, type Value } from "../../tsl.ts";
import { clipToUv, distanceAt, nearPlane, toClipSpace, toViewSpace, worldPositionAt } from "../depth.ts";
import { passUv } from "../fullScreenPass.ts";
import { occlusions, volumetricLightRows } from "./volumetricLights.ts";

const { vec3, vec4, float, int, mix, min, max, dot, If, Loop, exp } = tsl;

const number = () => tsl.uniform(0, "float");

/** The settings, set before each pass. */
export const volumeSettings = {
	steps: tsl.uniform(1, "int"),
	fogMode: number(),
	density: number(),
	start: number(),
	end: number(),
	maxDistance: number(),
	ambient: tsl.uniform(new Color(0, 0, 0), "color"),
	/** How far away something on the screen can shadow a point. */
	shadowDistance: number(),
	/** Clustered lights are sampled like others while they are few; else only where they reach. */
	fewClustered: tsl.uniform(0, "int"),
	manyClustered: tsl.uniform(0, "int"),
	countsLights: number(),
	/** Shifts the samples along the ray, from frame to frame. */
	jitter: number(),
};

/** The share of light that is left at this distance. */
export function transmittance(distance: Value): Value {
	const amount = distance.mul(volumeSettings.density).toVar();
	const linear = volumeSettings.end.sub(distance).div(max(volumeSettings.end.sub(volumeSettings.start), 0.0001));
	const exponent = volumeSettings.fogMode.equal(0).select(amount, amount.mul(amount));
	return volumeSettings.fogMode.equal(2).select(linear.clamp(0, 1), exp(exponent.negate()));
}

/** A view ray, up to what it meets or the end of the fog. */
export function viewRay(at: Value): { start: Value; direction: Value; length: Value } {
	const start = worldPositionAt(at, nearPlane).toVar();
	const whole = worldPositionAt(at, distanceAt(at)).sub(start).toVar();
	const length = whole.length().toVar();
	return { start, direction: whole.div(max(length, 1e-6)).toVar(), length: min(length, volumeSettings.maxDistance).toVar() };
}

/** All sixteen offsets within a step among sixteen neighbouring pixels, which are blended later. */
function stepOffset(): Value {
	const { x, y } = tsl.screenCoordinate.xy.floor().mod(4).toVar();
	const bit = (value: Value) => value.mod(2);
	const half = (value: Value) => value.div(2).floor();
	const different = (a: Value, b: Value) => a.sub(b).abs();
	const fine = different(bit(x), bit(y)).mul(8).add(bit(y).mul(4));
	const coarse = different(half(x), half(y)).mul(2).add(half(y));
	return fine.add(coarse).add(0.5).div(16).add(volumeSettings.jitter).fract();
}

/** As much as half floats hold. Anything above would stay in the history. */
export const maxLight = 60_000;

/** Light that is scattered towards the camera; in alpha the length of the view ray, as a share of the longest. */
export function inScattering(builder: NodeBuilder): Value {
	const ray = { ...viewRay(passUv), noise: stepOffset().toVar() };
	const total = vec3(volumeSettings.ambient).mul(transmittance(ray.length).oneMinus()).toVar();
	const count = float(0).toVar();
	// Light by light, so that each is read only once, and sampled only as far as it reaches.
	Loop({ start: int(0), end: lightCount.add(volumeSettings.fewClustered), type: "int" }, ({ i }) => {
		const color = volumetricLightRows.row("color", i).toVar();
		If(max(max(color.r, color.g), color.b).greaterThan(0), () => {
			const light = openLight(i, color, builder);
			const [from, to] = findRange(ray, light);
			If(to.greaterThan(from), () => {
				const sum = float(0).toVar();
				forEachStep(ray, from, to, (point, share) => {
					sum.addAssign(strengthAt(light, point).mul(share));
				});
				total.addAssign(color.rgb.mul(sum));
				count.addAssign(sum.greaterThan(0).select(1, 0));
			});
		});
	});
	If(volumeSettings.manyClustered.greaterThan(0), () => {
		forEachStep(ray, float(0).toVar(), ray.length, (point, share) => {
			const near = float(0).toVar();
			forEachLightNear(toClipSpace(point.inView).toVar(), point.distance, (index) => {
				const color = volumetricLightRows.row("color", index).toVar();
				If(max(max(color.r, color.g), color.b).greaterThan(0), () => {
					total.addAssign(color.rgb.mul(strengthAt(openLight(index, color, builder), point)).mul(share));
					near.addAssign(1);
				});
			});
			count.assign(max(count, near));
		});
	});
	const result = volumeSettings.countsLights.greaterThan(0).select(vec3(count), total);
	return vec4(result.clamp(0, maxLight), ray.length.div(volumeSettings.maxDistance));
}

interface ViewRay {
	start: Value;
	direction: Value;
	length: Value;
	noise: Value;
}

interface VolumeSample {
	position: Value;
	/** The direction of the view ray. */
	direction: Value;
	inView: Value;
	distance: Value;
	noise: Value;
}

/** `share`: how much of the light at this point reaches the camera. */
function forEachStep(ray: ViewRay, from: Value, to: Value, run: (point: VolumeSample, share: Value) => void): void {
	const { start, direction, noise } = ray;
	const before = float(from).toVar();
	const transmitted = transmittance(before).toVar();
	Loop({ start: int(0), end: volumeSettings.steps, type: "int" }, ({ i }) => {
		// Steps are shorter near the camera, where shafts look large.
		const after = mix(from, to, float(i).add(1).div(float(volumeSettings.steps)).pow(1.5)).toVar();
		const position = start.add(direction.mul(mix(before, after, noise))).toVar();
		const inView = toViewSpace(position).toVar();
		const next = transmittance(after).toVar();
		run({ position, direction, inView, distance: inView.z.negate().toVar(), noise }, transmitted.sub(next).toVar());
		transmitted.assign(next);
		before.assign(after);
	});
}

interface VolumetricLight {
	source: Value;
	/** 1 / range. */
	inverseRange: Value;
	own: Value;
	direction: Value;
	cone: Value;
	isReached: (point: VolumeSample) => Value;
}

function openLight(index: Value, color: Value, builder: NodeBuilder): VolumetricLight {
	const source = readLight(index, "position").toVar();
	const cone = readLight(index, "cone").toVar();
	return {
		source,
		inverseRange: color.w,
		own: volumetricLightRows.row("scattering", index).toVar(),
		direction: readLight(index, "direction").toVar(),
		cone,
		isReached: openVolumetricMaps({ position: source, firstMap: cone.z, count: cone.w }, builder),
	};
}

/** Where a view ray enters and leaves the range of a light. */
function findRange({ start, direction, length }: ViewRay, { source, inverseRange }: VolumetricLight): [Value, Value] {
	const from = float(0).toVar();
	const to = float(length).toVar();
	If(source.w.notEqual(lightKinds.directional), () => {
		const toSource = source.xyz.sub(start).toVar();
		const nearest = dot(toSource, direction).toVar();
		const range = float(1).div(inverseRange).toVar();
		const half = max(range.mul(range).sub(dot(toSource, toSource).sub(nearest.mul(nearest))), 0)
			.sqrt()
			.toVar();
		from.assign(max(nearest.sub(half), 0));
		to.assign(min(nearest.add(half), length));
	});
	return [from, to];
}

/** How much of a light reaches a point, and is scattered from there to the camera. */
function strengthAt({ source, inverseRange, own, direction, cone, isReached }: VolumetricLight, point: VolumeSample): Value {
	const toLight = source.xyz.toVar();
	const distance = float(1e9).toVar();
	const strength = float(1).toVar();
	If(source.w.notEqual(lightKinds.directional), () => {
		const whole = source.xyz.sub(point.position).toVar();
		distance.assign(whole.length());
		toLight.assign(whole.div(max(distance, 1e-6)));
		strength.assign(falloff(distance, inverseRange, own.w));
		If(source.w.equal(lightKinds.spot), () => {
			const angle = dot(toLight.negate(), direction.xyz).toVar();
			strength.mulAssign(spotAttenuation(angle, direction, cone));
		});
	});
	If(strength.greaterThan(1e-5), () => {
		If(own.y.equal(occlusions.shadowMap).and(cone.w.notEqual(0)), () => {
			strength.mulAssign(mix(own.z.oneMinus(), 1, isReached(point)));
		}).ElseIf(own.y.equal(occlusions.screen), () => {
			strength.mulAssign(reachesOnScreen(point, toLight, min(distance, volumeSettings.shadowDistance)));
		});
		strength.mulAssign(phase(dot(toLight, point.direction), own.x));
	});
	return strength;
}

/** As on surfaces: with the square of the distance, from a light of some size, and nothing beyond its range. */
function falloff(distance: Value, inverseRange: Value, isMeasured: Value): Value {
	const rest = min(distance.mul(inverseRange), 1).pow2().pow2().oneMinus();
	const relativeDistance = distance.div(physicalLightReach);
	return rest.mul(rest).div(relativeDistance.mul(relativeDistance).add(isMeasured.greaterThan(0.5).select(0.001, 1)));
}

/**
 * The phase function (Henyey-Greenstein): how much light goes on in a direction. Spread evenly it is a quarter of what a white
 * surface shows. `facing`: 1 when the camera looks at the light.
 */
function phase(facing: Value, anisotropy: Value): Value {
	const squared = anisotropy.mul(anisotropy).toVar();
	const spread = squared.add(1).sub(anisotropy.mul(facing).mul(2));
	return squared.oneMinus().div(max(spread, 1e-4).pow(1.5)).mul(0.25);
}

/** Steps of a screen-space shadow. */
const shadowSteps = 10;

/** Screen-space shadows: whether nothing that the camera sees stands between a point and a light. */
function reachesOnScreen({ inView, distance, noise }: VolumeSample, toLight: Value, length: Value): Value {
	const whole = toViewSpace(toLight, 0).mul(length).toVar();
	const from = toClipSpace(inView).toVar();
	const along = toClipSpace(whole, 0).toVar();
	const nearer = whole.z.negate().toVar();
	const step = nearer
		.abs()
		.mul(2 / shadowSteps)
		.toVar();
	const isFree = float(1).toVar();
	Loop({ start: int(0), end: int(shadowSteps), type: "int" }, ({ i }) => {
		const share = float(i).add(noise).div(shadowSteps).toVar();
		const clip = from.add(along.mul(share)).toVar();
		const at = clipToUv(clip).toVar();
		const isSeen = clip.w.greaterThan(0).and(at.x.greaterThan(0), at.x.lessThan(1), at.y.greaterThan(0), at.y.lessThan(1));
		If(isSeen, () => {
			const seen = distanceAt(at).toVar();
			const behind = distance.add(nearer.mul(share)).sub(seen).toVar();
			// The thickness of objects is unknown. Assume a share of their distance, but at least one step, so that no step can
			// skip an object.
			If(behind.greaterThan(0).and(behind.lessThan(max(seen.mul(0.15), step))), () => {
				isFree.assign(0);
				tsl.Break();
			});
		});
	});
	return isFree;
}
