import { createRoot } from "react-dom/client";
import icon from "../../assets/icon.svg";
import { GridSpinner } from "../ui/spinner.tsx";

/** What shows while an editor window starts. */
export function createSplash(): void {
	createRoot(document.getElementById("korvale-editor-main-div")!).render(<Splash />);
}

function Splash() {
	return (
		<div className="flex h-screen select-none flex-col bg-background p-6 text-foreground [-webkit-app-region:drag]">
			{/* Some systems take the height of a title bar from the page. */}
			<div className="flex min-h-0 flex-1 flex-col items-center justify-center gap-4">
				<img src={icon} alt="" className="min-h-0 w-40 animate-in fade-in duration-500" draggable={false} />
				<div className="animate-in fade-in fill-mode-both text-3xl font-semibold tracking-tight delay-500 duration-500">Korvale Editor</div>
			</div>
			<div className="flex items-center gap-3 text-muted-foreground">
				<GridSpinner />
				<div className="animate-pulse">Loading...</div>
			</div>
		</div>
	);
}
