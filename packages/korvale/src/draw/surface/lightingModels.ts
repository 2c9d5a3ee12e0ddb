/*
 * Adds up diffuse and specular light for two kinds of surface. The plain model adds each light's
 * share in `direct` and the diffuse share of the surroundings in `indirect`, both into sums that
 * the caller passes in. The physical one leaves the calculation to three.js and chooses its
 * layers.
 */
import { LightingModel, type NodeBuilder, PhysicalLightingModel } from "three/webgpu";
import { tsl, type Value } from "../shaderWords.ts";
import { surfaceRows } from "./surfaceRows.ts";
import type { SurfaceShape } from "./surfaceShape.ts";

interface Light {
	lightDirection: Value;
	lightColor: Value;
	reflectedLight: { directDiffuse: Value; directSpecular: Value };
}

interface Surroundings {
	irradiance: Value;
	reflectedLight: { indirectDiffuse: Value; indirectSpecular: Value };
}

/** Plain shading: a matt colour, and highlights of any colour and sharpness. Lights come in multiplied by pi. */
export class StandardModel extends LightingModel {
	override direct(light: never): void {
		const { lightDirection, lightColor, reflectedLight } = light as Light;
		const facing = tsl.normalView.dot(lightDirection).clamp();
		const half = lightDirection.add(tsl.positionViewDirection).normalize();
		const sharpness = surfaceRows.row("surface").w;
		// Without the last factor, surfaces turned away from the light could still shine, as the
		// half vector also leans towards the camera. The floor keeps the exponent above 0.
		const highlight = tsl.normalView.dot(half).clamp().pow(tsl.max(sharpness, 0.0001)).mul(facing.greaterThan(0).select(1, 0));
		const color = lightColor.div(Math.PI).toVar();
		reflectedLight.directDiffuse.addAssign(color.mul(facing).mul(tsl.diffuseColor.rgb));
		reflectedLight.directSpecular.addAssign(color.mul(highlight).mul(surfaceRows.row("specular").rgb));
	}

	override indirect(builder: NodeBuilder): void {
		const { irradiance, reflectedLight } = builder.context as unknown as Surroundings;
		reflectedLight.indirectDiffuse.addAssign(irradiance.div(Math.PI).mul(tsl.diffuseColor.rgb));
	}
}

export class PhysicalModel extends PhysicalLightingModel {
	constructor(shape: SurfaceShape) {
		// three.js takes these by position, so their order matters.
		super(shape.has("coat"), shape.has("sheen"), shape.has("iridescence"), shape.has("anisotropy"));
	}
}
