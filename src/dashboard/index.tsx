/*
 * Runs the imports' side effects first, then draws the dashboard.
 */
import "../ui/theme.css";
import "../ui/forgive-slips.ts";
import { createDashboard } from "./main.tsx";

createDashboard();
