export interface MessageBoxOptions {
	kind: "question" | "info" | "warning" | "error";
	title: string;
	message: string;
	/** One or two labels; the first is the default. */
	buttons: string[];
	/** Answer when the box is closed by other means; the last button when absent. */
	cancelId?: number;
	/** Asks where the system can't: without a dialog program or a display. Absent, the answer is `cancelId` then. */
	askOtherwise?: () => Promise<number>;
}
