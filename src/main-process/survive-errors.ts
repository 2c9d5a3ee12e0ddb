/** The terminal in which the application was started may be gone. What is printed there is then lost, and nothing else. */
export function surviveLostTerminal(): void {
	for (const stream of [process.stdout, process.stderr]) {
		stream.on("error", () => {});
	}
}

/** An error that nobody has caught would end the process, and with it all windows and their unsaved work. */
export function surviveErrors(): void {
	process.on("uncaughtException", (error) => console.error("An error in the main process:", error)); // also rejections
}
