import { LightsNode, type NodeBuilder } from "three/webgpu";
import { meshRows } from "../parameters.ts";
import { tsl, type Value } from "../shaderWords.ts";
import { shadowShare } from "../shadows/shadowShader.ts";
import type { SurfaceShape } from "../surface/surfaceShape.ts";
import { forEachClusteredLight } from "./lightClusters.ts";
import { bitsInNumber } from "./lightMasks.ts";
import { lampReach, lightCount, lightKinds, readLight, shareInCone } from "./lightTable.ts";

const { float, vec3, vec4, int, min, max, dot, If, Loop, Continue } = tsl;

interface LightShare {
	directDiffuse: Value;
	directSpecular: Value;
}

/** Light from all around: it changes from the ground's colour to those of the sky, straight up. */
export interface SkyLight {
	up: Value;
	ground: Value;
	diffuse: Value;
	specular: Value;
}

interface LightingContext {
	reflectedLight: LightShare;
	irradiance: Value;
	radiance: Value;
	lightingModel: {
		direct(light: { lightDirection: Value; lightColor: Value; reflectedLight: LightShare }, builder: NodeBuilder): void;
		fromAllAround(light: SkyLight, builder: NodeBuilder): void;
	};
}

interface Shining {
	place: Value;
	diffuse: Value;
	toLight: Value;
	strength: Value;
	distance: Value;
}

/** One turn for each light that the table holds; the surface's own model says what becomes of the light. */
export class SurfaceLights extends LightsNode {
	private readonly shape: SurfaceShape;

	constructor(shape: SurfaceShape) {
		super();
		this.shape = shape;
	}

	override get hasLights(): boolean {
		return true;
	}

	override setupLights(builder: NodeBuilder, lightNodes: never[]): void {
		const context = builder.context as unknown as LightingContext; // made by the library for each surface
		const total = context.reflectedLight;
		total.directDiffuse.toStack();
		total.directSpecular.toStack();
		for (const light of [context.irradiance, context.radiance]) {
			light.toStack();
		}
		super.setupLights(builder, lightNodes);

		tsl.Fn(() => {
			if (this.shape.has("sizedLights") && this.shape.has("physical")) {
				surfaceRoughness.assign(tsl.roughness);
			}
			Loop({ start: int(0), end: lightCount, type: "int" }, ({ i }) => {
				if (this.shape.has("lightMask")) {
					If(isMasked(i), () => Continue());
				}
				this.addLight(i, context, builder);
			});
			if (this.shape.has("clustered")) {
				forEachClusteredLight((light) => this.addLight(light, context, builder));
			}
			if (this.shape.has("sizedLights") && this.shape.has("physical")) {
				tsl.roughness.assign(surfaceRoughness);
			}
			return undefined;
		}, "void")();
	}

	private addLight(index: Value, context: LightingContext, builder: NodeBuilder): void {
		const { shape } = this;
		const place = readLight(index, "place").toVar();
		const diffuse = readLight(index, "diffuse").toVar();
		const kind = place.w;

		// Parts for kinds that the scene doesn't have are left out: on some machines every branch costs.
		const toLight = vec3(0).toVar();
		const strength = float(1).toVar();
		/** Of a lamp; suns give their size as an angle. */
		const distance = float(1).toVar();
		const shineFromAfar = () => {
			toLight.assign(tsl.cameraViewMatrix.mul(vec4(place.xyz, 0)).xyz);
		};
		if (shape.has("lamps")) {
			If(kind.equal(lightKinds.directional).or(kind.equal(lightKinds.hemispheric)), shineFromAfar).Else(() => {
				this.shineFromNear(index, { place, diffuse, toLight, strength, distance });
			});
		} else {
			shineFromAfar();
		}
		const shine = () => this.shine(index, { place, diffuse, toLight, strength, distance }, context, builder);
		if (!shape.has("skyLights")) {
			shine();
			return;
		}
		If(kind.equal(lightKinds.hemispheric), () => {
			const [ground, specular] = [readLight(index, "direction").xyz, readLight(index, "specular").xyz];
			context.lightingModel.fromAllAround({ up: toLight, ground, diffuse: diffuse.xyz, specular }, builder);
		}).Else(shine);
	}

