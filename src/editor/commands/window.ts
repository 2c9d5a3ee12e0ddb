import { currentWindow } from "desktop-shell/page";
import { waitNextAnimationFrame } from "../../tools/tools.ts";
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
		run: async ({ layout }) => {
			(document.activeElement as HTMLElement).blur(); // it is in a terminal
			giveKeyboardToScene();
			// The terminal may fill the window, and then the viewport can only take the focus once it is back.
			layout.selectTab("preview");
			await waitNextAnimationFrame();
			if (document.activeElement === document.body) {
				layout.preview.takeKeyboard();
			}
		},
	},
	"minimize-window": { run: () => currentWindow.minimize() },
	"close-window": { run: (editor) => editor.close() },
	quit: { run: (editor) => editor.quitApp() },
};
