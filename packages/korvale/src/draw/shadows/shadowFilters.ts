/*
 * Turns the filter name and settings of a generator into what the shadow shader needs: a variant
 * flag, which `ShadowMaps` sets while it prepares a frame, and six numbers, which it writes for
 * each map of the light. Both come from one record, so a new filter name needs an entry there.
 */
import type { ShadowGenerator } from "../../lights/index.ts";
import type { SurfaceFlag } from "../surface/shaderVariant.ts";
import { asCascaded } from "./fitShadowCameras.ts";
import { filterKinds } from "./shadowShader.ts";

interface Filter {
	kind: number;
	/** The shader variant that such a filter needs. */
	flag: SurfaceFlag | null;
	/**
	 * What the number means depends on the kind: a scale, a factor for quality or a ratio.
	 */
	blur(generator: ShadowGenerator): number;
}

/** The filters that smooth the edges of shadows. */
const filters: Record<ShadowGenerator["filter"], Filter> = {
	none: { kind: filterKinds.hard, flag: null, blur: () => 0 },
	poisson: { kind: filterKinds.poisson, flag: "poissonShadows", blur: ({ blurScale }) => blurScale * 0.9 },
	percentageCloser: {
		kind: filterKinds.percentageCloser,
		flag: "pcfShadows",
		// A quality outside 0 to 2 counts as 0 and gives 1.5.
		blur: ({ filteringQuality }) => [1.5, 1, 0.5][filteringQuality] ?? 1.5,
	},
	contactHardening: {
		kind: filterKinds.contactHardening,
		flag: "pcssShadows",
		blur: ({ contactHardeningLightSizeUVRatio }) => contactHardeningLightSizeUVRatio,
	},
	exponential: { kind: filterKinds.exponential, flag: "exponentialShadows", blur: () => 0 },
	blurExponential: { kind: filterKinds.exponential, flag: "exponentialShadows", blur: ({ blurScale }) => blurScale },
	closeExponential: { kind: filterKinds.closeExponential, flag: "exponentialShadows", blur: () => 0 },
	blurCloseExponential: { kind: filterKinds.closeExponential, flag: "exponentialShadows", blur: ({ blurScale }) => blurScale },
};

export const filterFlagOf = ({ filter }: ShadowGenerator): SurfaceFlag | null => filters[filter].flag;

/** Kind, darkness, bias, bias along the normal, blur, darkness of the penumbra. */
export function readFilter(generator: ShadowGenerator): [number, number, number, number, number, number] {
	const { kind, blur } = filters[generator.filter];
	const penumbraDarkness = asCascaded(generator)?.penumbraDarkness ?? 1;
	// `describeFilter` takes these apart by position, so the order must match there. A bias of
	// 0.002 becomes 0.2.
	return [kind, generator.darkness, generator.bias * 100, generator.normalBias * 100, blur(generator), penumbraDarkness];
}
