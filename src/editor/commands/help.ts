import { system } from "desktop-shell/page";
import { helpPages } from "../../tools/commands/help.ts";
import type { Command } from "../commands.ts";

export const commands: Record<string, Command> = Object.fromEntries(
	Object.entries(helpPages).map(([id, url]) => [id, { run: () => system.openUrl(url) }]),
);
