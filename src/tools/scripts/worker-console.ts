// What workers of a game say reaches the console panel past the game: listening in its page could change what the game does.

/** `console`: name of the function and its arguments. `rejection`: an event with the reason. */
type Kind = "console" | "rejection";

/** For workers of the game that was compiled into this file. */
export const getWorkerChannel = (kind: Kind, compiledGame: string) => `${kind} of ${compiledGame}`;

/** Stands before the code of each worker. */
export const tellPanel = (compiledGame: string) => `{
	const said = new BroadcastChannel(${JSON.stringify(getWorkerChannel("console", compiledGame))});
	const rejected = new BroadcastChannel(${JSON.stringify(getWorkerChannel("rejection", compiledGame))});
	const copy = (value) => {
		// Functions, and what holds some, are told as texts. Not all objects have one.
		for (const convert of [structuredClone, String]) {
			try {
				return convert(value);
			} catch {}
		}
		return Object.prototype.toString.call(value);
	};
	for (const name of ["log", "info", "warn", "error"]) {
		const original = console[name];
		console[name] = (...args) => {
			said.postMessage([name, args.map(copy)]);
			original(...args);
		};
	}
	addEventListener("unhandledrejection", ({ reason }) => rejected.postMessage({ reason: copy(reason) }));
}`;
