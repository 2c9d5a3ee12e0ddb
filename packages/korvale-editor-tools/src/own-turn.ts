/**
 * Runs code of a project in a task of its own, from a timer. Whoever ends a script that goes on for ever, ends with it all microtasks
 * that wait in the same turn of the event loop: after a promise that can be the work of others.
 */
export function runInOwnTurn<T>(run: () => T): Promise<T> {
	return new Promise((resolve, reject) => {
		setTimeout(() => {
			try {
				resolve(run());
			} catch (error) {
				reject(error);
			}
		});
	});
}
