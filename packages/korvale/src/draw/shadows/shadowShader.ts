// How much of a light reaches a surface, read from the scene's shadow atlas.

import { DepthTexture, FloatType, type NodeBuilder, type Texture } from "three/webgpu";
import type { ShaderVariant } from "../surface/shaderVariant.ts";
import { detailsOf } from "../threeInternals/internals.ts";
import { textureInput } from "../threeInternals/textureInput.ts";
import { type Operand, tsl, type Value } from "../tsl.ts";
import { type MapRow, readMap } from "./shadowTable.ts";

const { vec2, vec4, float, int, ivec2, mix, max, min, dot, If, Loop } = tsl;

/** Numbers of the filters in the table. */
export const filterKinds = { hard: 0, poisson: 1, percentageCloser: 2, contactHardening: 3, exponential: 4, closeExponential: 5 } as const;

const emptyAtlas = new DepthTexture(1, 1, FloatType);
const atlas = textureInput(emptyAtlas);

export function setShadowAtlas(texture: Texture | null): void {
	atlas.value = texture ?? emptyAtlas;
}

/** Points spread evenly over a disc, by the golden angle. */
function discPoint(index: Value, count: number, rotation: Value): Value {
	const angle = index.mul(2.39996323).add(rotation);
	return vec2(tsl.cos(angle), tsl.sin(angle)).mul(index.add(0.5).div(count).sqrt());
}

interface Map {
	read(row: MapRow): Value;
	/** Distance from the light to the nearest caster, at a position on the map in texels. */
	distanceAt(position: Value): Value;
}

function openMap(index: Value, isFlipped: boolean): Map {
	const tile = readMap(index, "tile").toVar();
	const range = readMap(index, "range").toVar();
	return {
		read: (row) => (row === "tile" ? tile : row === "range" ? range : readMap(index, row)),
		distanceAt: (position) => distanceOnMap(tile, range, position, isFlipped),
	};
}

function distanceOnMap(tile: Value, range: Value, position: Value, isFlipped: boolean): Value {
	const height = tsl.textureSize(atlas, int(0)).y;
	const inside = position.clamp(0, tile.z.sub(1)).add(tile.xy).toVar();
	const row = isFlipped ? int(height).sub(int(1)).sub(int(inside.y)) : int(inside.y);
	const depth = atlas.load(ivec2(int(inside.x), row)).x;
	const linear = mix(range.x, range.y, depth);
	const perspective = range.x.mul(range.y).div(range.y.sub(depth.mul(range.y.sub(range.x))));
	// Where the map is empty, rounding errors must not create a caster just before the far plane.
	return depth.greaterThan(0.99999).select(1e9, range.z.greaterThan(0.5).select(perspective, linear));
}

