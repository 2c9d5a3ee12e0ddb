import { currentWindow } from "desktop-shell/page";
import type { Command } from "../commands.ts";
import { giveKeyboardToScene } from "../keyboard-scope.ts";
import { leaveTerminalKeys } from "../leave-terminal.tsx";

export const commands: Record<string, Command> = {
	"open-command-palette": {
		text: "Command Palette",
		keys: "CommandOrControl+P",
		run: ({ commandPalette }) => commandPalette.setOpen(true),
	},
	"leave-terminal": {
		...leaveTerminalKeys,
		text: "Leave Terminal",
		isEnabled: () => document.activeElement?.closest(".terminal-area") != null,
		run: ({ layout }) => {
			// The terminal may fill the window.
			layout.selectTab("preview");
			giveKeyboardToScene();
			layout.preview.takeKeyboard();
		},
	},
	"minimize-window": { run: () => currentWindow.minimize() },
	"close-window": { run: (editor) => editor.close() },
	quit: { run: (editor) => editor.quitApp() },
};
