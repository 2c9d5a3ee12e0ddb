/*
 * Builds the editor's title bar: icon and menus, the window title, and on the right a button that
 * shows or hides the assistant. Both components take what they show from the editor they are
 * given. The button changes nothing itself but calls setAssistantOpen, which also takes care of
 * the menu and the keyboard focus.
 */
import type { CSSProperties } from "react";
import icon from "../../../../assets/icon.svg";
import { Button } from "../../../ui/button.tsx";
import { MenuBar } from "../../../ui/menu-bar.tsx";
import { ToolbarComponent } from "../../../ui/toolbar.tsx";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../../ui/tooltip.tsx";
import { assistantIconColors, EditorAssistantIcon } from "../../assistant-icon.tsx";
import type { Editor } from "../../main.tsx";
import { getMenus } from "./menus.ts";
import { WindowTitle } from "./window-title.tsx";

/** The title bar, including the menus: browsers show no native ones for their windows. */
export function EditorToolbar({ editor }: { editor: Editor }) {
	return (
		<ToolbarComponent title={<WindowTitle editor={editor} />} right={<AssistantButton editor={editor} />}>
			<img src={icon} alt="" className="mx-2.5 w-6" draggable={false} />
			<MenuBar menus={getMenus(editor)} />
		</ToolbarComponent>
	);
}

/**
 * Renders nothing unless experimental features are enabled. setAssistantOpen refuses to open the
 * panel under the same condition, so the two must agree.
 */
function AssistantButton({ editor }: { editor: Editor }) {
	const { enableExperimentalFeatures, assistantOpen, assistantWorkState } = editor.state;
	// Only the idle text depends on whether the panel is open. A working or waiting agent is
	// therefore announced even while its panel is hidden.
	const hints = {
		working: "The AI assistant is working...",
		waiting: "The AI assistant needs your input",
		idle: assistantOpen ? "Hide the AI assistant" : "Ask AI to assist you in scene and code editing",
	};
	// With "|| undefined", React leaves out the data attributes instead of writing "false", which
	// a style that tests for mere presence would match.
	return (
		enableExperimentalFeatures && (
			<Tooltip>
				<TooltipTrigger asChild>
					<Button
						variant="ghost"
						aria-label="AI Assistant"
						aria-pressed={assistantOpen}
						data-open={assistantOpen || undefined}
						data-active={assistantOpen || assistantWorkState !== "idle" || undefined}
						className="assistant-button mr-2 [-webkit-app-region:no-drag]"
						style={{ "--assistant-colors": [...assistantIconColors, assistantIconColors[0]].join(", ") } as CSSProperties} // React's types know no properties of our own
						onClick={() => editor.setAssistantOpen(!assistantOpen)}
					>
						<EditorAssistantIcon workState={assistantWorkState} size={20} multicolor={!assistantOpen} /> AI Assistant
					</Button>
				</TooltipTrigger>
				<TooltipContent>{hints[assistantWorkState]}</TooltipContent>
			</Tooltip>
		)
	);
}
