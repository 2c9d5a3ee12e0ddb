import { Observable } from "korvale";
import { commitTypedText } from "../tools/dom.ts";
import { clearTimeout, setTimeout } from "../tools/load-time-timers.ts";
import { onProjectSavedObservable } from "../tools/observables.ts";
import { onEditedObservable } from "../tools/undoredo.ts";
import { onWindowMessage, sendToMainProcess } from "../tools/window-messages.ts";
import { showSaveQuestion } from "../ui/dialog.tsx";
import type { EditorWindow } from "./editor-window.ts";

/** Something that the user edits in this window, and that a file may not have yet. */
export interface UnsavedWork {
	/** As the question names it. */
	getName(): string;
	/** The tab in which it is edited; absent for work of the whole window. */
	tab?: string;
	/** Waits for a running save. */
	isUnsaved(): boolean | Promise<boolean>;
	/** Returns whether a file has it now. Tells the user itself when not. */
	save(): Promise<boolean>;
}

const works = new Set<UnsavedWork>();
// The page before this one may have had some.
sendToMainProcess("main:keeps-work", false);

/** Whatever closes the window or the tab, the user is asked first whether to save this. Returns a function to end that. */
export function protectWork(work: UnsavedWork): () => void {
	works.add(work);
	lookForUnsavedWork();
	if (works.size === 1) {
		sendToMainProcess("main:keeps-work", true);
	}
	return () => {
		works.delete(work);
		lookForUnsavedWork();
		if (works.size === 0) {
			sendToMainProcess("main:keeps-work", false);
		}
	};
}

/** Unsaved work at the last check. */
let unsaved: readonly UnsavedWork[] = [];
let timer: ReturnType<typeof setTimeout> | undefined;
let looks = 0;

/** Told when a tab or the window has got something to save, or has it no longer. */
export const onUnsavedChangedObservable = new Observable<void>();

/** The last known state, for what shows it all the time. */
export const isKnownUnsaved = (tab?: string): boolean => unsaved.some((work) => tab === undefined || work.tab === tab);

/** For whoever edits or saves without a step of the history. Waits until edits rest: an asset writes out its whole content to know. */
export function lookForUnsavedWork(): void {
	clearTimeout(timer);
	timer = setTimeout(updateUnsavedWork, 400);
}

/** At once, for whoever has saved or left something: what is there now must not seem to be edited. */
export async function updateUnsavedWork(): Promise<void> {
	const look = ++looks;
	const found = await findUnsaved([...works]);
	if (look === looks) {
		unsaved = found;
		onUnsavedChangedObservable.notify();
	}
}

onEditedObservable.add(lookForUnsavedWork);
onProjectSavedObservable.add(() => void updateUnsavedWork());

async function findUnsaved(asked: readonly UnsavedWork[]): Promise<UnsavedWork[]> {
	const answers = await Promise.all(asked.map((work) => work.isUnsaved()));
	return asked.filter((_, index) => answers[index]);
}

let asking: Promise<boolean | null> | null = null;

/**
 * Offers to save what no file has, of one tab or of the whole window. False: everything must stay as it is. Null: there was
 * nothing to ask.
 */
export function offerToSave(tab?: string): Promise<boolean | null> {
	asking ??= ask(tab).finally(() => {
		asking = null;
	});
	return asking;
}

async function ask(tab?: string): Promise<boolean | null> {
	commitTypedText();
	const unsaved = await findUnsaved([...works].filter((work) => tab === undefined || work.tab === tab));
	if (unsaved.length === 0) {
		return null;
	}
	const names = unsaved.map((work) => `"${work.getName()}"`).join(", ");
	const shouldSave = await showSaveQuestion("Save changes?", `Without saving, the changes to ${names} are lost.`);
	if (!shouldSave) {
		return shouldSave !== null;
	}
	for (const work of unsaved) {
		if (!(await work.save())) {
			return false;
		}
	}
	return true;
}

/** Whoever saves the project means its cinematics and navigation meshes, too, also those behind another tab: the game is to have them. */
export async function saveTabs(): Promise<void> {
	for (const work of works) {
		if (work.tab !== undefined && (await work.isUnsaved())) {
			await work.save();
		}
	}
}

/** Names what is edited in tabs of this window, and what its files don't have. */
export async function listUnsavedTabs(): Promise<string[]> {
	const names: string[] = [];
	for (const work of works) {
		if (work.tab !== undefined && (await work.isUnsaved())) {
			names.push(work.getName());
		}
	}
	return names;
}

/** What is edited there belongs to the project that this window is leaving. The user was asked before. */
export function closeTabsWithWork({ layout }: EditorWindow): void {
	for (const { tab } of [...works]) {
		if (tab !== undefined) {
			layout.removeLayoutTab(tab);
		}
	}
}

onWindowMessage("window:closing", async () => {
	sendToMainProcess("main:hears-closing");
	let answer: boolean | null = false;
	try {
		answer = await offerToSave();
	} finally {
		sendToMainProcess("main:answer-closing", answer);
	}
});
