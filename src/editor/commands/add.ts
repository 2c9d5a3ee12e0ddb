import type { Material, Node, Scene } from "korvale";
import { kinds } from "../../kinds/index.ts";
import type { AddCommand, ObjectKind } from "../../kinds/kind.ts";
import * as add from "../../project/add/material.ts";
import { isUndoRedoEnabled } from "../../tools/undoredo.ts";
import type { Command } from "../commands.ts";
import type { EditorWindow } from "../editor-window.ts";
import { createObjects } from "../edits/create-objects.ts";
import type { GraphObject } from "../graph-object.ts";

// What adds an object stands with its kind, in src/kinds.

/** Makes the object of a command as a step of the history. */
export function addObject(editor: EditorWindow, { make }: AddCommand, parent?: Node): void {
	createObjects(editor, () => [make(editor, parent) as GraphObject]); // what can be added has a row
}

/** The commands of each kind, with the submenu that gathers them if they have one. */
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

/** Of the kinds that are there by now, those of plug-ins included. */
export const getAddCommands = (): Record<string, Command> =>
	Object.fromEntries(
		getAddGroups()
			.flatMap(({ commands }) => commands)
			.map((command) => [command.id, { text: command.text, isEnabled: isUndoRedoEnabled, run: (editor) => addObject(editor, command) }]),
	);

interface MaterialCommand {
	id: string;
	text: string;
	/** The new material is used by nothing yet. */
	make(scene: Scene): Material;
}

export const materialCommands: readonly MaterialCommand[] = [
	{ id: "add-pbr-material", text: "PBR Material", make: add.addPBRMaterial },
	{ id: "add-standard-material", text: "Standard Material", make: add.addStandardMaterial },
	{ id: "add-node-material", text: "Node Material", make: add.addNodeMaterial },
];

/** Menus gather them under "Materials Library". */
export const libraryMaterialCommands: readonly MaterialCommand[] = [
	{ id: "add-sky-material", text: "Sky Material", make: add.addSkyMaterial },
	{ id: "add-grid-material", text: "Grid Material", make: add.addGridMaterial },
	{ id: "add-normal-material", text: "Normal Material", make: add.addNormalMaterial },
	{ id: "add-water-material", text: "Water Material", make: add.addWaterMaterial },
	{ id: "add-lava-material", text: "Lava Material", make: add.addLavaMaterial },
	{ id: "add-tri-planar-material", text: "Tri-Planar Material", make: add.addTriPlanarMaterial },
	{ id: "add-cell-material", text: "Cell Material", make: add.addCellMaterial },
	{ id: "add-fire-material", text: "Fire Material", make: add.addFireMaterial },
	{ id: "add-gradient-material", text: "Gradient Material", make: add.addGradientMaterial },
];
