import { reasonOf } from "../tools/reason.ts";
import type { Application } from "./application.ts";

/** Nobody sees what this process prints when it was started from the desktop: the console panels of all projects show its errors, too. */
export function showErrors(application: Pick<Application, "editorWindows">): void {
	const print = console.error;
	console.error = (...parts: unknown[]) => {
		print(...parts);
		const text = parts.map(reasonOf).join(" ");
		for (const window of application.editorWindows) {
			window.send("editor:problem", text);
		}
	};
}
