import type { EffectComposer } from "../effectComposer.ts";
import type { FullScreenPass } from "../fullScreenPass.ts";

/** What a stage gives: linear light for other effects, or sRGB values for the next stage or for the screen. */
export type Result = "linear" | "srgb" | "screen";

export function applyResult(composer: EffectComposer, pass: FullScreenPass, result: Result): void {
	result === "screen" ? composer.show(pass) : composer.apply(pass);
}
