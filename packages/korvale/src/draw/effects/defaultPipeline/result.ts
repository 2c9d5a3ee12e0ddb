import type { EffectView } from "../effectView.ts";
import type { Pass } from "../pass.ts";

/** What a stage gives: light for other effects, or shades, as the eye sees them, for the next stage or for the screen. */
export type Result = "light" | "shades" | "screen";

export function paintResult(view: EffectView, pass: Pass, result: Result): void {
	result === "screen" ? view.show(pass) : view.paint(pass);
}
