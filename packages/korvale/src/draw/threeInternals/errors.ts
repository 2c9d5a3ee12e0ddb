import { setConsoleFunction } from "three/webgpu";

const listening = new Set<string[]>();

/** Returns the errors of the GPU while `run` is running. three.js only writes them to the console. */
export async function listenToErrors(run: () => Promise<unknown>): Promise<string[]> {
	const errors: string[] = [];
	listening.add(errors);
	setConsoleFunction((type, message, ...rest) => {
		console[type](message, ...rest);
		if (type === "error") {
			// A whole shader may follow.
			const [reason] = message.split("\n");
			for (const list of listening) {
				list.push(reason!); // a text has a first line
			}
		}
	});
	try {
		await run();
	} finally {
		listening.delete(errors);
	}
	return errors;
}
