/*
 * Provokes mistakes that throw nothing: rendering too early, animating missing properties and
 * loading an unreachable image. The collected warnings must match the expected list exactly, in
 * order and without repeats.
 */
import { expect, test, vi } from "vitest";
import { Animation, Engine, NullEngine, Scene, Texture, TransformNode } from "../index.ts";

test("what would fail in silence is told, once", async () => {
	const told: string[] = [];
	vi.spyOn(console, "warn").mockImplementation((text) => void told.push(text));
	const canvas = { width: 8, height: 8 } as OffscreenCanvas;
	const unseen = new Scene(new Engine(canvas));
	unseen.render();
	// The second frame meets the same problem and must add no message.
	unseen.render();

	const engine = new NullEngine();
	engine.renderer = { dispose() {} } as unknown as Engine["renderer"]; // as if something were drawn
	const scene = new Scene(engine);
	const crane = new TransformNode("crane", scene);
	// "position.x" exists and stays silent; "arm.length" comes twice but is told once.
	for (const property of ["position.x", "position.q", "arm.length", "arm.length"]) {
		const animation = new Animation("swing", property, 60, Animation.ANIMATIONTYPE_FLOAT);
		animation.setKeys([
			{ frame: 0, value: 0 },
			{ frame: 60, value: 1 },
		]);
		scene.beginDirectAnimation(crane, [animation], 0, 60);
	}
	const texture = new Texture("http://127.0.0.1:1/wood.png", scene);
	// Loading fails asynchronously, so the list is compared only after the texture reports its
	// error.
	await vi.waitFor(() => expect(texture.loadingError).toBe(true));
	expect(told).toEqual([
		"Nothing is drawn: call engine.initialize() and wait for it.",
		'The animation "swing" moves nothing: "crane" has no "position.q".',
		'The animation "swing" moves nothing: "crane" has no "arm.length".',
		expect.stringContaining("http://127.0.0.1:1/wood.png"),
	]);
});
