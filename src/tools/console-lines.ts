import { Observable } from "korvale/observable";

export interface ConsoleLine {
	level: "log" | "warn" | "error";
	text: string;
}

/** Lines for the console panel, which code can write without knowing the editor. Windows without that panel pass them on. */
export const onConsoleLineObservable = new Observable<ConsoleLine>();

export const consolePanel = {
	log: (text: string): void => onConsoleLineObservable.notify({ level: "log", text }),
	warn: (text: string): void => onConsoleLineObservable.notify({ level: "warn", text }),
	error: (text: string): void => onConsoleLineObservable.notify({ level: "error", text }),
};
