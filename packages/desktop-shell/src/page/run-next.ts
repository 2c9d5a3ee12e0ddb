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
