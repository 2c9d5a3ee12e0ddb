/*
 * Decides at the start of a page whether it may load after a crash, and later tells the user about
 * a reload. The answer of the main process is kept in a module variable that both exported
 * functions use, so pauseAfterCrashes has to run before reportRecovery.
 */
import { messages } from "desktop-shell/page";
import { OctagonAlert } from "lucide-react";
import { createRoot } from "react-dom/client";
import type { PageFate } from "../tools/messages.ts";
import { Button } from "../ui/button.tsx";
import { EmptyState } from "../ui/empty-state.tsx";
import { toast } from "../ui/toaster.tsx";
import { ToolbarComponent } from "../ui/toolbar.tsx";

/**
 * Stays null until the main process has been asked, and then reportRecovery shows nothing.
 */
let fate: PageFate | null = null;

/** The previous page crashed soon after another one: the user decides what to load before this one can crash, too. */
export function pauseAfterCrashes(): boolean {
	// Asked synchronously, because the caller needs the answer before it loads anything else.
	fate = messages.requestSync<PageFate | null>("main:page-fate");
	if (fate !== "rests") {
		return false;
	}
	// The page element must already exist here. The caller learns from the result, true, that this
	// screen has taken the page.
	createRoot(document.getElementById("korvale-editor-main-div")!).render(<RestingPage />);
	return true;
}

function RestingPage() {
	return (
		<main className="flex h-screen flex-col bg-background text-foreground">
			<ToolbarComponent />
			<EmptyState icon={OctagonAlert} title="This window has crashed twice within five minutes">
				<p role="alert" className="max-w-prose">
					What was saved is safe. The scene may need more memory than there is, or a script or the graphics driver may be at fault.
				</p>
				<Button onClick={() => location.reload()}>Load Again</Button>
			</EmptyState>
		</main>
	);
}

/** As soon as notices can be shown. */
export function reportRecovery(): void {
	if (fate === "was revived") {
		toast.warning("This window had crashed", {
			description: "It was reloaded, with everything as last saved.",
			duration: Number.POSITIVE_INFINITY,
		});
	}
}
