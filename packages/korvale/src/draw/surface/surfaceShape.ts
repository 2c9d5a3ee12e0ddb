import { type Slot, slots } from "./slots.ts";

/** Switches that change the shader itself. All other values are numbers that it reads. */
export const surfaceFlags = [
	"physical",
	"lit",
	"flat",
	"vertexColors",
	"vertexAlpha",
	"alphaTest",
	"physicalFalloff",
	"lightMask",
	"lamps",
	"spots",
	"skyLights",
	"tintedHighlights",
	"sizedLights",
	"ambientLight",
	"glowing",
	"surroundings",
	"blended",
	"premultiplied",
	"processed",
	"fog",
	"clipped",
	"overlay",
	"parallax",
	"parallaxOcclusion",
	"objectSpaceBump",
	"specularWorkflow",
	"metallicFromBlue",
	"roughnessFromGreen",
	"roughnessFromAlpha",
	"ambientFromRed",
	"ambientInGray",
	"onlyMetallicReflectance",
	"smoothnessFromAlpha",
	"smoothnessFromColor",
	"baseAlpha",
	"opacityFromColor",
	"lightmapAsShadow",
	"sheen",
	"iridescence",
	"coat",
	"anisotropy",
	"refraction",
	"translucency",
	"specularOverAlpha",
	"radianceOverAlpha",
	"horizonOcclusion",
	"radianceOcclusion",
	"specularAntiAliasing",
	"skybox",
	"lines",
	"skinned",
	"manyBones",
	"morphed",
	"edges",
	"sheenRoughnessFromMain",
	"sheenOwnRoughness",
	"softAmbient",
	"maskFromThickness",
	"forwardNormal",
	"shadows",
	"poissonShadows",
	"evenShadows",
	"contactShadows",
	"exponentialShadows",
	"clustered",
] as const;

export type SurfaceFlag = (typeof surfaceFlags)[number];

const flagPlaces = new Map<string, number>(surfaceFlags.map((flag, index) => [flag, index]));

/**
 * What a surface's shader looks like. Surfaces of equal shape share one compiled shader, so a thousand materials don't
 * mean a thousand compilations. Filled anew for each picture without making garbage, then compared.
 */
export class SurfaceShape {
	private readonly flags = new Uint8Array(surfaceFlags.length);
	/** 0: no such picture. Else 1 + the set of texture coordinates, or 16 + the way a reflection is looked up. */
	private readonly uses = new Uint8Array(slots.length);

	clear(): void {
		this.flags.fill(0);
		this.uses.fill(0);
	}

	set(flag: SurfaceFlag, value: boolean): void {
		this.flags[flagPlaces.get(flag)!] = value ? 1 : 0;
	}

	has(flag: SurfaceFlag): boolean {
		return this.flags[flagPlaces.get(flag)!] === 1;
	}

	setUse(slot: Slot, use: number): void {
		this.uses[slots.indexOf(slot)] = use;
	}

	useOf(slot: Slot): number {
		return this.uses[slots.indexOf(slot)]!;
	}

	equals(other: SurfaceShape): boolean {
		return isSame(this.flags, other.flags) && isSame(this.uses, other.uses);
	}

	copyFrom(other: SurfaceShape): void {
		this.flags.set(other.flags);
		this.uses.set(other.uses);
	}

	get key(): string {
		return `${this.flags.join("")}|${this.uses.join(",")}`;
	}
}

function isSame(a: Uint8Array, b: Uint8Array): boolean {
	for (let index = 0; index < a.length; index++) {
		if (a[index] !== b[index]) {
			return false;
		}
	}
	return true;
}
