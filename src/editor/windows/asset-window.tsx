import { currentWindow } from "desktop-shell/page";
import { type ReactNode, useEffect } from "react";
import { ToolbarComponent } from "../../ui/toolbar.tsx";
import { onEditorMessage } from "../messages.ts";

const shownLength = 30;

/** What the windows for single asset files share: title bar, area for the companion editor, the menu's "Close". */
export function AssetWindow({ title, filePath, children }: { title: string; filePath: string; children?: ReactNode }) {
	useEffect(() => onEditorMessage("editor:command", (id) => id === "close-window" && currentWindow.close()), []);
	return (
		<main className="flex h-screen flex-col bg-background text-foreground">
			<ToolbarComponent>
				<h1 className="pointer-events-none absolute inset-x-0 text-center font-medium">
					{title} <small className="text-muted-foreground">{`(...${filePath.slice(-shownLength)})`}</small>
				</h1>
			</ToolbarComponent>
			<div className="min-h-0 flex-1">{children}</div>
		</main>
	);
}
