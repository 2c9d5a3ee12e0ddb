import type { UndoRedoConfiguration } from "./undoredo.ts";

/** The steps of this window's history, oldest first. Read it freely; only undoredo.ts writes it. */
export const stack: UndoRedoConfiguration[] = [];
