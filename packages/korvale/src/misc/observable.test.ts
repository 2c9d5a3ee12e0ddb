/*
 * Tests who hears an event, and in which order, also when the list changes or a callback throws
 * during a notification. Recorded names and values share one list, so one comparison shows both.
 */
import { expect, test } from "vitest";
import { Observable } from "./observable.ts";

function record(observable: Observable<number>, heard: string[], name: string) {
	return observable.add((value) => heard.push(`${name}${value}`));
}

test("observers hear in the order in which they came", () => {
	const observable = new Observable<number>();
	const heard: string[] = [];
	record(observable, heard, "a");
	observable.addOnce((value) => heard.push(`once${value}`));
	record(observable, heard, "b");
	observable.notify(1);
	observable.notify(2);
	expect(heard).toEqual(["a1", "once1", "b1", "a2", "b2"]);
});

test("who leaves during a notification hears nothing more, who comes waits for the next", () => {
	const observable = new Observable<number>();
	const heard: string[] = [];
	// The callback may use `last` before its declaration, as it runs only at `notify`. Its first
	// removal copies the list: the loop goes on over the old one, and "new" joins the copy.
	const first = observable.add(() => {
		observable.remove(first);
		observable.remove(last);
		record(observable, heard, "new");
	});
	record(observable, heard, "middle");
	const last = record(observable, heard, "last");
	observable.notify(1);
	expect(heard).toEqual(["middle1"]);
	observable.notify(2);
	expect(heard).toEqual(["middle1", "middle2", "new2"]);
});

test("an error reaches the notifier and leaves the list in order", () => {
	const observable = new Observable<number>();
	const fail = () => {
		throw new Error("no");
	};
	observable.add(fail);
	expect(() => observable.notify(1)).toThrow("no");
	// Here the callback itself identifies the observer.
	expect(observable.remove(fail)).toBe(true);
	expect(observable.remove(fail)).toBe(false);
	expect(observable.hasObservers()).toBe(false);
});
