import { isDarwin } from "../tools/os.ts";
import { WindowButtons } from "../ui/toolbar.tsx";

/** The strip at the top by which the window can be moved. It contains the title. */
export function DashboardWindowControls() {
	return (
		<div className={`absolute inset-x-0 top-0 flex items-start justify-end [-webkit-app-region:drag] ${isDarwin() ? "h-24" : "h-28"}`}>
			<div className="flex [-webkit-app-region:no-drag]">
				<WindowButtons />
			</div>
		</div>
	);
}
