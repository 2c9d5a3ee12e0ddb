import { chooseFirstVersion } from "desktop-shell/json";
import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import type { EditorWindow } from "../editor/editor-window.ts";
import { isDataFile } from "../kinds/files/data-files.ts";
import { toast } from "../ui/toaster.tsx";
import { parseRecord } from "./load/read-files.ts";
import { settingsName } from "./save/settings.ts";

/** What loads and saves can meet of other people's work. */
const messages = {
	merged: "Merged what git could not",
	contested: "Two people have changed the same, and git could not merge it. Your version stays, and files with both are in the trash",
	vertices:
		"Two people have changed the vertices. Your version stays where it fits the merged object, and the other one is in git's history",
	kept: "One person has removed these, and another has edited them or a part of them, so all of it stays",
	left: "Changed by another program and not here, so that version stays; open the scene again to see it",
	removed: "Removed by another program and not changed here, so they stay away; open the scene again to see it",
	joined: "Changed here and by another program. Both were saved; open the scene again to see it",
	replaced: "Changed here and by another program. This version was saved, the other one is in the trash",
	restored: "Removed by another program, but changed here, so it was saved again",
	added: "Another window or program has added objects to this scene. They are kept; open the scene again to see them",
	unreadable: "Could not be read, and was replaced by this save. The former file is in the trash",
	misplaced: "These scenes lie in the folder of this one, where they can't be opened. Move them out of it",
	dropped: "Not part of the scene, and moved to the trash",
};

/** Only the console tells of these. */
const quiet: ReadonlySet<string> = new Set<keyof typeof messages>(["merged", "unreadable", "dropped"]);

export interface FileNews {
	kind: keyof typeof messages;
	/** In the scene folder, or in the project. */
	name: string;
	/** Names of values that both have changed. */
	contested?: string | null;
}

interface DescribedNews extends FileNews {
	words: string;
}

type FindFormer = (name: string) => PlainRecord | undefined;

/** Looks up what the objects in these files are called; where a file is gone, `findFormer` says what it held. */
export async function describeNews(folder: string, news: FileNews[], findFormer?: FindFormer): Promise<DescribedNews[]> {
	const kindsWithText = new Set(news.filter(({ name }) => !isDataFile(name)).map(({ kind }) => kind));
	// Data says nothing that its object doesn't.
	const told = news.filter(({ kind, name }) => !isDataFile(name) || !kindsWithText.has(kind));
	const contents = await files.readMany(told.map(({ name }) => paths.join(folder, name)));
	return told.map((file, index) => {
		const words = describeFile(file.name, contents[index]!, findFormer);
		return { ...file, words: file.contested ? `${words}: ${file.contested}` : words };
	});
}

function describeFile(path: string, content: Uint8Array | Error, findFormer?: FindFormer): string {
	const name = path.replace(/\.scene\/config\.json$/, ".scene"); // a scene's settings stand for it
	const text = content instanceof Error ? "" : new TextDecoder().decode(content);
	const record = content instanceof Error ? findFormer?.(path) : parseRecord(text);
	const label: unknown = path === settingsName ? "settings of the scene" : (record?.name ?? record?.meshes?.[0]?.name);
	const file = chooseFirstVersion(text) === text ? name : `${name}, which git could not merge`;
	return typeof label === "string" ? `${label} (${file})` : file;
}

/** Thousands of names would push everything else off the console. */
export const enumerate = (list: { words: string }[]) =>
	list
		.slice(0, 10)
		.map(({ words }) => words)
		.join(", ") + (list.length > 10 ? ` and ${list.length - 10} more` : "");

export function reportNews(console: Pick<Console, "log" | "warn">, news: DescribedNews[]): void {
	for (const [kind, text] of Object.entries(messages)) {
		const done = news.filter((file) => file.kind === kind);
		if (done.length > 0) {
			console[kind === "merged" ? "log" : "warn"](`${text}: ${enumerate(done)}`);
		}
	}
	const concerned = news.filter(({ kind }) => !quiet.has(kind));
	if (concerned.length > 0) {
		toast.warning("Others have made changes, too. See the console.", { description: enumerate(concerned) });
	}
}

/** As when git has gone to a branch without this scene: the user may not want it there. */
export function reportEmptiedFolder(editor: EditorWindow): void {
	const text = "Another program had removed all files of this scene. They were written again.";
	editor.layout.console.warn(text);
	toast.warning(text);
}
