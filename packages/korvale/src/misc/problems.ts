import { Observable } from "./observable.ts";

export interface Problem {
	level: "warn" | "error";
	text: string;
}

/** What goes wrong where nobody waits for it. An editor shows it to its users, who don't see the browser's console. */
export const onProblemObservable = new Observable<Problem>();

export function TellProblem(level: Problem["level"], text: string, error?: unknown): void {
	if (onProblemObservable.hasObservers()) {
		onProblemObservable.notify({ level, text: error instanceof Error ? `${text} ${error.message}` : text });
	} else {
		console[level](text, ...(error === undefined ? [] : [error]));
	}
}
