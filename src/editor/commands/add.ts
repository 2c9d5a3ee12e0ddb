import type { Node } from "korvale";
import { kinds } from "../../kinds/index.ts";
import type { AddCommand, ObjectKind } from "../../kinds/kind.ts";
import { isGameRunning } from "../../tools/activity.ts";
import type { Command } from "../commands.ts";
import type { EditorWindow } from "../editor-window.ts";
import { createObjects } from "../edits/create-objects.ts";
import type { GraphObject } from "../graph-object.ts";
import { giveKeyboardToScene } from "../keyboard-scope.ts";

// What adds an object stands with its kind, in src/kinds.

/** Runs a command that adds an object, as one undo step. */
export function addObject(editor: EditorWindow, { make }: AddCommand, parent?: Node): void {
	createObjects(editor, () => [make(editor, parent) as GraphObject]); // what can be added has a row
	giveKeyboardToScene();
}

/** The commands of each kind, with their submenu if there is one. */
export interface AddGroup {
	commands: readonly AddCommand[];
	menu?: string | undefined;
}

export function getAddGroups({ lightsFirst = false, isOffered = ({ offeredBelow }: AddCommand) => !offeredBelow } = {}): AddGroup[] {
	const adding = kinds.filter(({ add }) => add?.some(isOffered));
	const isFirst = ({ family }: ObjectKind) => lightsFirst && family === "light";
	return [...adding.filter(isFirst), ...adding.filter((kind) => !isFirst(kind))].map(({ add = [], addMenu }) => ({
		commands: add.filter(isOffered),
		menu: addMenu,
	}));
}

/** Includes kinds that plug-ins have registered by now. */
export const getAddCommands = (): Record<string, Command> =>
	Object.fromEntries(
		getAddGroups()
			.flatMap(({ commands }) => commands)
			.map((command) => [
				command.id,
				{ text: command.text, isEnabled: () => !isGameRunning(), run: (editor) => addObject(editor, command) },
			]),
	);
