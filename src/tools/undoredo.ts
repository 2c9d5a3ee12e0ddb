import { system } from "desktop-shell/page";
import { Observable } from "korvale";
import { isGameRunning, isOfGame } from "./activity.ts";
import { isDisposed } from "./disposed.ts";
import { inParentSpace } from "./node/parent-space.ts";
import { setInspectorEffectivePropertyValue } from "./property.ts";
import { stack } from "./undo-stack.ts";

export { stack };

// The one history of this window. It knows nothing of what an edit changes: each entry brings the code that reverts and repeats it.

/** What steps of the history belong to, beside the scene: such as a cinematic that is open. */
export interface StepSource {
	/** It was closed. Its steps do nothing any more, and undo and redo pass over them. */
	isOver: boolean;
}

export interface UndoRedoConfiguration {
	/** What the edit changes, brings or takes away. When files move, the paths in there follow, wherever it is by then. */
	objects?: readonly object[];
	/**
	 * Values that undo and redo put back, and objects that they bring back with those above. When files move, the paths in here
	 * follow, and nothing in here is disposed.
	 */
	kept?: object;
	undo: () => void;
	redo: () => void;
	/** Runs after every undo and redo, the one at registration included: refresh panels here. */
	action?: () => void;
	/** The entry is thrown away: release what only its redo could bring back. */
	onLost?: () => void;
	/** The edit can't be undone any more, as too many have followed it: release what only its undo could bring back. */
	onFinal?: () => void;
	/** Registering performs the edit. */
	executeRedo?: boolean;
	/** It comes by itself, when the user may have undone something: that can still be redone. */
	keepsRedo?: boolean;
	/** An agent or another program makes the edit. Whatever the user is doing in the inspector goes on first. */
	isFromElsewhere?: boolean | undefined;
	/** Nothing that belongs to the scene changes, and its panels have nothing to follow. */
	isAside?: boolean;
	source?: StepSource | undefined;
	/** Entries with the same one that follow each other are a single step for the user. */
	batch?: object | undefined;
}

export interface SimpleUndoRedoConfiguration {
	object: object;
	/** Dotted path inside the object. */
	property: string;
	oldValue: unknown;
	newValue: unknown;
	onLost?: () => void;
	executeRedo?: boolean;
}

/** Steps, each of one entry or of a batch. */
const maxHistory = 200;

const isSameBatch = (a: UndoRedoConfiguration | undefined, b: UndoRedoConfiguration | undefined) =>
	a?.batch !== undefined && a.batch === b?.batch;

const countSteps = () => stack.filter((entry, index) => !isSameBatch(entry, stack[index - 1])).length;

export interface AppliedEdit {
	/** The caller has made the change already, in a field or with the gizmo. */
	isShown: boolean;
	isFromElsewhere?: boolean | undefined;
	/** Nothing that belongs to the scene has changed. */
	isAside?: boolean | undefined;
	/** The entry of the history that was made, undone or redone. */
	step?: UndoRedoConfiguration;
}

/**
 * Told before an edit is made, undone or redone by its entry of the history, which comes along: what only looks changed goes back
 * to its place. Null for edits that have none.
 */
export const onBeforeStepObservable = new Observable<object | null>();
/** Told of every edit once it is made, undone or redone, also while nothing is recorded. */
export const onEditedObservable = new Observable<AppliedEdit>();
export const onUndoObservable = new Observable<void>();
export const onRedoObservable = new Observable<void>();

/** Index of the newest applied entry; what lies above it can be redone. */
let cursor = -1;
let isRecording = true;

/** States name entries by numbers, since an entry keeps everything in memory that it could bring back. */
const numbers = new WeakMap<UndoRedoConfiguration, number>();
let lastNumber = 0;

function getNumber(entry: UndoRedoConfiguration): number {
	const number = numbers.get(entry) ?? ++lastNumber;
	numbers.set(entry, number);
	return number;
}

/** Stands for the state before the oldest entry. */
let beginning = 0;
/** Counts edits that are no step of the history. */
let otherEdits = 0;

/** Two states are equal if the scene wasn't edited between them, or all edits were undone. */
export type EditState = readonly [newestStep: number, otherEdits: number];

/** Something that the user does for a while, such as flying a camera, and that is one undo step. */
export interface Gesture {
	/** It counts as unsaved from the start. */
	hasChanged(): boolean;
	/** Registers the undo step. Called at the end of the gesture, or earlier: before an undo, another edit or a save. */
	finish(): void;
}

let gesture: Gesture | null = null;

export function beginGesture(next: Gesture): void {
	endGesture();
	gesture = next;
}

export function endGesture(): void {
	const ended = gesture;
	gesture = null;
	ended?.finish();
}

/** Those of something closed stay so: a redo that passes over them brings nothing back. */
const undone = new WeakSet<UndoRedoConfiguration>();

export function getEditState(): EditState {
	endGesture();
	return readEditState();
}

function readEditState(): EditState {
	const newest = stack.findLast((entry, index) => index <= cursor && !entry.isAside && !undone.has(entry));
	return [newest ? getNumber(newest) : beginning, otherEdits];
}

let saved = getEditState();

/** The scene's files hold what the window showed in this state. */
export function noteSavedState(state: EditState): void {
	saved = state;
}

export const hasUnsavedEdits = (): boolean =>
	gesture?.hasChanged() === true || readEditState().some((part, index) => part !== saved[index]);

