import type { PlainRecord } from "korvale";
import { toast } from "../../../../ui/toaster.tsx";
import { runEdit } from "../../../edits/edit.ts";
import { getScriptKey, type ScriptAttachment } from "./tools.ts";

// Edits of an object's list of scripts. Each finds its own entry again, even if the order of the list has changed.

/** Anything that scripts can be attached to: a node, a sprite, the scene. */
export interface Scripted {
	metadata?: PlainRecord | null;
}

export const getScripts = (object: Scripted): ScriptAttachment[] | undefined => object.metadata?.["scripts"];

function isFree(object: Scripted, key: string): boolean {
	const isTaken = getScripts(object)?.some((script) => script.key === key);
	if (isTaken) {
		toast.warning(`Script '${key}' is already attached to the object.`);
	}
	return !isTaken;
}

/** Attaches the scripts among these files. */
export function attachScripts(object: Scripted, paths: readonly string[]): void {
	for (const key of paths.map(getScriptKey)) {
		if (key !== null && isFree(object, key)) {
			attachScript(object, key);
		}
	}
}

function attachScript(object: Scripted, key: string) {
	// Always the same record, since later undo steps edit its values.
	const script = {} as ScriptAttachment; // filled by `redo`
	const start = { enabled: true, key };
	runEdit({
		objects: [object],
		kept: { scripts: [start] },
		redo() {
			for (const name of Object.keys(script)) {
				delete script[name as keyof ScriptAttachment];
			}
			Object.assign(script, start);
			putIn(object, script);
		},
		undo: () => takeOut(object, script),
	});
}

/** Doesn't record an undo step. */
export function putIn(object: Scripted, script: ScriptAttachment, index = Number.POSITIVE_INFINITY) {
	object.metadata ??= {};
	object.metadata["scripts"] ??= [];
	getScripts(object)!.splice(index, 0, script);
}

/**
 * Doesn't record an undo step. Returns the entry's index. The last removal also removes the list itself, so that the object is as
 * before.
 */
export function takeOut(object: Scripted, script: ScriptAttachment): number {
	const scripts = getScripts(object) ?? [];
	const index = scripts.indexOf(script);
	if (index >= 0) {
		scripts.splice(index, 1);
	}
	if (scripts.length === 0) {
		delete object.metadata?.["scripts"];
	}
	return index;
}

export function removeScript(object: Scripted, script: ScriptAttachment): void {
	let index = 0;
	runEdit({
		objects: [object],
		kept: { scripts: [script] },
		redo() {
			index = takeOut(object, script);
		},
		undo: () => putIn(object, script, index),
	});
}

/** Replaces an attached script by another one. Values that both scripts have are kept. */
export function replaceScript(object: Scripted, script: ScriptAttachment, path: string): void {
	const key = getScriptKey(path);
	if (key === null || key === script.key || !isFree(object, key)) {
		return;
	}
	const [former, next] = [{ key: script.key }, { key }];
	let { values } = script;
	runEdit({
		objects: [object],
		kept: { scripts: [former, next] },
		redo() {
			values = script.values;
			script.key = next.key;
		},
		undo() {
			script.key = former.key;
			// What was edited since belongs to the other script.
			delete script.values;
			Object.assign(script, values && { values });
		},
	});
	toast.info(`"${key}" replaces "${former.key}".`, { description: "To attach a script in addition, drop it beside the others." });
}
