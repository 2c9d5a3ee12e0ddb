/** Does `run` while the browser notes every task of its threads. */
export async function trace(page, run, ...categories) {
	const session = await page.context().browser().newBrowserCDPSession();
	const includedCategories = ["toplevel", "blink.user_timing", ...categories];
	await session.send("Tracing.start", { transferMode: "ReturnAsStream", traceConfig: { includedCategories } });
	const outcome = await run();
	const ended = new Promise((resolve) => session.once("Tracing.tracingComplete", resolve));
	await session.send("Tracing.end");
	const { stream: handle } = await ended;
	const pieces = [];
	for (let isEnd = false; !isEnd; ) {
		const { data, eof, base64Encoded } = await session.send("IO.read", { handle });
		pieces.push(Buffer.from(data, base64Encoded ? "base64" : "utf8"));
		isEnd = eof;
	}
	await session.detach();
	return { outcome, events: JSON.parse(Buffer.concat(pieces).toString()).traceEvents };
}

/**
 * The page's longest task in milliseconds, between two times of its clock. What counts is the time that its thread worked
 * (`worked`): by the clock on the wall (`lasted`) a task also waits for whatever else keeps the machine's cores busy.
 */
export function findLongest(events, mark, from, to) {
	const { pid, tid, ts } = events.find(({ cat, name }) => cat === "blink.user_timing" && name === mark.name);
	const toTrace = (time) => ts + (time - mark.startTime) * 1000;
	const tasks = events.filter(
		(event) =>
			event.name === "ThreadControllerImpl::RunTask" &&
			event.pid === pid &&
			event.tid === tid &&
			event.ts >= toTrace(from) &&
			event.ts + event.dur <= toTrace(to),
	);
	if (tasks.length === 0) {
		throw new Error("the browser noted no tasks");
	}
	return {
		worked: tasks.reduce((longest, { dur, tdur = dur }) => Math.max(longest, tdur), 0) / 1000,
		lasted: tasks.reduce((longest, { dur }) => Math.max(longest, dur), 0) / 1000,
	};
}
