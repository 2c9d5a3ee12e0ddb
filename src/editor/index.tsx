import "../ui/theme.css";
import { currentWindow, messages, paths } from "desktop-shell/page";
import { useEffect, useState } from "react";
import { createRoot } from "react-dom/client";
import { ToolbarComponent } from "../ui/toolbar.tsx";

// The start-up script of the editor window. For now an empty frame around the project's name.

function EditorFrame() {
	const [projectPath, setProjectPath] = useState("");
	const [applicationPath, setApplicationPath] = useState("");
	useEffect(() => {
		const stops = [messages.on("editor:open-project", setProjectPath), messages.on("editor:application-path", setApplicationPath)];
		currentWindow.ready("editor");
		return () => {
			for (const stop of stops) {
				stop();
			}
		};
	}, []);
	return (
		<main className="flex h-screen flex-col" data-application-path={applicationPath}>
			<ToolbarComponent />
			<h1 className="grid flex-1 place-items-center text-2xl">{paths.basename(paths.dirname(projectPath))}</h1>
		</main>
	);
}

createRoot(document.getElementById("korvale-editor-main-div")!).render(<EditorFrame />);
