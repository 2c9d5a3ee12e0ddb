import { arePressed, describeKeys } from "../tools/keys.ts";
import { isDarwin, isWindows } from "../tools/os.ts";

/** A terminal passes on almost every key to its program. This one leaves it, since neither shells nor coding agents use it. */
export const leaveTerminalKeys = { keys: "F6" };

export const leavesTerminal = (event: KeyboardEvent): boolean => arePressed(leaveTerminalKeys, event);

/** For the bar of a panel with a terminal. */
export const LeaveTerminalHint = () => (
	<span
		title={`The viewport gets the keyboard.${isDarwin() || isWindows() ? "" : " Ctrl+Shift+C copies, Ctrl+Shift+V pastes."}`}
		className="shrink-0 font-normal text-muted-foreground text-xs"
	>
		{describeKeys(leaveTerminalKeys)} to leave
	</span>
);
