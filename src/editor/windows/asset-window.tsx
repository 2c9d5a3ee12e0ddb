import { currentWindow } from "desktop-shell/page";
import { FileJson } from "lucide-react";
import { useEffect } from "react";
import { EmptyState } from "../../ui/empty-state.tsx";
import { ToolbarComponent } from "../../ui/toolbar.tsx";
import { onEditorMessage } from "../messages.ts";

const shownLength = 30;

/** What the windows for single asset files share: title bar, the menu's "Close", and what to do as long as they have no editor. */
export function AssetWindow({ title, filePath }: { title: string; filePath: string }) {
	useEffect(() => onEditorMessage("editor:command", (id) => id === "close-window" && currentWindow.close()), []);
	return (
		<main className="flex h-screen flex-col bg-background text-foreground">
			<ToolbarComponent>
				<h1 className="pointer-events-none absolute inset-x-0 text-center font-medium">
					{title} <small className="text-muted-foreground">{`(...${filePath.slice(-shownLength)})`}</small>
				</h1>
			</ToolbarComponent>
			<div className="min-h-0 flex-1">
				<EmptyState icon={FileJson} title="These files can't be edited here yet.">
					<p>They are JSON: change them in a text editor, and open the scene again to see it.</p>
				</EmptyState>
			</div>
		</main>
	);
}
