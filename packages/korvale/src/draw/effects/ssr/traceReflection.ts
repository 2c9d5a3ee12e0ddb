import { isUnlit, readNormal } from "../../gbuffer/gbuffer.ts";
import { tsl, type Value } from "../../tsl.ts";
import { clipToUv, distanceAt, farPlane, nearPlane, toClipSpace, viewDirectionTo, viewPositionAt } from "../depth.ts";
import { passUv } from "../fullScreenPass.ts";

const { vec2, vec4, float, int, mix, min, max } = tsl;

/** What decides how a ray is traced, for the whole frame. */
export interface RayValues {
	/** Width and height of the frame in pixels, 1 when the sky is reflected: without an environment map nothing else shows it. */
	texture: Value;
	/** Pixels from step to step, most steps, steps left out at the start. */
	pace: Value;
	/** Length of rays, thickness of objects, reflectance from which on a surface counts. */
	reach: Value;
	/** 1 or 0: rays end at the camera, hits are refined between steps, back faces are known. */
	search: Value;
	/** 1 or 0: fades towards the camera, screen borders, the end of the ray, back faces. */
	fades: Value;
}

export interface RayTextures {
	/** Those of gbuffer/gbuffer.ts. */
	velocityNormal: Value;
	specularRoughness: Value;
	backFaces: Value;
}

/** Distance where nothing is hit, of 1. */
const nowhere = 0.5;

/**
 * Follows the ray that is reflected at the present pixel. Gives how far to the right and down the frame shows what it hits,
 * how much that counts, and how far away it is: 0 at the surface itself, 1 at the horizon.
 */
export function traceReflection(
	{ texture, pace, reach, search, fades }: RayValues,
	{ velocityNormal, specularRoughness, backFaces }: RayTextures,
): Value {
	const { xy: size, z: reflectsSky } = texture;
	const result = vec4(0, 0, 0, nowhere).toVar();
	const distance = distanceAt(passUv).toVar();
	const reflectance = max(max(specularRoughness.r, specularRoughness.g), specularRoughness.b);
	tsl.If(reflectance.greaterThan(reach.z).and(distance.lessThan(farPlane.mul(0.999))), () => {
		const normal = readNormal(velocityNormal.zw).toVar();
		const from = viewPositionAt(passUv, distance).toVar();
		const viewDirection = viewDirectionTo(from).toVar();
		const ray = tsl.reflect(viewDirection, normal).toVar();
		// Depth comes in steps: a surface must not hit itself.
		from.addAssign(normal.mul(distance.mul(0.001)));
		const untilCamera = nearPlane.negate().sub(from.z).div(max(ray.z, 1e-6)).mul(0.99);
		const comesBack = ray.z.greaterThan(0).and(untilCamera.lessThan(reach.x)).toVar();
		const length = comesBack.select(untilCamera, reach.x).toVar();

		const start = toClipSpace(from).toVar();
		const end = toClipSpace(from.add(ray.mul(length))).toVar();
		const startAt = clipToUv(start).toVar();
		const span = clipToUv(end).sub(startAt).toVar();
		const pixels = span.mul(size).abs().toVar();
		const total = max(max(pixels.x, pixels.y), 1).toVar();
		// Perspective-correct interpolation: divided by this, distances grow evenly on the screen.
		const [startShare, endShare] = [start.w.reciprocal().toVar(), end.w.reciprocal().toVar()];
		const [startDistance, endDistance] = [
			from.z.negate().mul(startShare).toVar(),
			from.z.add(ray.z.mul(length)).negate().mul(endShare).toVar(),
		];
		const distanceOn = (share: Value) => mix(startDistance, endDistance, share).div(mix(startShare, endShare, share));

		const steps = min(total.div(pace.x), pace.y).toVar();
		steps.assign(comesBack.and(search.x.lessThan(0.5)).select(0, steps));
		const previousDistance = from.z.negate().toVar();
		const previousShare = float(0).toVar();
		const hit = float(-1).toVar();
		tsl.Loop({ start: int(1), end: int(steps.add(1)), type: "int" }, ({ i }) => {
			const share = min(float(i).mul(pace.x).div(total), 1).toVar();
			const at = startAt.add(span.mul(share)).toVar();
			tsl.If(at.x.lessThan(0).or(at.x.greaterThan(1), at.y.lessThan(0), at.y.greaterThan(1)), () => {
				tsl.Break();
			});
			const here = distanceOn(share).toVar();
			const front = distanceAt(at).toVar();
			const solid = search.z.greaterThan(0.5).select(max(backFaces.sample(at).x.sub(front), 0), reach.y);
			const isHit = here
				.greaterThan(front)
				.and(min(here, previousDistance).lessThan(front.add(solid)), front.lessThan(farPlane.mul(0.999)));
			tsl.If(isHit.and(float(i).greaterThanEqual(pace.z)), () => {
				hit.assign(share);
				tsl.Break();
			});
			previousDistance.assign(here);
			previousShare.assign(share);
		});
		tsl.If(hit.greaterThanEqual(0), () => {
			tsl.If(search.y.greaterThan(0.5), () => {
				tsl.Loop({ start: int(0), end: int(5), type: "int" }, () => {
					const middle = previousShare.add(hit).mul(0.5).toVar();
					const isBehind = distanceOn(middle).greaterThan(distanceAt(startAt.add(span.mul(middle))));
					hit.assign(isBehind.select(middle, hit));
					previousShare.assign(isBehind.select(previousShare, middle));
				});
			});
			// In the middle of a pixel: its neighbours may show something else.
			const at = startAt.add(span.mul(hit)).mul(size).floor().add(0.5).div(size).toVar();
			const travelled = viewPositionAt(at, distanceOn(hit)).sub(from).length().toVar();
			const weight = float(1).toVar();
			const fade = (isOn: Value, amount: Value) => weight.mulAssign(isOn.greaterThan(0.5).select(amount.clamp(0, 1), 1));
			fade(fades.x, tsl.smoothstep(0, 0.5, tsl.dot(ray, viewDirection.negate())).oneMinus());
			const border = min(min(at.x, at.x.oneMinus()), min(at.y, at.y.oneMinus()));
			fade(fades.y, tsl.smoothstep(0, 0.08, border));
			fade(fades.z, travelled.div(reach.x).oneMinus());
			fade(fades.w, tsl.smoothstep(-0.1, 0.1, tsl.dot(readNormal(velocityNormal.sample(at).zw), ray)).oneMinus());
			result.assign(vec4(vec2(at.sub(passUv)), weight, travelled.div(travelled.add(distance))));
		});
		tsl.If(hit.lessThan(0).and(ray.z.lessThan(0), reflectsSky.greaterThan(0.5)), () => {
			// All parallel rays end at one point of the sky.
			const at = clipToUv(toClipSpace(ray, 0)).toVar();
			const isSeen = at.x.greaterThan(0).and(at.x.lessThan(1), at.y.greaterThan(0), at.y.lessThan(1));
			tsl.If(isSeen.and(isUnlit(velocityNormal.sample(at).zw)), () => {
				// Slowly, since the sky goes on beyond the frame.
				const share = tsl.smoothstep(0, 0.4, at.y).mul(tsl.smoothstep(0, 0.08, min(at.x, at.x.oneMinus())));
				result.assign(vec4(vec2(at.sub(passUv)), fades.y.greaterThan(0.5).select(share, 1), 1));
			});
		});
	});
	return result;
}