/** The light uses `count` maps from `firstMap` on. A negative `count` means cascades of a directional light. */
export function shadowFactor(
	variant: ShaderVariant,
	builder: NodeBuilder,
	light: { position: Value; firstMap: Value; count: Value; toLight: Value },
): Value {
	const noise = tsl.dot(tsl.screenCoordinate.xy, vec2(0.06711056, 0.00583715)).fract().mul(52.9829189).fract().toVar();
	const here = { position: tsl.positionWorld, distance: tsl.positionView.z.negate() };
	const index = int(chooseMap(light, here, noise)).toVar();
	const map = openMap(index, detailsOf(builder).isFlipY());
	const tile = map.read("tile");
	const range = map.read("range");
	const filter = map.read("filter").toVar();
	const softness = map.read("softness").toVar();
	const blur = softness.x;

	// Moved slightly off the surface, so that it doesn't shadow itself: farther if the light only grazes it.
	const normal = tsl.normalViewGeometry.transformDirection(tsl.cameraWorldMatrix).toVar();
	const toLight = light.toLight.transformDirection(tsl.cameraWorldMatrix).toVar();
	const facing = dot(normal, toLight).toVar();
	const depthRow = map.read("depth").toVar();
	const away = dot(depthRow, vec4(tsl.positionWorld, 1)).toVar();
	const pixel = tile.w.mul(range.z.greaterThan(0.5).select(away, 1)).toVar();
	// Depth is measured along the axis of a spot light's map, so a surface may be inclined to that even if it faces the light.
	const along = dot(normal, depthRow.xyz).toVar();
	const slope = max(min(facing.mul(facing), along.mul(along)).oneMinus(), 0)
		.sqrt()
		.toVar();
	// How much nearer to the light the surface itself is one texel further on.
	const grade = pixel.mul(min(slope.div(max(facing.abs(), 0.05)), 4)).toVar();
	const lift = normal.mul(facing.sign()).mul(pixel.mul(slope.mul(1.5).add(0.3)).add(filter.w));
	const position = vec4(tsl.positionWorld.add(lift), 1).toVar();

	const w = dot(map.read("mapW"), position).toVar();
	const at = vec2(dot(map.read("mapX"), position), dot(map.read("mapY"), position))
		.div(w)
		.mul(tile.z)
		.toVar();
	const distance = dot(depthRow, position).sub(pixel.mul(0.3).add(filter.z)).toVar();
	// Surfaces beyond the far plane are still in the shadow, so only the position on the map is checked.
	const isInside = at.x.greaterThan(0).and(at.y.greaterThan(0), at.x.lessThan(tile.z), at.y.lessThan(tile.z), w.greaterThan(0));

	const lit = float(1).toVar();
	If(isInside, () => {
		const isLit = (offset: Value, spread: Operand = 0) =>
			map.distanceAt(at.add(offset)).add(grade.mul(spread)).greaterThanEqual(distance).select(1, 0);
		const kind = filter.x;
		lit.assign(isLit(vec2(0, 0)));
		if (variant.has("poissonShadows")) {
			If(kind.equal(filterKinds.poisson), () => {
				lit.assign(average(8, (i) => isLit(discPoint(i, 8, noise.mul(6.28)).mul(blur), blur)));
			});
		}
		if (variant.has("pcfShadows")) {
			If(kind.equal(filterKinds.percentageCloser), () => {
				// The tolerance is limited to the surface's own slope. Otherwise, light would leak through roofs.
				lit.assign(
					filterPercentageCloser(at, blur, (position) => {
						const offset = position.sub(at).toVar();
						return isLit(offset, offset.length());
					}),
				);
			});
		}
		if (variant.has("pcssShadows")) {
			If(kind.equal(filterKinds.contactHardening), () => {
				lit.assign(filterContactHardening(map, at, distance, { grade, noise, blur }));
			});
		}
		if (variant.has("exponentialShadows")) {
			If(kind.greaterThanEqual(filterKinds.exponential), () => {
				const steepness = kind.equal(filterKinds.exponential).select(30, 150).div(range.y.sub(range.x));
				const leak = (offset: Value) =>
					tsl.exp(
						max(distance.sub(map.distanceAt(at.add(offset))), 0)
							.mul(steepness)
							.negate(),
					);
				lit.assign(average(12, (i) => leak(discPoint(i, 12, noise.mul(6.28)).mul(blur.add(0.7)))));
			});
		}
	});
	// A lighter penumbra lets more of the light through where the shadow only begins.
	const soft = lit.pow(max(softness.y, 0.001));
	return mix(filter.y, 1, lit.greaterThan(0).select(soft, 0));
}

function average(count: number, read: (index: Value) => Value): Value {
	const sum = float(0).toVar();
	Loop({ start: int(0), end: int(count), type: "int" }, ({ i }) => {
		sum.addAssign(read(float(i)));
	});
	return sum.div(count);
}

/** Percentage-closer filtering: each texel around counts by how much of it the filter covers, so there are no patterns or steps. */
function filterPercentageCloser(at: Value, blur: Value, isLit: (position: Value) => Value): Value {
	const corner = at.sub(0.5).sub(blur).floor().toVar();
	const rest = at.sub(0.5).sub(blur).sub(corner).toVar();
	const width = blur.mul(2).add(1).toVar();
	const sum = float(0).toVar();
	const end = int(width.add(1.5)).toVar();
	const weight = (step: Value, part: Value) => step.equal(0).select(part.oneMinus(), step.equal(width).select(part, 1));
	Loop({ start: int(0), end, type: "int" }, { start: int(0), end, type: "int" }, ({ i, j }) => {
		const step = vec2(float(i), float(j)).toVar();
		sum.addAssign(isLit(corner.add(step).add(0.5)).mul(weight(step.x, rest.x)).mul(weight(step.y, rest.y)));
	});
	return sum.div(width.mul(width));
}

/** Samples for the blocker search, and for the light. With fewer, a wide penumbra falls apart into dots. */
const blockerSamples = 40;
const blockerRings = 5;
const filterSamples = 64;

