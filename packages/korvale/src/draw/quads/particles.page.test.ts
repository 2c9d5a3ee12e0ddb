/*
 * These tests call functions of the page by name, and the page renders small images and returns
 * plain numbers or words about them. Here only those results are held against limits, which leave
 * room for the randomness of particles. Most comparisons are relative, such as before and after a
 * change, CPU and GPU, or one depth setting and the other.
 */
import { expect } from "vitest";
import { describeImages } from "../../../../../tests/support/image-page.ts";

type Particles = typeof import("./particles.page.ts");

describeImages<Particles>("packages/korvale/src/draw/quads/particles.page.ts", ({ call, webgpu, imageTest }) => {
	for (const type of ["ParticleSystem", "GPUParticleSystem"] as const) {
		imageTest(`every value of a ${type} shows in the next frame`, async () => {
			const wrong: string[] = [];
			for (const name of await call("changeNames", type)) {
				let { changed, still } = await call("tryChange", type, name);
				// Particles are born all over the time of a frame. Those that come at its end have hardly changed by then.
				for (let attempt = 1; attempt < 5 && changed < 0.5; attempt++) {
					({ changed, still } = await call("tryChange", type, name));
				}
				// The second limit makes sure that the image is steady by itself, since otherwise
				// any change would seem to work.
				if (changed < 0.5 || still > 0.01) {
					wrong.push(`${name}: ${changed.toFixed(2)} after the change, ${still.toFixed(2)} without one`);
				}
			}
			expect(wrong).toEqual([]);
		});

		imageTest(`a wall hides a ${type} behind it, however depth is counted`, async () => {
			const seen = await call("tryWall", type);
			// The wall stands before the particle, then behind it, first with usual and then with
			// logarithmic depth.
			expect(seen.map((red) => red > 150)).toEqual([false, true, false, true]);
		});

		imageTest(`a ${type} is seen through a pane only behind it`, async () => {
			const seen = await call("tryPane", type);
			expect(seen.map((red) => red > 150)).toEqual([false, true]);
		});

		imageTest(`a ${type} that adds light or multiplies vanishes in fog`, async () => {
			expect(Object.entries(await call("tryDeepFog", type)).filter(([, change]) => change > 0)).toEqual([]);
		});
	}

	imageTest("a particle goes through the colours of its gradient, in whatever order its points are", async () => {
		expect(await call("tryLife")).toBe("red green blue");
	});

	imageTest("particles are stretched along their velocity in the world, or along the one that their moving emitter sees", async () => {
		const [inWorld, fromEmitter] = await call("tryPassing");
		expect(inWorld).toBeLessThan(1.2);
		expect(fromEmitter).toBeGreaterThan(1.5);
	});

	imageTest("one graph shows systems of both kinds, with its embedded texture", async () => {
		const green = [0, 255, 0];
		expect(await call("tryGraph")).toEqual([green, green]);
	});

	imageTest("the GPU emits particles at the same positions and in the same directions as the CPU", async () => {
		const wrong: string[] = [];
		for (const name of await call("emitterNames")) {
			const { kinds, others } = await call("tryEmitter", name);
			// Another shape must differ clearly more than the other kind does: with 0.1 between
			// the kinds, it has to reach 0.15.
			if (kinds > 0.15 || others < kinds * 1.5) {
				wrong.push(`${name}: ${kinds.toFixed(2)} of the light lies elsewhere; with another shape ${others.toFixed(2)}`);
			}
		}
		expect(wrong).toEqual([]);
	});

	imageTest("all that differs between GPU particles comes from their random textures", async () => {
		const { usual, alike } = await call("tryOneNumber");
		expect(alike).toBeGreaterThan(0);
		expect(usual).toBeGreaterThan(alike * 5);
	});

	imageTest("two cameras see the same particle, each from its side, and a million have room", async () => {
		const { sides, count, lit } = await call("tryCrowd");
		// The particle lies to the right for the first camera and to the left for the one
		// opposite. An even image would give 0.5.
		expect(sides[0]).toBeGreaterThan(0.52);
		expect(sides[1]).toBeLessThan(0.48);
		expect(count).toBe(1e6);
		expect(lit).toBeGreaterThan(100);
	});

	imageTest("what has room for many particles copies no more than there are", async () => {
		const copied = await call("measureCopies");
		expect(copied).toBeLessThan(0.02);
		// The page counts calls of WebGL only, so WebGPU has to give exactly zero.
		expect(copied > 0).toBe(!webgpu);
	});

	imageTest("particles leave nothing on the GPU when their scene ends", async () => {
		const [, second, third] = await call("countTextures");
		// The first count is left out, as it may lack what is made once and then kept.
		expect(third).toBe(second);
	});
});
