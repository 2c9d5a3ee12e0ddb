/*
 * Saves the animation tracks of an object as a JSON list and reads such a list back. An export
 * serializes the tracks before it asks for a path; an import checks and parses the whole list
 * before the object is touched. A cancelled dialog ends either of them without a message, while an
 * error in writing, reading or checking is caught and told through tellFailure.
 */
import { files } from "desktop-shell/page";
import { Animation } from "korvale";
import { openSingleFileDialog, saveSingleFileDialog } from "../../../tools/dialog.ts";
import { showAlert } from "../../../ui/dialog.tsx";
import { toast } from "../../../ui/toaster.tsx";
import type { EditorWindow } from "../../editor-window.ts";
import { type AnimatedObject, appendTracks } from "../../edits/animation-tracks.ts";
import { tellFailure } from "../../tell-failure.ts";
import { findTrackFault } from "./track-record.ts";

const filters = [{ name: "Animations", extensions: ["animations"] }];

/** Asks for a file and writes the tracks of an object into it. */
export async function exportAnimationsAs(editor: EditorWindow, animatable: AnimatedObject | null): Promise<void> {
	// A missing object and one without tracks both give an empty list, and so the same alert.
	const records = animatable?.animations.map((track) => track.serialize()) ?? [];
	if (records.length === 0) {
		showAlert("No animations to export.", "The object has no animation to export. Please add at least one track");
		return;
	}
	const path = saveSingleFileDialog({ title: "Export Animations", filters });
	if (!path) {
		return;
	}
	try {
		await files.write(path, JSON.stringify(records, null, 4));
		toast.success("Animations exported successfully.");
	} catch (error) {
		tellFailure(editor, error, "The animations were not exported: ");
	}
}

/** Asks for a file and appends its tracks to those of the object; either all of them or none. False if nothing was added. */
export async function importAnimationsFrom(editor: EditorWindow, animatable: AnimatedObject): Promise<boolean> {
	const path = openSingleFileDialog({ title: "Import Animations", filters });
	if (!path) {
		return false;
	}
	try {
		// The arguments are evaluated first: if the third of five records is damaged, readTracks
		// throws before appendTracks is called, and not even the first two are added.
		appendTracks(animatable, readTracks(path, await files.readJson(path)));
	} catch (error) {
		tellFailure(editor, error, "The animations were not imported: ");
		return false;
	}
	toast.success("Animations imported successfully!");
	return true;
}

function readTracks(path: string, records: unknown): Animation[] {
	if (!Array.isArray(records)) {
		throw new Error(`${path} holds no list of tracks.`);
	}
	return records.map((record, index) => {
		const fault = findTrackFault(record);
		if (fault) {
			throw new Error(`Track ${index + 1} of ${path} is damaged: ${fault}.`);
		}
		return Animation.Parse(record);
	});
}
