/*
 * Loads the theme's styles and renders the splash screen into the page.
 */
import "../ui/theme.css";
import { createSplash } from "./main.tsx";

createSplash();
