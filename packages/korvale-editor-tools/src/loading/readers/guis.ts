import { GetReason, type PlainRecord } from "korvale";
import { showGui } from "../../guis.ts";
import type { ExportedScene } from "./exported-scene.ts";

/** User interfaces that cover the whole view. Their images load at the same time. */
export async function readGuis({ scene, record, rootUrl }: ExportedScene): Promise<void> {
	const show = (gui: PlainRecord) =>
		showGui(gui, scene, rootUrl).catch((error) => console.error(`The GUI "${gui.name}" can't be shown: ${GetReason(error)}`));
	await Promise.all(((record.guis ?? []) as PlainRecord[]).map(show));
}
