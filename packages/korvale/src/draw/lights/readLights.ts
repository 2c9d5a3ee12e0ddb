import type { ClusteredLightContainer, DirectionalLight, HemisphericLight, Light, SpotLight } from "../../lights/index.ts";
import { photometricFactor } from "../../lights/photometricFactor.ts";
import type { Color3 } from "../../maths/color.ts";
import { Vector3 } from "../../maths/vector3.ts";
import { WarnOnce } from "../../misc/warnOnce.ts";
import type { Scene } from "../../scene/index.ts";
import type { ShaderVariant } from "../surface/shaderVariant.ts";
import { type LightTable, lightKinds, lightRows, physicalLightReach } from "./lightTable.ts";

const direction = new Vector3();
const [index, diffuse, specular, aim, cone] = lightRows.map((_, index) => index * 4) as [number, number, number, number, number];

function writeRow(block: Float32Array, at: number, x: number, y: number, z: number, w: number): void {
	block[at] = x;
	block[at + 1] = y;
	block[at + 2] = z;
	block[at + 3] = w;
}

function writeColor(block: Float32Array, at: number, color: Color3, strength: number, last: number): void {
	writeRow(block, at, color.r * strength, color.g * strength, color.b * strength, last);
}

/** The light's direction in the world, with length 1. */
function aimOf(light: DirectionalLight | SpotLight | HemisphericLight): Vector3 {
	Vector3.TransformDirection(light.direction, light.worldMatrix, direction);
	return direction.lengthSquared() > 0 ? direction.normalize() : direction.set(0, -1, 0);
}

/** The lights that are switched on, in the order of the table. */
export function enabledLights(scene: Scene): Light[] {
	return scene.lightsEnabled ? scene.lights.filter((light) => light.isEnabled() && isDrawn(light)) : [];
}

const drawnClasses = ["HemisphericLight", "DirectionalLight", "PointLight", "SpotLight"];

/** Containers only hold others, which are read on their own. */
export function isDrawn(light: Light): boolean {
	const name = light.getClassName();
	const isKnown = drawnClasses.includes(name);
	if (!isKnown && name !== "ClusteredLightContainer") {
		WarnOnce(`Nothing here draws lights of the class "${name}": "${light.name}" has no effect.`);
	}
	return isKnown;
}

/** The first container that holds lights, which its own switch turns off together. */
export function findClustered(scene: Scene): ClusteredLightContainer | null {
	if (!scene.lightsEnabled) {
		return null;
	}
	const isFull = (light: Light) =>
		light.getClassName() === "ClusteredLightContainer" && light.isEnabled() && (light as ClusteredLightContainer).lights.length > 0;
	return (scene.lights.find(isFull) as ClusteredLightContainer | undefined) ?? null; // told by its class name
}

/** Also those that are off. */
export const listClustered = (scene: Scene): Light[] =>
	scene.lights.flatMap((light) => (light.getClassName() === "ClusteredLightContainer" ? (light as ClusteredLightContainer).lights : [])); // told by its class name

/** Lights in the container are in no list of the scene, so their transforms aren't updated elsewhere. */
export function readClustered(container: ClusteredLightContainer, table: LightTable): Light[] {
	const lights = container.lights.filter((light) => light.isEnabled());
	table.beginClustered();
	for (const light of lights) {
		light.getWorldMatrix();
		writeLight(light, table, container.maxRange);
	}
	return lights;
}

/** Which parts of the shader these lights need. */
export function flagLights(lights: readonly Light[], flags: ShaderVariant): void {
	flags.clear();
	for (const light of lights) {
		const kind = light.getClassName();
		if (kind === "HemisphericLight") {
			flags.set("skyLights", true);
		} else if (kind !== "DirectionalLight") {
			flags.set("localLights", true);
		}
		if (kind === "SpotLight") {
			flags.set("spots", true);
		}
		if (light.radius > 0.001) {
			flags.set("sizedLights", true);
		}
		if (kind !== "HemisphericLight" && !light.diffuse.equals(light.specular)) {
			flags.set("tintedHighlights", true);
		}
	}
}

export function readLights(lights: readonly Light[], table: LightTable): void {
	table.begin();
	for (const light of lights) {
		writeLight(light, table);
	}
}

/**
 * From photometric units to the table's: there a strength of 1 shows a white surface white. A point or spot light falls off
 * from `physicalLightReach` units on, where the square of the distance counts as 1.
 */
function measuredFactor(light: Light): number {
	const units = light.worldUnitsPerMeter;
	if (units === null) {
		return 1;
	}
	const isNear = "position" in light && light.getClassName() !== "DirectionalLight";
	return (isNear ? (units / physicalLightReach) ** 2 : 1) / Math.PI;
}

/** How strong a light is, in the table's unit. */
export function strengthOf(light: Light): number {
	return light.intensity * photometricFactor(light) * measuredFactor(light);
}

/** Positions and directions are mirrored along z, as everything that is drawn. */
function writeLight(light: Light, table: LightTable, maxRange = Number.POSITIVE_INFINITY): void {
	const kind = light.getClassName();
	const at = table.add();
	const { block } = table;
	const { m } = light.worldMatrix;
	const isLocal = kind === "PointLight" || kind === "SpotLight";
	const range = Math.min(light.worldRange, maxRange);
	const strength = isLocal && range <= 0 ? 0 : strengthOf(light);
	const inverseRange = range > 0 && range < 1e30 ? 1 / range : 0;
	// Less than 0 tells the shader of a light in photometric units.
	writeColor(block, at + diffuse, light.diffuse, strength, light.unitsPerMeter === null ? inverseRange : -inverseRange || -1e-30);
	writeColor(block, at + specular, light.specular, strength, light.radius);
	writeRow(block, at + cone, -2, 1, 0, 0);
	if (kind === "DirectionalLight" || kind === "HemisphericLight") {
		const { x, y, z } = aimOf(light as DirectionalLight); // both have a direction
		const isSun = kind === "DirectionalLight";
		const side = isSun ? -1 : 1;
		writeRow(block, at + index, x * side, y * side, -z * side, isSun ? lightKinds.directional : lightKinds.hemispheric);
		if (!isSun) {
			writeColor(block, at + aim, (light as HemisphericLight).groundColor, strength, 0); // told by its class name
		}
		return;
	}
	const isSpot = kind === "SpotLight";
	writeRow(block, at + index, m[12]!, m[13]!, -m[14]!, isSpot ? lightKinds.spot : lightKinds.point);
	if (isSpot) {
		const spot = light as SpotLight; // told by its class name
		const { x, y, z } = aimOf(spot);
		const edge = Math.cos(spot.angle / 2);
		const hasInnerCone = spot.innerAngle > 0 || spot.unitsPerMeter !== null;
		const rim = hasInnerCone ? Math.cos(spot.innerAngle / 2) - edge : 0.02 * (1 - edge);
		// As good as 0, with which GPUs give no number at the cone's side.
		writeRow(block, at + aim, x, y, -z, hasInnerCone ? 1e-6 : spot.exponent);
		writeRow(block, at + cone, edge, 1 / Math.max(rim, 1e-5), 0, 0);
	}
}
