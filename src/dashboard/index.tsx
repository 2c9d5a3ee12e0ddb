import "../ui/theme.css";
import { createDashboard } from "./main.tsx";

createDashboard();
