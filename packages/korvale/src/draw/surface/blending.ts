import {
	AddEquation,
	type BlendingDstFactor,
	type BlendingSrcFactor,
	ConstantColorFactor,
	CustomBlending,
	DstColorFactor,
	type Material,
	NormalBlending,
	OneFactor,
	OneMinusConstantColorFactor,
	OneMinusSrcAlphaFactor,
	OneMinusSrcColorFactor,
	SrcAlphaFactor,
	ZeroFactor,
} from "three/webgpu";
import { Constants } from "../../misc/constants.ts";

type Factors = readonly [BlendingSrcFactor, BlendingDstFactor];

/** How a transparent surface blends with what is behind it, by `alphaMode`. */
const factors: Record<number, Factors> = {
	[Constants.ALPHA_DISABLE]: [OneFactor, ZeroFactor],
	[Constants.ALPHA_ADD]: [SrcAlphaFactor, OneFactor],
	[Constants.ALPHA_COMBINE]: [SrcAlphaFactor, OneMinusSrcAlphaFactor],
	[Constants.ALPHA_SUBTRACT]: [ZeroFactor, OneMinusSrcColorFactor],
	[Constants.ALPHA_MULTIPLY]: [DstColorFactor, ZeroFactor],
	[Constants.ALPHA_MAXIMIZED]: [SrcAlphaFactor, OneMinusSrcColorFactor],
	[Constants.ALPHA_ONEONE]: [OneFactor, OneFactor],
	[Constants.ALPHA_PREMULTIPLIED]: [OneFactor, OneMinusSrcAlphaFactor],
	[Constants.ALPHA_PREMULTIPLIED_PORTERDUFF]: [OneFactor, OneMinusSrcAlphaFactor],
	[Constants.ALPHA_INTERPOLATE]: [ConstantColorFactor, OneMinusConstantColorFactor],
	[Constants.ALPHA_SCREENMODE]: [OneFactor, OneMinusSrcColorFactor],
};

/** Modes that leave all of what is behind, and the colour that adds nothing to it. */
const neutralGreys: Record<number, 0 | 1> = {
	[Constants.ALPHA_ADD]: 0,
	[Constants.ALPHA_ONEONE]: 0,
	[Constants.ALPHA_SUBTRACT]: 0,
	[Constants.ALPHA_MAXIMIZED]: 0,
	[Constants.ALPHA_SCREENMODE]: 0,
	[Constants.ALPHA_MULTIPLY]: 1,
};

/**
 * The grey that deep fog makes of a surface. What lies behind has its fog already: whatever is added to it must not bring the
 * fog's colour once more. Null: the fog's colour.
 */
export const getFogColor = (alphaMode: number): 0 | 1 | null => neutralGreys[alphaMode] ?? null;

/** Modes that expect colours already multiplied by their alpha. */
export function isPremultiplied(alphaMode: number): boolean {
	return alphaMode === Constants.ALPHA_PREMULTIPLIED || alphaMode === Constants.ALPHA_PREMULTIPLIED_PORTERDUFF;
}

export function setBlending(drawn: Material, isBlended: boolean, alphaMode: number): void {
	drawn.transparent = isBlended;
	if (!isBlended) {
		drawn.blending = NormalBlending;
	} else {
		drawn.blending = CustomBlending;
		drawn.blendEquation = AddEquation;
		[drawn.blendSrc, drawn.blendDst] = factors[alphaMode] ?? factors[Constants.ALPHA_DISABLE]!;
		// The canvas keeps its own alpha, so that the page behind it doesn't show through.
		drawn.blendSrcAlpha = OneFactor;
		drawn.blendDstAlpha = OneMinusSrcAlphaFactor;
		drawn.blendColor.setRGB(0.5, 0.5, 0.5);
		drawn.blendAlpha = 0.5;
	}
}
