import { TellProblem } from "./problems.ts";

const told = new Set<string>();

/** For mistakes in a game that only affect one object, and would be reported again for each frame or object. */
export function WarnOnce(text: string): void {
	if (!told.has(text)) {
		told.add(text);
		TellProblem("warn", text);
	}
}

/** Called before another game starts on this page, whose mistakes have to be reported. */
export function ForgetWarnings(): void {
	told.clear();
}
