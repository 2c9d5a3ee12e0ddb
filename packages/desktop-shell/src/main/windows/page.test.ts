import { expect, test } from "vitest";
import type { WebSocket } from "ws";
import { Page } from "./page.ts";

const connect = () => ({ send() {}, close() {} }) as unknown as WebSocket;

test("the last messages of a page that is gone count, and those of a replaced connection don't", () => {
	const page = new Page("document");
	const [first, second] = [connect(), connect()];
	const heard: unknown[] = [];
	const receive = (socket: WebSocket, frame: string) => page.receive(socket, frame, (frame) => heard.push(frame));
	page.connect(first, "", 0);
	page.connect(second, "", 0);
	receive(first, '["replaced"]');
	receive(second, '["settings"]');
	page.end();
	receive(second, '["last settings"]');
	expect(heard).toEqual(['["settings"]', '["last settings"]']);
});