/** For plug-ins. While off, edits take effect without being recorded, and undo and redo only beep, as while a game runs. */
export function setUndoRedoEnabled(value: boolean): void {
	isRecording = value;
}

/** For plug-ins, and for edits that would be lost without their step. To learn whether a game runs, use activity.ts. */
export const isUndoRedoEnabled = (): boolean => isRecording && !isGameRunning();

/** When it fails, the history stays as it is: nothing has happened that could be taken back or repeated. */
function run(entry: UndoRedoConfiguration, step: StepDirection): void {
	onBeforeStepObservable.notify(entry);
	entry[step]();
	step === "undo" ? undone.add(entry) : undone.delete(entry);
}

/** To be called once the history counts the step: a panel that can't show it doesn't undo it. */
function tell(entry: UndoRedoConfiguration): void {
	// Before the action, which may look for what has just come.
	const { isFromElsewhere, isAside } = entry;
	onEditedObservable.notify({ isShown: false, isFromElsewhere, isAside, step: entry });
	entry.action?.();
}

function record(entry: UndoRedoConfiguration): void {
	if (entry.keepsRedo && cursor < stack.length - 1) {
		otherEdits++; // after the redo, the newest step may be that of the last save
	}
	// What the new step can bring back isn't lost.
	for (const lost of stack.splice(cursor + 1, entry.keepsRedo ? 0 : Infinity, entry)) {
		lost.onLost?.();
	}
	let oldest: UndoRedoConfiguration[] = [];
	if (stack.length > maxHistory && countSteps() > maxHistory) {
		const end = stack.findIndex((later) => later !== stack[0] && !isSameBatch(later, stack[0]));
		oldest = stack.splice(0, end);
		const last = oldest.findLast(({ isAside }) => !isAside);
		beginning = last ? getNumber(last) : beginning;
	}
	cursor = stack.indexOf(entry);
	for (const final of oldest.filter((step) => !undone.has(step))) {
		final.onFinal?.();
	}
}

/** An edit that fails leaves no trace in the history; the error reaches the caller. */
export function registerUndoRedo(configuration: UndoRedoConfiguration): void {
	endGesture();
	const { executeRedo } = configuration;
	if (executeRedo) {
		try {
			run(configuration, "redo");
		} catch (error) {
			configuration.onLost?.();
			throw error;
		}
	}
	if (isUndoRedoEnabled()) {
		record(configuration);
	} else if (!isGameRunning() && !configuration.isAside) {
		otherEdits++; // nothing can take it back, but a save must hold it
	}
	if (executeRedo) {
		tell(configuration);
	} else {
		onEditedObservable.notify({ isShown: true, isAside: configuration.isAside, step: configuration });
	}
}

/** The change of one property. */
export function registerSimpleUndoRedo(configuration: SimpleUndoRedoConfiguration): void {
	const { object, property, oldValue, newValue, onLost, executeRedo } = configuration;
	const kept = { oldValue, newValue };
	const writeInParent = inParentSpace(object, property);
	const write = (value: unknown) => {
		if (!isDisposed(object)) {
			writeInParent(() => setInspectorEffectivePropertyValue(object, property, value));
		}
	};
	registerUndoRedo({ objects: [object], kept, undo: () => write(kept.oldValue), redo: () => write(kept.newValue), onLost, executeRedo });
}

/** Something of the scene has changed by what is no step of the history. A game's object loses nothing when the window closes. */
export function noteOtherEdit({ isShown = false, isFromElsewhere, object = null }: Partial<AppliedEdit> & { object?: unknown } = {}): void {
	if (!isOfGame(object)) {
		otherEdits++;
	}
	onEditedObservable.notify({ isShown, isFromElsewhere });
}

export type StepDirection = "undo" | "redo";

/** What undo or redo would act on now. */
export function getNextStep(direction: StepDirection): UndoRedoConfiguration | undefined {
	endGesture();
	if (!isUndoRedoEnabled()) {
		return undefined;
	}
	return direction === "undo"
		? stack.findLast((entry, index) => index <= cursor && !entry.source?.isOver)
		: stack.find((entry, index) => index > cursor && !entry.source?.isOver);
}

export function undo(): void {
	let entry = getNextStep("undo");
	if (!entry) {
		system.beep();
		return;
	}
	let last: UndoRedoConfiguration;
	do {
		last = entry;
		run(last, "undo");
		cursor = stack.indexOf(last) - 1;
		tell(last);
		entry = stack[cursor];
	} while (entry && isSameBatch(last, entry));
	onUndoObservable.notify();
}

export function redo(): void {
	let entry = getNextStep("redo");
	if (!entry) {
		system.beep();
		return;
	}
	let last: UndoRedoConfiguration;
	do {
		last = entry;
		run(last, "redo");
		cursor = stack.indexOf(last);
		// What is passed over is as it was before the undo.
		while (stack[cursor + 1]?.source?.isOver) {
			cursor++;
		}
		tell(last);
		entry = stack[cursor + 1];
	} while (entry && isSameBatch(last, entry));
	onRedoObservable.notify();
}

/** Before another scene or project replaces this one. */
export function clearUndoRedo(): void {
	endGesture();
	const lost = stack.splice(0);
	cursor = -1;
	beginning = ++lastNumber;
	saved = getEditState();
	for (const entry of lost) {
		entry.onLost?.();
	}
}
