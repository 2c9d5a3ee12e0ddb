import { GetReason, type PlainRecord } from "korvale";
import { showGui } from "../../guis.ts";
import type { ExportedScene } from "./exported-scene.ts";

/** User interfaces that cover the whole view. */
export async function readGuis({ scene, record, rootUrl }: ExportedScene): Promise<void> {
	for (const gui of (record.guis ?? []) as PlainRecord[]) {
		try {
			await showGui(gui, scene, rootUrl);
		} catch (error) {
			console.error(`The GUI "${gui.name}" can't be shown: ${GetReason(error)}`);
		}
	}
}
