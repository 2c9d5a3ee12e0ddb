import { getNextStep, type StepDirection, stack } from "../../../../tools/undoredo.ts";
import { toast } from "../../../../ui/toaster.tsx";
import type { EditorAssetsBrowser } from "../assets-browser.tsx";

/** What was last done to files: they aren't part of the undo history. */
export interface FileWork {
	title: string;
	description: string;
	/** The undo steps that were there before it. */
	earlierSteps: WeakSet<object>;
}

export function noteFileWork(browser: EditorAssetsBrowser, title: string, description: string): void {
	browser.lastFileWork = { title, description, earlierSteps: new WeakSet(stack) };
}

/**
 * If the user wants to undo or redo work on files, tell them that it stays: taking back or repeating an earlier edit of the scene
 * instead would go unnoticed.
 */
export function refuseStepOfFileWork({ lastFileWork }: EditorAssetsBrowser, direction: StepDirection): boolean {
	const step = getNextStep(direction);
	if (!lastFileWork || (step && !lastFileWork.earlierSteps.has(step))) {
		return false;
	}
	const { title, description } = lastFileWork;
	toast.info(title, { id: "file work", description });
	return true;
}
