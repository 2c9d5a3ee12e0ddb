import { createRoot } from "react-dom/client";
import icon from "../../assets/icon.svg";
import { GridSpinner } from "../ui/spinner.tsx";

/** What shows while an editor window starts. */
export function createSplash(): void {
	createRoot(document.getElementById("korvale-editor-main-div")!).render(<Splash />);
}

function Splash() {
	return (
		<div className="flex h-screen select-none flex-col justify-between bg-background p-6 text-foreground [-webkit-app-region:drag]">
			<div />
			<div className="flex flex-col items-center gap-4">
				<img src={icon} alt="" className="w-40 animate-in fade-in duration-500" draggable={false} />
				<div className="animate-in fade-in fill-mode-both text-3xl font-semibold tracking-tight delay-500 duration-500">Korvale Editor</div>
			</div>
			<div className="flex items-center gap-3 text-muted-foreground">
				<GridSpinner />
				<div className="animate-pulse">Loading...</div>
			</div>
		</div>
	);
}
