// Play mode replaces these globals for all code of the page, and undoes their effects when it stops. The shell always uses the
// original ones. Outside of pages (unit tests, workers), some are missing.

export const setTimeout = globalThis.setTimeout.bind(globalThis);
export const fetch = globalThis.fetch.bind(globalThis);
export const XMLHttpRequest = globalThis.XMLHttpRequest;
export const WebSocket = globalThis.WebSocket;
export const logError = console.error.bind(console);
export const listen: typeof globalThis.addEventListener = (globalThis.addEventListener ?? (() => {})).bind(globalThis);

const tasks: (() => void)[] = [];
const channel = typeof window === "undefined" ? undefined : new MessageChannel();
if (channel) {
	channel.port1.onmessage = () => tasks.shift()?.();
}

/** Runs `task` after all pending work, including promises. Faster than a timer, which browsers delay. */
export function runNext(task: () => void): void {
	if (channel) {
		tasks.push(task);
		channel.port2.postMessage(0);
	} else {
		setTimeout(task, 0);
	}
}
