import type { InspectorPanel } from "../editor-window.ts";

/** Runs as soon as the user works in no field of the inspector. */
export function whenFree(inspector: Pick<InspectorPanel, "isInUse">, run: () => void): void {
	if (inspector.isInUse) {
		requestAnimationFrame(() => whenFree(inspector, run));
	} else {
		run();
	}
}
