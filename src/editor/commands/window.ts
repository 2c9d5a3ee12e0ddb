import { currentWindow } from "desktop-shell/page";
import type { Command } from "../commands.ts";

export const commands: Record<string, Command> = {
	"open-command-palette": {
		text: "Command Palette",
		keys: "CommandOrControl+P",
		run: ({ commandPalette }) => commandPalette.setOpen(true),
	},
	"minimize-window": { run: () => currentWindow.minimize() },
	"close-window": { run: (editor) => editor.close() },
	quit: { run: (editor) => editor.quitApp() },
};