/** Contact hardening (PCSS): sharp where the blocker is near, soft where it is far. */
function filterContactHardening(
	map: Map,
	at: Value,
	distance: Value,
	{ grade, noise, blur }: Record<"grade" | "noise" | "blur", Value>,
): Value {
	const size = blur.mul(map.read("tile").z).toVar();
	const rotation = noise.mul(6.28).toVar();
	const range = map.read("range");
	/** How wide a penumbra is whose blocker lies at this distance from the light. */
	const penumbraOf = (blocker: Value) => {
		const gap = distance.sub(blocker);
		const spread = range.z.greaterThan(0.5).select(gap.div(max(blocker, 0.001)), gap.div(range.y.sub(range.x)).mul(2));
		return min(max(size.mul(spread), 0.7), size);
	};
	const blockers = float(0).toVar();
	const count = float(0).toVar();
	Loop({ start: int(0), end: int(blockerSamples), type: "int" }, ({ i }) => {
		// Each ring has as many samples as the next larger one, since a blocker may be near and small, or far and large.
		const angle = float(i).mul(2.39996323).add(rotation);
		const away = size.mul(float(i).add(1).div(blockerSamples).oneMinus().mul(blockerRings).negate().exp2()).toVar();
		const offset = vec2(tsl.cos(angle), tsl.sin(angle)).mul(away).toVar();
		const seen = map.distanceAt(at.add(offset)).toVar();
		// The shadow of a near blocker ends before it comes here.
		If(
			seen
				.add(away.mul(grade))
				.lessThan(distance)
				.and(away.lessThanEqual(penumbraOf(seen).add(1))),
			() => {
				blockers.addAssign(seen);
				count.addAssign(1);
			},
		);
	});
	const lit = float(1).toVar();
	If(count.greaterThan(0.5), () => {
		const radius = penumbraOf(blockers.div(count)).toVar();
		lit.assign(
			average(filterSamples, (i) => {
				const offset = discPoint(i, filterSamples, rotation).mul(radius).toVar();
				return map.distanceAt(at.add(offset)).add(offset.length().mul(grade)).greaterThanEqual(distance).select(1, 0);
			}),
		);
	});
	return lit;
}

/** A point in the world, and how far it is from the camera along its axis. */
interface WorldPoint {
	position: Value;
	distance: Value;
}

/**
 * Tests several points one after the other for whether the light reaches them (1 or 0), with one texel each. The values of a map
 * are only read when the next point is on another one.
 */
export function openVolumetricMaps(light: { position: Value; firstMap: Value; count: Value }, builder: NodeBuilder) {
	const isFlipped = detailsOf(builder).isFlipY();
	const known = int(-1).toVar();
	const names = ["tile", "range", "mapX", "mapY", "mapW", "depth"] as const;
	const rows = Object.fromEntries(names.map((name) => [name, vec4(0, 0, 0, 0).toVar()])) as Record<(typeof names)[number], Value>;
	return (point: WorldPoint & { noise: Value }): Value => {
		const index = int(chooseMap(light, point, point.noise)).toVar();
		If(index.notEqual(known), () => {
			known.assign(index);
			for (const name of names) {
				rows[name].assign(readMap(index, name));
			}
		});
		const size = rows.tile.z;
		const position = vec4(point.position, 1).toVar();
		const w = dot(rows.mapW, position).toVar();
		const at = vec2(dot(rows.mapX, position), dot(rows.mapY, position)).div(w).mul(size).toVar();
		const isInside = at.x.greaterThan(0).and(at.y.greaterThan(0), at.x.lessThan(size), at.y.lessThan(size), w.greaterThan(0));
		const isHidden = distanceOnMap(rows.tile, rows.range, at, isFlipped).lessThan(dot(rows.depth, position));
		return isInside.and(isHidden).select(0, 1);
	};
}

/** The face of a point light's cube, the cascade of a directional light, else the only map. */
function chooseMap(
	{ position, firstMap, count }: { position: Value; firstMap: Value; count: Value },
	point: WorldPoint,
	noise: Value,
): Value {
	const chosen = float(firstMap).toVar();
	If(count.equal(6), () => {
		const offset = point.position.sub(position.xyz).toVar();
		const size = offset.abs().toVar();
		const side = (value: Value) => value.lessThan(0).select(1, 0);
		const face = size.x
			.greaterThanEqual(max(size.y, size.z))
			.select(side(offset.x), size.y.greaterThanEqual(size.z).select(side(offset.y).add(2), side(offset.z).add(4)));
		chosen.addAssign(face);
	}).ElseIf(count.lessThan(0), () => {
		const depth = point.distance.toVar();
		Loop({ start: int(0), end: int(count.negate().sub(1)), type: "int" }, ({ i }) => {
			const { x: end, y: blend } = readMap(int(firstMap).add(i), "cascade");
			// Where two cascades meet, neighbouring pixels alternate, so that no line shows.
			If(depth.greaterThan(end.sub(end.mul(blend).mul(noise))), () => {
				chosen.assign(firstMap.add(float(i)).add(1));
			});
		});
	});
	return chosen;
}