	private shineFromNear(index: Value, { place, diffuse, toLight, strength, distance }: Shining): void {
		const way = tsl.cameraViewMatrix.mul(vec4(place.xyz, 1)).xyz.sub(tsl.positionView).toVar();
		distance.assign(way.length());
		toLight.assign(way.div(max(distance, 1e-6)));
		strength.assign(this.falloff(distance, diffuse.w));
		if (!this.shape.has("spots")) {
			return;
		}
		If(place.w.equal(lightKinds.spot), () => {
			const direction = readLight(index, "direction").toVar();
			const cone = readLight(index, "cone").toVar();
			const forward = tsl.cameraViewMatrix.mul(vec4(direction.xyz, 0)).xyz;
			const angle = dot(toLight.negate(), forward).toVar();
			strength.mulAssign(shareInCone(angle, direction, cone));
		});
	}

	private shine(
		index: Value,
		{ place, diffuse, toLight, strength, distance }: Shining,
		context: LightingContext,
		builder: NodeBuilder,
	): void {
		const { shape } = this;
		if (shape.has("shadows")) {
			const cone = readLight(index, "cone").toVar();
			If(strength.greaterThan(0).and(cone.w.notEqual(0), meshRows.row("look").y.greaterThan(0)), () => {
				strength.mulAssign(shadowShare(shape, builder, { place, firstMap: cone.z, count: cone.w, toLight }));
			});
		}
		if (shape.has("sizedLights") && shape.has("physical")) {
			// A larger lamp mirrors as a larger spot.
			const size = readLight(index, "specular").w;
			tsl.roughness.assign(surfaceRoughness.add(size.div(max(distance, 1)).mul(0.5)).min(1));
		}
		const model = context.lightingModel;
		const total = context.reflectedLight;
		if (!shape.has("tintedHighlights")) {
			model.direct({ lightDirection: toLight, lightColor: diffuse.xyz.mul(strength).mul(Math.PI), reflectedLight: total }, builder);
			return;
		}
		// The model takes one colour, lights have two: give it the stronger of both and take back what was too much.
		const specular = readLight(index, "specular").toVar();
		const color = max(max(diffuse.xyz, specular.xyz), 1e-6).toVar();
		const share: LightShare = { directDiffuse: vec3(0).toVar(), directSpecular: vec3(0).toVar() };
		model.direct({ lightDirection: toLight, lightColor: color.mul(strength).mul(Math.PI), reflectedLight: share }, builder);
		total.directDiffuse.addAssign(share.directDiffuse.mul(diffuse.xyz.div(color)));
		total.directSpecular.addAssign(share.directSpecular.mul(specular.xyz.div(color)));
	}

	/** `inverseRange` is 0 for lights that reach everywhere, and less for measured ones. */
	private falloff(distance: Value, inverseRange: Value): Value {
		const share = distance.mul(inverseRange.abs()).toVar();
		// With the square of the distance, as from a lamp of some size: what stands close isn't blinded by it. A measured one is
		// a point.
		const isMeasured = inverseRange.lessThan(0);
		const away = distance.div(lampReach);
		const edge = min(share, 1).pow2().pow2().oneMinus();
		const physical = edge.mul(edge).div(max(away.mul(away).add(isMeasured.select(0, 1)), 1e-9));
		return this.shape.has("physicalFalloff") ? physical : isMeasured.select(physical, max(share.oneMinus(), 0));
	}
}

/** The surface's own, while lights change it for their highlights. */
const surfaceRoughness = tsl.property("float", "surfaceRoughness");

function isMasked(index: Value): Value {
	const row = meshRows.row("lights");
	const part = index.div(int(bitsInNumber));
	const bits = part.equal(int(0)).select(row.x, part.equal(int(1)).select(row.y, part.equal(int(2)).select(row.z, row.w)));
	const place = float(index.sub(part.mul(int(bitsInNumber))));
	return bits.div(place.exp2()).floor().mod(2).lessThan(0.5);
}
