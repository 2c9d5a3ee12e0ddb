import { application, system } from "desktop-shell/page";
import type { Command } from "../commands.ts";

/** Its address, if the installation has one. */
export const getHelpPage = (topic: string): string | undefined => JSON.parse(application.env["HELP_PAGES"] ?? "{}")[topic];

export const commands: Record<string, Command> = Object.fromEntries(
	["editor", "engine", "forum", "report"].map((topic) => [
		`help-${topic}`,
		{ isHidden: () => !getHelpPage(topic), run: () => system.openUrl(getHelpPage(topic)!) }, // only shown with an address
	]),
);
