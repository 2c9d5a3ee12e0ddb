import "../ui/theme.css";
import "../ui/forgive-slips.ts";
import "./layout.css";
import "./overrides.ts";
import { pauseAfterCrashes } from "./crash-recovery.tsx";
import { createEditor } from "./main.tsx";

// The start-up script of the editor window.
if (!pauseAfterCrashes()) {
	createEditor();
}
