import { Observable } from "korvale";
import { onLeavingSceneObservable, setLeavingScene } from "../tools/activity.ts";
import { commitTypedText } from "../tools/dom.ts";
import { onProjectSavedObservable } from "../tools/observables.ts";
import { onEditedObservable } from "../tools/undoredo.ts";
import { onWindowMessage, sendToMainProcess } from "../tools/window-messages.ts";
import { showSaveQuestion } from "../ui/dialog.tsx";
import { listUnsavedElsewhere } from "./unsaved-elsewhere.ts";

/** Something that the user edits in this window, and that may not be saved yet. */
export interface UnsavedWork {
	/** Its name in the question. */
	getName(): string;
	/** The tab in which it is edited; absent for work of the whole window. */
	tab?: string;
	/** Waits for a running save. */
	isUnsaved(): boolean | Promise<boolean>;
	/** Returns whether it is saved now. Reports failures to the user itself. */
	save(): Promise<boolean>;
}

const works = new Set<UnsavedWork>();
// The page before a reload may have had unsaved work.
sendToMainProcess("main:keeps-work", false);

/** Before the window or the tab is closed in any way, the user is asked whether to save this. Returns a function to end that. */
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

/** The unsaved work at the last check. */
let unsaved: readonly UnsavedWork[] = [];
let timer: ReturnType<typeof setTimeout> | undefined;
let lastEdit = 0;
let looks = 0;

/** Milliseconds without an edit. */
const pause = 400;

/** Notified when a tab or the window gets unsaved work, or has none any more. */
export const onUnsavedChangedObservable = new Observable<void>();

/** The last known state, for permanent indicators. */
export const isKnownUnsaved = (tab?: string): boolean => unsaved.some((work) => tab === undefined || work.tab === tab);

/**
 * Call it after edits and saves that aren't undo steps. It waits until the edits pause, since an asset serializes its whole
 * content to check.
 */
export function lookForUnsavedWork(): void {
	lastEdit = performance.now();
	// An agent's call can make thousands of edits, and a new timer for each would take longer than the edits themselves.
	timer ??= setTimeout(lookAfterPause, pause);
}

function lookAfterPause(): void {
	const left = lastEdit + pause - performance.now();
	timer = left > 0 ? setTimeout(lookAfterPause, left) : undefined;
	if (!timer) {
		void updateUnsavedWork();
	}
}

/** Checks at once, after a save or after discarding edits: what is there now must not look unsaved. */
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

/** The last edit that the user has decided to lose with this window. Who asks again only hears of newer ones. */
let lastLost: number | undefined;
onLeavingSceneObservable.add((isLeaving) => {
	lastLost = isLeaving ? lastLost : undefined;
});

/** The open question. */
let asking: { tab: string | undefined; answer: Promise<boolean | null> } | null = null;

/**
 * Offers to save the unsaved work of one tab or of the whole window. False: the user has cancelled, or a save has failed. Null:
 * there was nothing to ask. For the whole window, true also means that its scene is being left: call `setLeavingScene` afterwards.
 */
export async function offerToSave(tab?: string): Promise<boolean | null> {
	while (asking && asking.tab !== tab) {
		// The answer for a tab doesn't hold for the whole window.
		await asking.answer.catch(() => {});
	}
	asking ??= {
		tab,
		answer: ask(tab).finally(() => {
			asking = null;
		}),
	};
	return asking.answer;
}

async function ask(tab?: string): Promise<boolean | null> {
	let answer: boolean | null = false;
	try {
		answer = await saveAll(tab);
	} finally {
		if (answer === false && tab === undefined) {
			setLeavingScene(false);
		}
	}
	return answer;
}

async function saveAll(tab?: string): Promise<boolean | null> {
	for (let isSaved = false; ; isSaved = true) {
		commitTypedText();
		const unsaved = await findUnsaved([...works].filter((work) => tab === undefined || work.tab === tab));
		if (unsaved.length === 0) {
			return isSaved || null;
		}
		if (tab === undefined && lastLost === lastEdit) {
			return true;
		}
		const names = unsaved.map((work) => `"${work.getName()}"`).join(", ");
		const news = isSaved ? "There are new changes since you saved. " : "";
		const shouldSave = await showSaveQuestion("Save changes?", `${news}Without saving, the changes to ${names} are lost.`);
		if (shouldSave === null) {
			return false;
		}
		if (tab === undefined) {
			setLeavingScene(true);
		}
		if (!shouldSave) {
			lastLost = tab === undefined ? lastEdit : lastLost;
			return true;
		}
		for (const work of unsaved) {
			if (!(await work.save())) {
				return false;
			}
		}
	}
}

/** Saving the project also saves its cinematics and navigation meshes, even in hidden tabs, since the game needs them. */
export async function saveTabs(): Promise<void> {
	for (const work of works) {
		if (work.tab !== undefined && (await work.isUnsaved())) {
			await work.save();
		}
	}
}

/** Lists the assets with unsaved changes in tabs of this window, and in other windows of the project. */
export async function listUnsavedAssets(): Promise<string[]> {
	const names = await listUnsavedElsewhere();
	for (const work of works) {
		if (work.tab !== undefined && (await work.isUnsaved())) {
			names.push(work.getName());
		}
	}
	return names;
}

onWindowMessage("window:stays", () => setLeavingScene(false));

onWindowMessage("window:closing", async (isDecided) => {
	sendToMainProcess("main:hears-closing");
	if (isDecided) {
		setLeavingScene(true);
	}
	let answer: boolean | null = false;
	try {
		answer = await offerToSave();
	} finally {
		sendToMainProcess("main:answer-closing", answer);
	}
});
