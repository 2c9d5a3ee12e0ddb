import { chooseFirstVersion } from "desktop-shell/json";
import { files, paths } from "desktop-shell/page";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { toast } from "../../ui/toaster.tsx";
import type { TransactionFailures } from "../folder-transaction.ts";

/** What a save has met of other people's work, by the names of files. */
interface MetFiles {
	/** Changed by others alone: their versions stay. */
	left: string[];
	/** Changed on both sides: the files have both. */
	joined: string[];
	/** The same was changed on both sides: their versions go to the trash. */
	replaced: string[];
	/** Damaged files that this save has replaced: they go to the trash. */
	unreadable: string[];
	/** Objects that only the folder has. */
	added: string[];
	/** No part of a scene. */
	dropped: string[];
	/** Removed by others, and changed here: they are there again. */
	restored: string[];
}

type ChangeReport = { [K in keyof MetFiles]: { name: string; words: string }[] };

/** Looks up what the objects in these files are called. `contested`: names of values that both have changed, by file. */
export async function describeFiles(
	scenePath: string,
	names: string[],
	contested: ReadonlyMap<string, string> = new Map(),
): Promise<ChangeReport["left"]> {
	// Data says nothing that its object doesn't.
	const texts = names.filter((name) => name.endsWith(".json"));
	const told = texts.length > 0 ? texts : names;
	const contents = await files.readMany(told.map((name) => paths.join(scenePath, name)));
	return told.map((name, index) => {
		const values = contested.get(name);
		return { name, words: describeFile(name, contents[index]!) + (values ? `: ${values}` : "") };
	});
}

/** Call it before the files may go. */
export async function describeExternalChanges(
	scenePath: string,
	met: MetFiles,
	contested: ReadonlyMap<string, string>,
): Promise<ChangeReport> {
	const entries = Object.entries(met).map(async ([kind, names]) => [kind, await describeFiles(scenePath, names, contested)]);
	return Object.fromEntries(await Promise.all(entries)) as ChangeReport; // of the same keys
}

function readObjectName(text: string): string | null {
	try {
		const record = JSON.parse(chooseFirstVersion(text));
		const name: unknown = record.name ?? record.meshes?.[0]?.name;
		return typeof name === "string" ? name : null;
	} catch {
		return null;
	}
}

function describeFile(name: string, content: Uint8Array | Error): string {
	const text = content instanceof Error ? "" : new TextDecoder().decode(content);
	const label = readObjectName(text);
	const file = chooseFirstVersion(text) === text ? name : `${name}, which git could not merge`;
	return label === null ? file : `${label} (${file})`;
}

/** Thousands of names would push everything else off the console. */
export const enumerate = (list: { words: string }[]) =>
	list
		.slice(0, 10)
		.map(({ words }) => words)
		.join(", ") + (list.length > 10 ? ` and ${list.length - 10} more` : "");

const messages: [kind: keyof MetFiles, text: string][] = [
	["left", "Changed by another program and not here, so that version stays; open the scene again to see it"],
	["joined", "Changed here and by another program. Both were saved; open the scene again to see it"],
	["replaced", "Changed here and by another program. This version was saved, the other one is in the trash"],
	["restored", "Removed by another program, but changed here, so it was saved again"],
	["added", "Another window or program has added objects to this scene. They are kept; open the scene again to see them"],
	["unreadable", "Could not be read, and was replaced by this save. The former file is in the trash"],
	["dropped", "Not part of the scene, and moved to the trash"],
];

export function reportExternalChanges(editor: EditorWindow, report: ChangeReport, failures: TransactionFailures): void {
	const concerned: ChangeReport["left"] = [];
	for (const [kind, text] of messages) {
		const done = report[kind].filter(({ name }) => !failures.has(name));
		if (done.length > 0) {
			editor.layout.console.warn(`${text}: ${enumerate(done)}`);
		}
		if (kind !== "unreadable" && kind !== "dropped") {
			concerned.push(...done);
		}
	}
	if (concerned.length > 0) {
		toast.warning("Others have changed this scene. See the console.", { description: enumerate(concerned) });
	}
}

/** As when git has gone to a branch without this scene: the user may not want it there. */
export function reportEmptiedFolder(editor: EditorWindow): void {
	const text = "Another program had removed all files of this scene. They were written again.";
	editor.layout.console.warn(text);
	toast.warning(text);
}
