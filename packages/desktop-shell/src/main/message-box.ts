export interface MessageBoxOptions {
	kind: "question" | "info" | "warning" | "error";
	title: string;
	message: string;
	/** One or two labels; the first is the default. */
	buttons: string[];
	/** Returned when the box is closed by other means. Default: the last button. */
	cancelId?: number;
	/** Asks in another way when the system can't, because there is no dialog program or no display. Default: returns `cancelId`. */
	askOtherwise?: () => Promise<number>;
}
