/** Keeps the computer from falling asleep until `work` ends. */
export async function stayAwake(work: Promise<unknown>): Promise<void> {
	let lock: Promise<WakeLockSentinel | undefined> | undefined;
	const request = () => {
		if (!document.hidden) {
			lock = navigator.wakeLock?.request("screen").catch(() => undefined); // refused, as on an empty battery
		}
	};
	request();
	// Browsers release it in hidden windows.
	document.addEventListener("visibilitychange", request);
	await work.catch(() => {}); // its caller hears of it
	document.removeEventListener("visibilitychange", request);
	await (await lock)?.release();
}
