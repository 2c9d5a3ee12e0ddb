import "../ui/theme.css";
import "./layout.css";
import "./overrides.ts";
import { createEditor } from "./main.tsx";

// The start-up script of the editor window.
createEditor();
