/*
 * Tests `removeOne` on a faked `performance` clock, which also supplies the time stamps of the
 * clicks.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { removeOne } from "./stray-click.ts";

beforeEach(() => void vi.useFakeTimers({ toFake: ["performance"] }));
afterEach(() => void vi.useRealTimers());

test("a double click removes one row; clicks after each other remove one each", () => {
	const rows = ["first", "second", "third"];
	const click = removeOne(() => void rows.shift());
	const press = (detail: number) => click({ detail, timeStamp: performance.now() });
	press(1);
	vi.advanceTimersByTime(150);
	press(2);
	expect(rows).toEqual(["second", "third"]);
	// The ignored click didn't restart the time, so the next comes 450 ms after the removal and
	// counts, despite its `detail` of 3.
	vi.advanceTimersByTime(300);
	press(3);
	expect(rows).toEqual(["third"]);
});
