import { system } from "desktop-shell/page";
import { Observable } from "korvale";
import { isDisposed } from "./disposed.ts";
import { setInspectorEffectivePropertyValue } from "./property.ts";

// The one history of this window. It knows nothing of what an edit changes: each entry brings the code that reverts and repeats it.

export interface UndoRedoConfiguration {
	undo: () => void;
	redo: () => void;
	/** Runs after every undo and redo, the one at registration included: refresh panels here. */
	action?: () => void;
	/** The entry is thrown away: release what only its redo could bring back. */
	onLost?: () => void;
	/** Registering performs the edit. */
	executeRedo?: boolean;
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

const largestHistory = 200;

/** Oldest first. Read it freely; only the functions below write it. */
export const stack: UndoRedoConfiguration[] = [];

export const onUndoObservable = new Observable<void>();
export const onRedoObservable = new Observable<void>();

/** Place of the newest applied entry; what lies above it can be redone. */
let cursor = -1;
let enabled = true;

/** While off (a game plays), edits take effect without being recorded, and undo and redo only beep. */
export function setUndoRedoEnabled(value: boolean): void {
	enabled = value;
}

function runRedo(entry: UndoRedoConfiguration): void {
	entry.redo();
	entry.action?.();
}

export function registerUndoRedo(configuration: UndoRedoConfiguration): void {
	if (enabled) {
		for (const lost of stack.splice(cursor + 1)) {
			lost.onLost?.();
		}
		stack.push(configuration);
		if (stack.length > largestHistory) {
			// Its objects are in the scene, so it releases nothing.
			stack.shift();
		}
		cursor = stack.length - 1;
	}
	if (configuration.executeRedo) {
		runRedo(configuration);
	}
}

/** The change of one property. */
export function registerSimpleUndoRedo(configuration: SimpleUndoRedoConfiguration): void {
	const { object, property, oldValue, newValue, onLost, executeRedo } = configuration;
	const write = (value: unknown) => {
		if (!isDisposed(object)) {
			setInspectorEffectivePropertyValue(object, property, value);
		}
	};
	registerUndoRedo({ undo: () => write(oldValue), redo: () => write(newValue), onLost, executeRedo });
}

export function undo(): void {
	const entry = enabled ? stack[cursor] : undefined;
	if (!entry) {
		system.beep();
		return;
	}
	entry.undo();
	entry.action?.();
	cursor--;
	onUndoObservable.notify();
}

export function redo(): void {
	const entry = enabled ? stack[cursor + 1] : undefined;
	if (!entry) {
		system.beep();
		return;
	}
	cursor++;
	runRedo(entry);
	onRedoObservable.notify();
}

/** Before another scene or project takes the place of this one. */
export function clearUndoRedo(): void {
	const lost = stack.splice(0);
	cursor = -1;
	for (const entry of lost) {
		entry.onLost?.();
	}
}
