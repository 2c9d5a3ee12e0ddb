/*
 * Loads and plays sounds in Node with a stubbed audio context whose clock stays at 0 and whose
 * state stays suspended.
 */
import { afterEach, expect, test, vi } from "vitest";
import { FileReading, NullEngine, Scene, Sound } from "../index.ts";

afterEach(() => {
	vi.unstubAllGlobals();
	FileReading.read = null;
});

test("equal files are decoded once, and a step that ends before the page may sound isn't heard later", async () => {
	const gain = { setTargetAtTime() {}, value: 1 };
	const stop = vi.fn();
	const makeNode = () => ({ connect: (next: object) => next, disconnect() {}, start() {}, stop, gain });
	const decodeAudioData = vi.fn(async () => ({ duration: 1 }));
	class SilentContext {
		state = "suspended";
		currentTime = 0;
		createGain = makeNode;
		createBufferSource = makeNode;
		decodeAudioData = decodeAudioData;
		async resume() {}
		async close() {}
	}
	vi.stubGlobal("AudioContext", SilentContext);
	FileReading.read = async () => new ArrayBuffer(8);
	const scene = new Scene(new NullEngine());
	const [step] = await Promise.all(["a", "b"].map((name) => Sound.CreateAsync(name, name, scene)));
	// Both loads overlap but share one decoding, because its promise is stored under the digest
	// before it settles.
	expect(decodeAudioData).toHaveBeenCalledOnce();
	step!.play();
	step!.stop();
	// At time 0 the source stops at 0 instead of 0.05, so no fade is left over.
	expect(stop.mock.calls).toEqual([[0]]);
});
