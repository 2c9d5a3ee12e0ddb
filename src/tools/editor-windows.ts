/** The windows for one asset or scene, and the options that their pages get. */
export interface EditorWindows {
	gui: { filePath: string; projectPath: string };
	nodeMaterial: { filePath: string; rootUrl: string | undefined };
	nodeParticleSystemSet: { filePath: string; rootUrl: string | undefined };
	scene: {
		/** The application's folder. */
		appPath: string;
		/** The scene folder. */
		scenePath: string;
		/** The project file, which these windows never write. */
		projectPath: string;
	};
}

export type EditorWindowName = keyof EditorWindows;

/** The keys by which the main process identifies what a window shows. */
export const editorWindowAddresses: Readonly<Record<EditorWindowName, string>> = {
	gui: "build/src/editor/windows/ge",
	nodeMaterial: "build/src/editor/windows/nme",
	nodeParticleSystemSet: "build/src/editor/windows/npe",
	scene: "build/src/editor/windows/scene",
};
