import { GetReason, type PlainRecord } from "korvale";
import { showGui } from "../../guis.ts";
import type { ExportedScene } from "./exported-scene.ts";

/** User interfaces that cover the whole view. */
export function readGuis({ scene, record, rootUrl }: ExportedScene): void {
	for (const gui of (record.guis ?? []) as PlainRecord[]) {
		try {
			showGui(gui, scene, rootUrl);
		} catch (error) {
			console.error(`The GUI "${gui.name}" can't be shown: ${GetReason(error)}`);
		}
	}
}
