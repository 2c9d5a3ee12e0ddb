/**
 * Runs code of a project in a task of its own, from a timer. If the browser terminates an endless script, all microtasks of the
 * same turn of the event loop are lost. After a promise, these could belong to other code.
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
