/*
 * Steps a scene by hand until a sphere has fallen below 0: the first step only begins to load the
 * library, and a later one moves the body.
 */
import { expect, test } from "vitest";
import { MeshBuilder, NullEngine, PhysicsAggregate, PhysicsShapeType, Scene } from "../index.ts";

test("a body that a script creates falls, although nobody has loaded Jolt before", async () => {
	const scene = new Scene(new NullEngine());
	scene.enablePhysics();
	const ball = MeshBuilder.CreateSphere("ball", { diameter: 50 }, scene);
	new PhysicsAggregate(ball, PhysicsShapeType.SPHERE, { mass: 1 });
	const fall = () => {
		scene.getPhysicsEngine()!._step(16);
		return ball.position.y;
	};
	await expect.poll(fall, { timeout: 10_000 }).toBeLessThan(0);
});
