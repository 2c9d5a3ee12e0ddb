// What a frame full of particles costs the main thread.
import { withPage } from "./drawing/with-page.mjs";

/**
 * This text is bundled and runs in the page; `compare` reaches it only through `open`, `draw` and
 * `finish` on the window. A side is made when first opened and then kept. `nothing` is there from
 * the start and draws nothing, to show what a call alone costs. `plain` and `counted` both hold
 * 100,000 particles, the latter as 100 systems of 1,000.
 */
const pageScript = `
	import { Engine, FreeCamera, GPUParticleSystem, ParticleSystem, Scene, Vector3 } from "korvale";
	import { DynamicDrawUsage, PerspectiveCamera, Points, PointsMaterial, BufferAttribute, BufferGeometry, Scene as PlainScene, WebGLRenderer } from "three";

	const size = 64;
	const makeCanvas = () => Object.assign(document.createElement("canvas"), { width: size, height: size });

	async function openOurs(type, systems, capacity) {
		const canvas = makeCanvas();
		const engine = new Engine(canvas);
		await engine.initialize();
		const scene = new Scene(engine);
		scene.useConstantAnimationDeltaTime = true;
		new FreeCamera("camera", new Vector3(0, 0, -300), scene);
		for (let index = 0; index < systems; index++) {
			const system = new type("sparks", capacity, scene);
			Object.assign(system, { emitRate: 1e9, minLifeTime: 1e5, maxLifeTime: 1e5, minSize: 0.01, maxSize: 0.01 });
			system.start();
		}
		return {
			context: canvas.getContext("webgl2"),
			draw() {
				engine.beginFrame();
				scene.render();
				engine.endFrame();
			},
		};
	}

	/** The least that as many particles can take: they move, age and are drawn with one call. */
	function openReference(count) {
		const canvas = makeCanvas();
		const renderer = new WebGLRenderer({ canvas });
		const scene = new PlainScene();
		const camera = new PerspectiveCamera(45, 1, 1, 1000);
		camera.position.z = 300;
		const [places, speeds, ages] = [new Float32Array(count * 3), new Float32Array(count * 3).fill(0.1), new Float32Array(count)];
		const geometry = new BufferGeometry();
		const attribute = new BufferAttribute(places, 3).setUsage(DynamicDrawUsage);
		geometry.setAttribute("position", attribute);
		const points = new Points(geometry, new PointsMaterial({ size: 0.01 }));
		points.frustumCulled = false;
		scene.add(points);
		return {
			context: renderer.getContext(),
			draw() {
				for (let index = 0; index < count; index++) {
					ages[index] += 0.016;
					places[index * 3] += speeds[index * 3] * 0.016;
					places[index * 3 + 1] += speeds[index * 3 + 1] * 0.016;
					places[index * 3 + 2] += speeds[index * 3 + 2] * 0.016;
				}
				attribute.needsUpdate = true;
				renderer.render(scene, camera);
			},
		};
	}

	const kinds = {
		plain: () => openReference(100_000),
		counted: () => openOurs(ParticleSystem, 100, 1000),
		few: () => openOurs(GPUParticleSystem, 1, 1000),
		million: () => openOurs(GPUParticleSystem, 1, 1_000_000),
	};
	const sides = { nothing: { draw() {}, context: null } };
	window.open = async (name) => {
		sides[name] ??= await kinds[name]();
	};
	window.draw = (name) => sides[name].draw();
	/** Until the frame is there, so that none is drawn while the next is made. */
	window.finish = (name) => {
		const { context } = sides[name];
		context?.readPixels(0, 0, 1, 1, context.RGBA, context.UNSIGNED_BYTE, new Uint8Array(4));
	};
`;

/** Only the time counts that the main thread works for a frame: the best round, since others who use the machine slow it down. */
async function compare(page, reference, ours) {
	const session = await page.context().newCDPSession(page);
	// Thread ticks count the time the thread really runs, so waiting for other programs is left
	// out.
	await session.send("Performance.enable", { timeDomain: "threadTicks" });
	// The browser adds this value up in seconds, so a frame is the difference of two readings,
	// times 1000 for milliseconds.
	const readTime = async () => (await session.send("Performance.getMetrics")).metrics.find(({ name }) => name === "TaskDuration").value;
	// The names are the keys and also what the page is asked for, so the two sides need different
	// names.
	const times = { nothing: [], [reference]: [], [ours]: [] };
	// The three rounds below zero make the sides and warm them up, and are not counted.
	for (let round = -3; round < 20; round++) {
		for (const [name, list] of Object.entries(times)) {
			// Stays outside the measured time, since the first call builds the whole side.
			await page.evaluate((name) => window.open(name), name);
			const start = await readTime();
			await page.evaluate((name) => window.draw(name), name);
			const time = (await readTime()) - start;
			// Comes after the second reading: waiting for the graphics card is no part of the
			// result, but the next side must not start before this frame is done.
			await page.evaluate((name) => window.finish(name), name);
			if (round >= 0) {
				list.push(time * 1000);
			}
		}
	}
	await session.detach();
	// The cost of calling into the page is in each time and is taken off: with 0.5 ms for nothing,
	// 1.5 and 3.5 ms become 1 and 3, a ratio of 3.
	const call = Math.min(...times.nothing);
	const [expected, actual] = [reference, ours].map((name) => Math.min(...times[name]) - call);
	if (process.env.KORVALE_BENCH_DETAILS) console.log({ [reference]: expected, [ours]: actual });
	return actual / expected;
}

export default function benchParticles(report) {
	// The promise is handed back, so the caller can wait until both comparisons have been
	// reported.
	return withPage({ stdin: { contents: pageScript, resolveDir: process.cwd() } }, async (page) => {
		report("100,000 particles in 100 systems, against a plain loop", await compare(page, "plain", "counted"), 3);
		report("1,000,000 particles on the graphics card, against 1,000", await compare(page, "few", "million"), 1.5);
	});
}
