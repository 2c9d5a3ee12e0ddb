import type { SceneFileKind } from "./scene-file-kind.ts";

/** For kinds whose objects can't be read here: their files stay as they are, through every load and save. */
export const keepFiles = (folder: string): SceneFileKind<never> => ({
	folders: [folder],
	async load() {},
	startSaving: () => ({ async save() {} }),
});
