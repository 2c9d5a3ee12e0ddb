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
			const terminal = document.activeElement as HTMLElement; // it is enabled only there
			// The key is released elsewhere, but a terminal drops dictated text until it has seen that.
			terminal.dispatchEvent(new KeyboardEvent("keyup", { key: leaveTerminalKeys.keys }));
			terminal.blur();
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
