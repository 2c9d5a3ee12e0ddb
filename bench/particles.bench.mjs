// What a picture full of particles costs the page.
import { withPage } from "./drawing/with-page.mjs";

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

	/** Only the page's own time counts: the picture is waited for between two frames. */
	async function compare(sides, frames) {
		const times = sides.map(() => []);
		for (let frame = -3; frame < frames; frame++) {
			for (const [index, { context, draw }] of sides.entries()) {
				const start = performance.now();
				draw();
				const end = performance.now();
				context.readPixels(0, 0, 1, 1, context.RGBA, context.UNSIGNED_BYTE, new Uint8Array(4));
				if (frame >= 0) {
					times[index].push(end - start);
				}
				await new Promise((resolve) => setTimeout(resolve));
			}
		}
		return times.map((all) => all.sort((a, b) => a - b)[Math.floor(frames / 2)]);
	}

	window.compareCounted = async () => compare([openReference(100_000), await openOurs(ParticleSystem, 100, 1000)], 15);
	window.compareOnCard = async () => compare([await openOurs(GPUParticleSystem, 1, 1000), await openOurs(GPUParticleSystem, 1, 1_000_000)], 9);
`;

export default function benchParticles(report) {
	return withPage({ stdin: { contents: pageScript, resolveDir: process.cwd() } }, async (page) => {
		const print = (times) => process.env.KORVALE_BENCH_DETAILS && console.log(times);
		const counted = await page.evaluate(() => window.compareCounted());
		print(counted);
		report("100,000 particles in 100 systems, against a plain loop", counted[1] / counted[0], 3);
		const onCard = await page.evaluate(() => window.compareOnCard());
		print(onCard);
		report("1,000,000 particles on the graphics card, against 1,000", onCard[1] / onCard[0], 1.5);
	});
}
