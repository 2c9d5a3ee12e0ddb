import { LightsNode, type NodeBuilder } from "three/webgpu";
import { shadowFactor } from "../shadows/shadowShader.ts";
import type { ShaderVariant } from "../surface/shaderVariant.ts";
import { tsl, type Value } from "../tsl.ts";
import { meshRows } from "../valueTable.ts";
import { forEachClusteredLight } from "./lightClusters.ts";
import { bitsInNumber } from "./lightMasks.ts";
import { lightCount, lightKinds, physicalLightReach, readLight, spotAttenuation } from "./lightTable.ts";

const { float, vec3, vec4, int, min, max, dot, If, Loop, Continue } = tsl;

interface LightShare {
	directDiffuse: Value;
	directSpecular: Value;
}

/** Hemispheric light: it changes from the ground's colour to those of the sky, straight up. */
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
		hemispheric(light: SkyLight, builder: NodeBuilder): void;
	};
}

interface LightSample {
	position: Value;
	diffuse: Value;
	toLight: Value;
	strength: Value;
	distance: Value;
}

/** One iteration for each light in the table; the surface's own lighting model says what becomes of the light. */
export class SurfaceLights extends LightsNode {
	private readonly variant: ShaderVariant;

	constructor(variant: ShaderVariant) {
		super();
		this.variant = variant;
	}

	override get hasLights(): boolean {
		return true;
	}

	override setupLights(builder: NodeBuilder, lightNodes: never[]): void {
		const context = builder.context as unknown as LightingContext; // made by three.js for each surface
		const total = context.reflectedLight;
		total.directDiffuse.toStack();
		total.directSpecular.toStack();
		for (const light of [context.irradiance, context.radiance]) {
			light.toStack();
		}
		super.setupLights(builder, lightNodes);

		tsl.Fn(() => {
			if (this.variant.has("sizedLights") && this.variant.has("physical")) {
				surfaceRoughness.assign(tsl.roughness);
			}
			Loop({ start: int(0), end: lightCount, type: "int" }, ({ i }) => {
				if (this.variant.has("lightMask")) {
					If(isMasked(i), () => Continue());
				}
				this.addLight(i, context, builder);
			});
			if (this.variant.has("clustered")) {
				forEachClusteredLight((light) => this.addLight(light, context, builder));
			}
			if (this.variant.has("sizedLights") && this.variant.has("physical")) {
				tsl.roughness.assign(surfaceRoughness);
			}
			return undefined;
		}, "void")();
	}

	private addLight(index: Value, context: LightingContext, builder: NodeBuilder): void {
		const { variant } = this;
		const position = readLight(index, "position").toVar();
		const diffuse = readLight(index, "diffuse").toVar();
		const kind = position.w;

		// Parts for kinds that the scene doesn't have are left out: on some machines every branch costs.
		const toLight = vec3(0).toVar();
		const strength = float(1).toVar();
		/** Of a point or spot light; directional ones give their size as an angle. */
		const distance = float(1).toVar();
		const readDistantLight = () => {
			toLight.assign(tsl.cameraViewMatrix.mul(vec4(position.xyz, 0)).xyz);
		};
		if (variant.has("localLights")) {
			If(kind.equal(lightKinds.directional).or(kind.equal(lightKinds.hemispheric)), readDistantLight).Else(() => {
				this.readLocalLight(index, { position, diffuse, toLight, strength, distance });
			});
		} else {
			readDistantLight();
		}
		const apply = () => this.applyLight(index, { position, diffuse, toLight, strength, distance }, context, builder);
		// Of many lamps, most don't reach this pixel.
		const applyLight = variant.has("lightMask") ? () => void If(strength.greaterThan(0), apply) : apply;
		if (!variant.has("skyLights")) {
			applyLight();
			return;
		}
		If(kind.equal(lightKinds.hemispheric), () => {
			const [ground, specular] = [readLight(index, "direction").xyz, readLight(index, "specular").xyz];
			context.lightingModel.hemispheric({ up: toLight, ground, diffuse: diffuse.xyz, specular }, builder);
		}).Else(applyLight);
	}

	private readLocalLight(index: Value, { position, diffuse, toLight, strength, distance }: LightSample): void {
		const offset = tsl.cameraViewMatrix.mul(vec4(position.xyz, 1)).xyz.sub(tsl.positionView).toVar();
		distance.assign(offset.length());
		toLight.assign(offset.div(max(distance, 1e-6)));
		strength.assign(this.falloff(distance, diffuse.w));
		if (!this.variant.has("spots")) {
			return;
		}
		If(position.w.equal(lightKinds.spot), () => {
			const direction = readLight(index, "direction").toVar();
			const cone = readLight(index, "cone").toVar();
			const forward = tsl.cameraViewMatrix.mul(vec4(direction.xyz, 0)).xyz;
			const angle = dot(toLight.negate(), forward).toVar();
			strength.mulAssign(spotAttenuation(angle, direction, cone));
		});
	}

	private applyLight(
		index: Value,
		{ position, diffuse, toLight, strength, distance }: LightSample,
		context: LightingContext,
		builder: NodeBuilder,
	): void {
		const { variant } = this;
		if (variant.has("shadows")) {
			const cone = readLight(index, "cone").toVar();
			If(strength.greaterThan(0).and(cone.w.notEqual(0), meshRows.row("look").y.greaterThan(0)), () => {
				strength.mulAssign(shadowFactor(variant, builder, { position, firstMap: cone.z, count: cone.w, toLight }));
			});
		}
		if (variant.has("sizedLights") && variant.has("physical")) {
			// A larger light has a larger highlight.
			const size = readLight(index, "specular").w;
			tsl.roughness.assign(surfaceRoughness.add(size.div(max(distance, 1)).mul(0.5)).min(1));
		}
		const model = context.lightingModel;
		const total = context.reflectedLight;
		if (!variant.has("tintedHighlights")) {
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

	/** `inverseRange` is 0 for lights that reach everywhere, and negative for photometric ones. */
	private falloff(distance: Value, inverseRange: Value): Value {
		const share = distance.mul(inverseRange.abs()).toVar();
		// With the square of the distance, as from a light of some size: what stands close isn't blinded by it. A photometric one
		// is a point.
		const isMeasured = inverseRange.lessThan(0);
		const relativeDistance = distance.div(physicalLightReach);
		const edge = min(share, 1).pow2().pow2().oneMinus();
		const physical = edge.mul(edge).div(max(relativeDistance.mul(relativeDistance).add(isMeasured.select(0, 1)), 1e-9));
		return this.variant.has("physicalFalloff") ? physical : isMeasured.select(physical, max(share.oneMinus(), 0));
	}
}

/** The surface's own, while lights change it for their highlights. */
const surfaceRoughness = tsl.property("float", "surfaceRoughness");

function isMasked(index: Value): Value {
	const number = index.div(int(bitsInNumber));
	const row = number.lessThan(int(4)).select(meshRows.row("lights"), meshRows.row("moreLights")).toVar();
	const part = number.mod(int(4));
	const bits = part.equal(int(0)).select(row.x, part.equal(int(1)).select(row.y, part.equal(int(2)).select(row.z, row.w)));
	const position = float(index.sub(number.mul(int(bitsInNumber))));
	return bits.div(position.exp2()).floor().mod(2).lessThan(0.5);
}
