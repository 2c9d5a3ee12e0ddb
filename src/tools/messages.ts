/**
 * Messages between the main process and the windows' pages, beyond those of the desktop shell itself: name → arguments.
 * Both sides take the names from here.
 */

/** What the native editor menu shows; a window sends it whenever one of these changes. */
export interface EditorMenuOptions {
	enableExperimentalFeatures: boolean;
	openedTabs?: string[];
	assistantOpen?: boolean;
}

/** Main process → the focused window (menu commands) or one window (project, application path). */
export interface EditorWindowMessages {
	"editor:open-project": [projectFile: string];
	"editor:application-path": [folder: string];
	"editor:save": [];
	"editor:generate-scene": [];
	"editor:generate-project": [];
	"editor:edit-project": [];
	"editor:edit-preferences": [];
	"editor:open-other-project": [];
	"editor:open-in-code-editor": [];
	"editor:run-project": [];
	"editor:undo": [];
	"editor:redo": [];
	"editor:gizmo": [kind: "position" | "rotation" | "scaling"];
	"editor:focus-selection": [];
	"editor:edit-camera": [];
	"editor:screenshot": [size: { width: number; height: number }];
	"editor:play-scene": [];
	"editor:add": [channelKey: string];
	"editor:toggle-marketplace": [];
	"editor:toggle-assistant": [];
	"editor:quit": [];
	"editor:close": [];
}

/** A page → the main process, one-way. */
export interface MainProcessMessages {
	"main:menu-options": [options: EditorMenuOptions];
	"main:quit": [];
	"main:usage-hook": [text: string];
	"main:projects-changed": [];
	"main:asset-updated": [kind: string, data: unknown];
}
