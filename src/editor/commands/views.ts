/*
 * Toggles the marketplace panel and the assistant, with check marks read from the editor's state;
 * the assistant's entry is hidden unless experimental features are enabled.
 */
import type { Command } from "../commands.ts";

export const commands: Record<string, Command> = {
	"toggle-marketplace": {
		run: ({ layout }) => layout.togglePanel("marketplace"),
		isChecked: ({ state }) => state.openedTabs.includes("marketplace"),
	},
	"toggle-assistant": {
		run: (editor) => editor.setAssistantOpen(!editor.state.assistantOpen),
		isChecked: ({ state }) => state.assistantOpen,
		isHidden: ({ state }) => !state.enableExperimentalFeatures,
	},
};
