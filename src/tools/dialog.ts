import { type DialogOptions, dialogs } from "desktop-shell/page";

// The system's own dialogs. Each holds the page until the user answers; cancelled, it answers an empty text or list.

export type { DialogOptions };

export const openSingleFileDialog = (options?: DialogOptions): string => dialogs.openFile(options);

export const openMultipleFilesDialog = (options?: Omit<DialogOptions, "defaultPath">): string[] => dialogs.openFiles(options);

export const openSingleFolderDialog = (title?: string): string => dialogs.openFolder(title);

export const saveSingleFileDialog = (options?: DialogOptions): string => dialogs.saveFile(options);
