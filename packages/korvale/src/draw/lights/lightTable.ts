import { DataTexture, FloatType, RGBAFormat } from "three/webgpu";
import { textureInput } from "../threeInternals/textureInput.ts";
import { tsl, type Value } from "../tsl.ts";

/** Values of a light, each of these a row of four numbers. */
export const lightRows = [
	/** Position, or the direction that it comes from; kind. */
	"position",
	/** Colour; 1 / range. */
	"diffuse",
	/** Colour of highlights; radius of the source. */
	"specular",
	/** Direction of a spot light, and its exponent; the ground's colour of a hemispheric light. */
	"direction",
	/** Cosine of the cone, factor of its edge, first shadow map, number of shadow maps. */
	"cone",
] as const;

export type LightRow = (typeof lightRows)[number];

export const lightKinds = { directional: 0, point: 1, spot: 2, hemispheric: 3 } as const;

const placeholder = new DataTexture(new Float32Array(lightRows.length * 4), lightRows.length, 1, RGBAFormat, FloatType);
placeholder.needsUpdate = true;
const lightTexture = textureInput(placeholder);

let shownCount = 0;

/** Number of lights in the table. */
export const lightCount = tsl
	.uniform(0, "int")
	.setGroup(tsl.renderGroup)
	.onRenderUpdate(() => shownCount);

export function readLight(index: Value, row: LightRow): Value {
	return lightTexture.load(tsl.ivec2(lightRows.indexOf(row), index));
}

/** All lights of a scene in a data texture, so that shaders stay the same when lights come and go. */
export class LightTable {
	count = 0;
	/** Those after them are only asked where they reach: see `LightClusters`. */
	private commonCount: number | null = null;
	private numbers = new Float32Array(0);
	private written = new Float32Array(0);
	private texture: DataTexture | null = null;

	begin(): void {
		this.count = 0;
		this.commonCount = null;
	}

	/** Lights that are added from now on are clustered ones. */
	beginClustered(): void {
		this.commonCount = this.count;
	}

	/** Gives the offset of the light's values in `block`. */
	add(): number {
		const size = lightRows.length * 4;
		if ((this.count + 1) * size > this.numbers.length) {
			const larger = new Float32Array(Math.max(8, this.count * 2) * size);
			larger.set(this.numbers);
			this.numbers = larger;
		}
		return this.count++ * size;
	}

	/** Keeps a light's index, but makes it a directional light without strength. */
	turnOff(light: number): void {
		const at = light * lightRows.length * 4;
		this.numbers.fill(0, at, at + lightRows.length * 4);
		this.numbers[at + lightRows.indexOf("position") * 4 + 1] = 1;
	}

	/** Sets a light's shadow maps; a negative number of them are cascades of a directional light. */
	setMaps(light: number, first: number, count: number): void {
		const at = (light * lightRows.length + lightRows.indexOf("cone")) * 4;
		this.numbers[at + 2] = first;
		this.numbers[at + 3] = count;
	}

	get block(): Float32Array {
		return this.numbers;
	}

	/** How much of the block is in use. */
	get length(): number {
		return this.count * lightRows.length * 4;
	}

	/** Uploads what has changed, and binds this table for the next drawn objects. */
	bind(): void {
		const { numbers } = this;
		shownCount = this.commonCount ?? this.count;
		if (numbers.length === 0) {
			lightTexture.value = placeholder;
			return;
		}
		if (numbers.length !== this.written.length) {
			this.texture?.dispose();
			this.written = numbers.slice();
			this.texture = new DataTexture(this.written, lightRows.length, numbers.length / lightRows.length / 4, RGBAFormat, FloatType);
			this.texture.needsUpdate = true;
		} else if (!isSame(numbers, this.written, this.length)) {
			this.written.set(numbers);
			this.texture!.needsUpdate = true;
		}
		lightTexture.value = this.texture!;
	}

	dispose(): void {
		this.texture?.dispose();
		this.texture = null;
		this.written = new Float32Array(0);
	}
}

function isSame(a: Float32Array, b: Float32Array, length: number): boolean {
	for (let index = 0; index < length; index++) {
		if (a[index] !== b[index]) {
			return false;
		}
	}
	return true;
}

/**
 * What a spot light sends in a direction, by the cosine of its angle to the light's own. Soft over a rim, so that the cone has
 * no stair-stepped edge, and no ring where the rim begins.
 */
export function spotAttenuation(angle: Value, direction: Value, cone: Value): Value {
	return tsl
		.max(angle, 0)
		.pow(direction.w)
		.mul(tsl.smoothstep(0, 1, angle.sub(cone.x).mul(cone.y)));
}

/** Centimetres at which half of a light's strength is left, with physically based falloff. */
export const physicalLightReach = 500;
