/*
 * Checks that a failed conversion rejects with its reason and still terminates its worker, with
 * one fake worker shared by the cases.
 */
import { expect, test, vi } from "vitest";
import { type ModelConverterReply, requestConversion } from "./request.ts";

/**
 * Hoisted because the mock's factory, which vitest moves to the top, refers to it.
 */
const thread = vi.hoisted(() => ({
	onmessage: (_event: { data: unknown }) => {},
	onerror: () => {},
	postMessage: vi.fn(),
	terminate: vi.fn(),
}));
vi.mock("desktop-shell/page", () => ({ workers: { start: () => thread } }));

const reply = (data: ModelConverterReply) => () => thread.onmessage({ data });

test.each([
	["refuses the file", reply({ refusal: "it is damaged" }), "it is damaged"],
	["crashes", () => thread.onerror(), "the converter has crashed"],
	["never ends", () => {}, "wasn't finished"],
])("a converter that %s fails the import, and its thread ends", async (_name, behave, reason) => {
	thread.terminate.mockClear();
	// Runs inside `postMessage`, when the handlers are already set.
	thread.postMessage.mockImplementationOnce(behave);
	await expect(requestConversion("/models/robot.fbx", 0.01)).rejects.toThrow(reason);
	expect(thread.terminate).toHaveBeenCalledOnce();
});
