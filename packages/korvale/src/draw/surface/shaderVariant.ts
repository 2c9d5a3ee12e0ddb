import { type Slot, slots } from "./slots.ts";

/** Switches that change the shader itself. All other values are numbers that it reads. */
const surfaceFlags = [
	"physical",
	"lit",
	"flat",
	"vertexColors",
	"alphaTest",
	"physicalFalloff",
	"lightMask",
	"localLights",
	"spots",
	"skyLights",
	"tintedHighlights",
	"sizedLights",
	"ambientLight",
	"glowing",
	"environment",
	"blended",
	"premultiplied",
	"processed",
	"fog",
	"fogIsBlack",
	"fogIsWhite",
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
	"points",
	"skinned",
	"manyBones",
	"morphed",
	"edges",
	"sheenRoughnessFromMain",
	"sheenOwnRoughness",
	"maskFromThickness",
	"forwardNormal",
	"shadows",
	"poissonShadows",
	"pcfShadows",
	"pcssShadows",
	"exponentialShadows",
	"clustered",
	"iblShadows",
	"logarithmicDepth",
	"twofold",
	"behindAll",
] as const;

export type SurfaceFlag = (typeof surfaceFlags)[number];

const flagBits = Object.fromEntries(surfaceFlags.map((flag, index) => [flag, index])) as Record<SurfaceFlag, number>;
const slotIndices = Object.fromEntries(slots.map((slot, index) => [slot, index])) as Record<Slot, number>;

/**
 * What a surface's shader is made for. Surfaces of equal variant share one compiled shader, so a thousand materials don't
 * mean a thousand compilations. Filled anew for each material and frame, so it is made of few plain numbers.
 */
export class ShaderVariant {
	/** Flags as bits, 32 in each number. */
	private first = 0;
	private second = 0;
	private third = 0;
	/** 0: no such texture. See `SurfaceTextures` for the others. */
	private readonly uses = new Uint8Array(slots.length);

	clear(): void {
		this.first = this.second = this.third = 0;
		this.uses.fill(0);
	}

	set(flag: SurfaceFlag, value: boolean): void {
		const index = flagBits[flag];
		const bit = 1 << (index & 31);
		if (index < 32) {
			this.first = value ? this.first | bit : this.first & ~bit;
		} else if (index < 64) {
			this.second = value ? this.second | bit : this.second & ~bit;
		} else {
			this.third = value ? this.third | bit : this.third & ~bit;
		}
	}

	addFlags({ first, second, third }: ShaderVariant): void {
		this.first |= first;
		this.second |= second;
		this.third |= third;
	}

	has(flag: SurfaceFlag): boolean {
		const index = flagBits[flag];
		const bits = index < 32 ? this.first : index < 64 ? this.second : this.third;
		return (bits & (1 << (index & 31))) !== 0;
	}

	setUse(slot: Slot, use: number): void {
		this.uses[slotIndices[slot]] = use;
	}

	useOf(slot: Slot): number {
		return this.uses[slotIndices[slot]]!;
	}

	equals(other: ShaderVariant): boolean {
		if (this.first !== other.first || this.second !== other.second || this.third !== other.third) {
			return false;
		}
		for (let index = 0; index < this.uses.length; index++) {
			if (this.uses[index] !== other.uses[index]) {
				return false;
			}
		}
		return true;
	}

	copyFrom(other: ShaderVariant): void {
		this.first = other.first;
		this.second = other.second;
		this.third = other.third;
		this.uses.set(other.uses);
	}

	get key(): string {
		return `${this.first},${this.second},${this.third}|${this.uses.join()}`;
	}
}
