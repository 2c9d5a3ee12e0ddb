/*
 * Checks that restartNavigation replaces the library's module and notifies only for a failure that
 * means lost memory, and that a navigation mesh can be generated afterwards.
 */
import { Raw } from "@recast-navigation/core";
import { MeshBuilder, NullEngine, Scene } from "korvale";
import { expect, test } from "vitest";
import { generateNavMesh } from "./generate/generate-nav-mesh.ts";
import { navigationLibrary, onNavigationRestarted, restartNavigation } from "./library.ts";

test("after the library has run out of memory it begins anew, and after other failures it goes on", async () => {
	await navigationLibrary.init();
	const ground = MeshBuilder.CreateGround("ground", { width: 1000, height: 1000 }, new Scene(new NullEngine()));
	const generate = () => generateNavMesh(navigationLibrary, [ground], { cs: 10, ch: 1, maxObstacles: 10 }, null);
	let restarts = 0;
	onNavigationRestarted.add(() => {
		restarts++;
	});
	// Kept to be compared by identity: a restart puts another object in its place.
	const { Module } = Raw;
	await restartNavigation(new Error("Failed to build nav mesh tiles at 1, 2"));
	expect([Raw.Module === Module, restarts]).toEqual([true, 0]);

	// A billion floats of four bytes are nearly all that 32-bit WebAssembly can address, so this
	// allocation fails.
	const exhaust = () => new navigationLibrary.FloatArray().resize(1_000_000_000);
	let failure: unknown;
	try {
		exhaust();
	} catch (error) {
		failure = error;
	}
	expect(failure).toBeDefined();
	await restartNavigation(failure);
	expect([Raw.Module === Module, restarts]).toEqual([false, 1]);
	expect((await generate()).navMesh.getMaxTiles()).toBeGreaterThan(0);
});
