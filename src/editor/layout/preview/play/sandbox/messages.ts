import type { Callable, Sandbox } from "./replace.ts";

const maxInARow = 10;
/** Milliseconds between an answer and the next message. */
const soon = 1000;

/**
 * Messages block the whole window. With one in each frame, the user could neither stop the game nor save, so from time to time they
 * are asked whether to stop it.
 */
export function limitMessages({ page }: Pick<Sandbox, "page">): void {
	const confirm = page.confirm.bind(page);
	let count = 0;
	let answered = Number.NEGATIVE_INFINITY;
	let isStopped = false;
	for (const name of ["alert", "confirm", "prompt"] as const) {
		const show = page[name].bind(page) as Callable;
		const showLimited = (...args: unknown[]) => {
			count = performance.now() - answered < soon ? count + 1 : 1;
			if (count > maxInARow) {
				count = 1;
				isStopped ||= confirm("The game shows one message after the other. Stop the game?");
			}
			if (isStopped) {
				page.close();
				throw new Error("The game was stopped, since it showed one message after the other."); // ends loops
			}
			const answer = show(...args);
			answered = performance.now();
			return answer;
		};
		Object.assign(page, { [name]: showLimited });
	}
}
