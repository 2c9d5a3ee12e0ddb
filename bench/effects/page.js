/*
 * Builds a scene of boxes on a shiny floor in two renderers and measures what a camera's effects
 * add to its frames. Four functions on `window` do this; each opens fresh scenes, draws some
 * frames that do not count, and returns a ratio or a pair of ratio and number of shaders. All of
 * them draw, then call `finish` to wait for the graphics card; whether the clock stops before or
 * after that decides if the card's work counts. The last line sets `window.ready`, the sign that
 * all four can be called.
 */
import { DirectionalLight, Engine, FreeCamera, HemisphericLight, MeshBuilder, PBRMaterial, Scene, Vector3 } from "korvale";
import { effectKinds } from "korvale-editor-tools";
import { bloom } from "three/addons/tsl/display/BloomNode.js";
import { dof } from "three/addons/tsl/display/DepthOfFieldNode.js";
import { ao } from "three/addons/tsl/display/GTAONode.js";
import { ssr } from "three/addons/tsl/display/SSRNode.js";
import { traa } from "three/addons/tsl/display/TRAANode.js";
import { metalness, mrt, normalView, output, pass, roughness, vec2, vec4, velocity } from "three/tsl";
import * as three from "three/webgpu";
import { median } from "../median.mjs";

/** The same crowd for both: boxes of different shapes on a shiny floor. */
const places = (count) =>
	Array.from({ length: count }, (_, index) => {
		// Rows of a nearly square grid. With a `count` of 200, `side` is 15, so box 31 stands in
		// column 1 and row 2: x = (1 - 7.5) * 3 = -19.5, z = 6, width 1.62, height 2.
		const side = Math.ceil(Math.sqrt(count));
		return {
			x: ((index % side) - side / 2) * 3,
			z: Math.floor(index / side) * 3,
			width: 1 + (index % 50) / 50,
			height: 1 + (index % 7) / 3,
		};
	});

async function openOurs(width, height, count) {
	const canvas = document.createElement("canvas");
	[canvas.width, canvas.height] = [width, height];
	const engine = new Engine(canvas);
	await engine.initialize();
	const scene = new Scene(engine);
	const camera = new FreeCamera("camera", new Vector3(0, 12, -20), scene);
	camera.setTarget(new Vector3(0, 0, 15));
	camera.maxZ = 500;
	new DirectionalLight("sun", new Vector3(-0.4, -1, 0.3), scene);
	new HemisphericLight("sky", new Vector3(0, 1, 0), scene);
	const makeMaterial = (metallic, roughness) => Object.assign(new PBRMaterial("material", scene), { metallic, roughness });
	MeshBuilder.CreateGround("floor", { width: 200, height: 200 }, scene).material = makeMaterial(1, 0.1);
	const matte = makeMaterial(0, 0.8);
	const boxes = places(count).map(({ x, z, width, height }) => {
		const box = MeshBuilder.CreateBox("box", { width, height, depth: 1 }, scene);
		// Half the height as `y` sets the underside on the floor.
		box.position.set(x, height / 2, z);
		box.material = matte;
		return box;
	});
	const context = canvas.getContext("webgl2");
	let shaders = 0;
	// A canvas hands out the same context again, so this wraps the one that the engine draws with.
	// The original must be bound, as it throws without its context. Programs linked before this
	// point are not counted.
	const link = context.linkProgram.bind(context);
	context.linkProgram = (program) => {
		shaders++;
		link(program);
	};
	const draw = (frame) => {
		// Something moves in each frame, so there is a new picture to draw.
		boxes[0].position.y = 2 + Math.sin(frame);
		engine.beginFrame();
		scene.render();
		engine.endFrame();
	};
	return { engine, scene, camera, context, draw, countShaders: () => shaders };
}

/**
 * Reading a pixel back blocks the page until the card has carried out all commands before it.
 */
const finish = (context) => context.readPixels(0, 0, 1, 1, context.RGBA, context.UNSIGNED_BYTE, new Uint8Array(4));

/**
 * An unknown name gives `undefined`, and the call of `make` on it then throws.
 */
const find = (name) => effectKinds.find(({ className }) => className === name);

function addAll(scene, camera) {
	for (const name of ["SSAO2RenderingPipeline", "SSRRenderingPipeline", "MotionBlurPostProcess", "TAARenderingPipeline"]) {
		find(name).make(scene, camera, null);
	}
	const pipeline = find("DefaultRenderingPipeline").make(scene, camera, null);
	// Each name becomes a switch, such as `bloomEnabled`; a misspelt one would just add a property
	// and turn nothing on.
	for (const stage of ["fxaa", "bloom", "sharpen", "grain", "depthOfField", "chromaticAberration", "glowLayer"]) {
		pipeline[`${stage}Enabled`] = true;
	}
	const { imageProcessing } = pipeline;
	imageProcessing.toneMappingEnabled = imageProcessing.vignetteEnabled = imageProcessing.colorCurvesEnabled = true;
	return pipeline;
}

/** The page's own time for a frame with all effects, in that without any. */
window.comparePageTime = async () => {
	const sides = [await openOurs(64, 64, 2000), await openOurs(64, 64, 2000)];
	addAll(sides[1].scene, sides[1].camera);
	// Effects whose shaders are still being built could be left out of the first frames, so both
	// scenes are waited for.
	await Promise.all(sides.map(({ scene }) => scene.whenReadyAsync()));
	const times = [[], []];
	// What a picture with effects runs through once is compiled well only after some seconds of work: until then it takes
	// twice the time of one without.
	for (let frame = -900; frame < 60; frame++) {
		for (const [index, { context, draw }] of sides.entries()) {
			const start = performance.now();
			draw(frame);
			// Taken before `finish`, so only the page's own work counts. The wait still has to
			// happen, or one side's backlog would slow the other's next turn.
			const time = performance.now() - start;
			finish(context);
			if (frame >= 0) {
				times[index].push(time);
			}
		}
		// Gives the browser a turn between frames for its own tasks.
		await new Promise((resolve) => setTimeout(resolve));
	}
	console.log(`without ${median(times[0]).toFixed(2)} ms, with ${median(times[1]).toFixed(2)} ms`);
	return median(times[1]) / median(times[0]);
};

async function openReference(width, height, count) {
	const canvas = document.createElement("canvas");
	// Forced to WebGL, so that both sides use the same graphics interface and `finish` can read
	// from this context too.
	const renderer = new three.WebGPURenderer({ canvas, forceWebGL: true });
	await renderer.init();
	renderer.setSize(width, height, false);
	const scene = new three.Scene();
	const camera = new three.PerspectiveCamera(46, width / height, 1, 500);
	// This library looks along negative z, so every z of our scene is mirrored: the camera goes
	// from -20 to 20, its target from 15 to -15, the boxes from z to -z.
	camera.position.set(0, 12, 20);
	camera.lookAt(0, 0, -15);
	const sun = new three.DirectionalLight();
	// The light shines from here towards the origin, along (-0.4, -1, -0.3): our sun's direction
	// with z mirrored.
	sun.position.set(0.4, 1, 0.3);
	scene.add(sun, new three.HemisphereLight());
	const makeMaterial = (metalness, roughness) => new three.MeshStandardNodeMaterial({ metalness, roughness });
	const floor = new three.Mesh(new three.PlaneGeometry(200, 200), makeMaterial(1, 0.1));
	// A plane is made upright and has to be laid flat.
	floor.rotation.x = -Math.PI / 2;
	scene.add(floor);
	const matte = makeMaterial(0, 0.8);
	const boxes = places(count).map(({ x, z, width, height }) => {
		const box = new three.Mesh(new three.BoxGeometry(width, height, 1), matte);
		box.position.set(x, height / 2, -z);
		scene.add(box);
		return box;
	});
	const chain = new three.RenderPipeline(renderer);
	const scenePass = pass(scene, camera, { samples: 0 });
	// One pass over the scene writes colour, normals, surface values and motion together; the
	// effects below read these instead of drawing the scene again.
	scenePass.setMRT(mrt({ output, normal: normalView, metalrough: vec2(metalness, roughness), velocity }));
	const color = scenePass.getTextureNode("output");
	const depth = scenePass.getTextureNode("depth");
	const normal = scenePass.getTextureNode("normal");
	const metalrough = scenePass.getTextureNode("metalrough");
	const occlusion = ao(depth, normal, camera);
	occlusion.samples.value = 16;
	// The occlusion is a single number in the red channel. It darkens the three colours, while the
	// 1 leaves alpha alone.
	const shaded = color.mul(vec4(occlusion.getTextureNode().r, occlusion.getTextureNode().r, occlusion.getTextureNode().r, 1));
	const mirrored = ssr(color, depth, normal, { metalnessNode: metalrough.r, roughnessNode: metalrough.g, camera });
	// As many looks along each ray as on our side.
	mirrored.quality.value = 1;
	mirrored.maxDistance.value = 100;
	const joined = shaded.add(mirrored);
	// Depth and velocity tell where a point was in the frame before. Reflections are added first,
	// so they are smoothed as well; depth of field and bloom then work on the smooth picture.
	const smooth = traa(joined, depth, scenePass.getTextureNode("velocity"), camera);
	const soft = dof(smooth, scenePass.getViewZNode(), 20, 10, 3);
	chain.outputNode = soft.add(bloom(soft, 0.2, 0.5, 0.9));
	const context = renderer.getContext();
	const draw = (frame) => {
		boxes[0].position.y = 2 + Math.sin(frame);
		// Its effects look once a frame.
		renderer._nodes.nodeFrame.update();
		chain.render();
	};
	return { context, draw };
}

/** A whole frame, graphics included, with bloom, depth of field, ambient occlusion, reflections and TAA. */
window.compareFrames = async () => {
	const ours = await openOurs(640, 360, 200);
	for (const name of ["SSAO2RenderingPipeline", "SSRRenderingPipeline", "TAARenderingPipeline"]) {
		find(name).make(ours.scene, ours.camera, null);
	}
	// The index rests on the order in which the loop above has made the effects; another order
	// could put these values on the wrong one. The distance of 100 is that of the reference.
	Object.assign(ours.camera.postProcesses[1], { maxSteps: 64, maxDistance: 100 });
	Object.assign(find("DefaultRenderingPipeline").make(ours.scene, ours.camera, null), { bloomEnabled: true, depthOfFieldEnabled: true });
	await ours.scene.whenReadyAsync();
	const sides = [await openReference(640, 360, 200), ours];
	const times = [[], []];
	for (let frame = -4; frame < 20; frame++) {
		for (const [index, { context, draw }] of sides.entries()) {
			const start = performance.now();
			draw(frame);
			// Inside the timed span here, unlike in `comparePageTime`, so the card's work counts.
			finish(context);
			if (frame >= 0) {
				times[index].push(performance.now() - start);
			}
		}
		await new Promise((resolve) => setTimeout(resolve));
	}
	console.log(`library ${median(times[0]).toFixed(1)} ms, ours ${median(times[1]).toFixed(1)} ms`);
	return median(times[1]) / median(times[0]);
};

/** Values that have a control each, moved a little in every frame. */
window.dragValues = async () => {
	const { scene, camera, context, draw, countShaders } = await openOurs(320, 180, 200);
	addAll(scene, camera);
	await scene.whenReadyAsync();
	for (let frame = 0; frame < 10; frame++) {
		draw(frame);
		finish(context);
	}
	// Read after ten frames, so shaders built for the first pictures are not blamed on the
	// dragging.
	const shaders = countShaders();
	// The effects themselves and the objects they hold directly, one level deep; numbers further
	// down are not dragged.
	const holders = camera.postProcesses.flatMap((effect) => [
		effect,
		...Object.values(effect).filter((part) => part && typeof part === "object"),
	]);
	const times = [];
	for (const holder of holders) {
		for (const [name, value] of Object.entries(holder)) {
			// Counts of samples have no drag: they are part of how a shader is built.
			if (typeof value !== "number" || /samples|type|level|uniqueId/i.test(name)) {
				continue;
			}
			for (let step = 1; step <= 3; step++) {
				// A hundredth of the value per step, but at least 0.01: 5 goes to 5.05, 5.10 and
				// 5.15, while 0 goes to 0.01, 0.02 and 0.03.
				holder[name] = value + step * Math.max(0.01, value / 100);
				const start = performance.now();
				draw(step);
				finish(context);
				times.push({ name, time: performance.now() - start });
			}
			// Put back, so that each value is moved alone with the others as they were.
			holder[name] = value;
		}
		await new Promise((resolve) => setTimeout(resolve));
	}
	const slowest = times.reduce((most, entry) => (entry.time > most.time ? entry : most));
	console.log(`slowest: ${slowest.name} ${slowest.time.toFixed(1)} ms`);
	// The order must be that of the figures which the bench lists for this run.
	return [slowest.time / median(times.map(({ time }) => time)), countShaders() - shaders];
};

window.switchCameras = async () => {
	const { scene, camera, context, draw, countShaders } = await openOurs(320, 180, 200);
	addAll(scene, camera);
	const other = new FreeCamera("other", new Vector3(5, 12, -20), scene);
	other.setTarget(new Vector3(0, 0, 15));
	await scene.whenReadyAsync();
	// Draws `pictures` frames through one camera and gives the time of each, card included, in
	// order.
	const look = async (active, pictures) => {
		scene.activeCamera = active;
		const times = [];
		for (let frame = 0; frame < pictures; frame++) {
			const start = performance.now();
			draw(frame);
			finish(context);
			times.push(performance.now() - start);
		}
		await new Promise((resolve) => setTimeout(resolve));
		return times;
	};
	// Warms up the camera with effects, so that the first switch back is not its first use.
	await look(camera, 10);
	const [firsts, others] = [[], []];
	const shaders = [];
	// The last time the other one, which has no effects, is looked through for long.
	for (const pictures of [3, 3, 3, 200]) {
		await look(other, pictures);
		// Read after the other camera's frames, so only what the switch back builds is counted.
		const before = countShaders();
		// Six frames give one first and five others; the four rounds make 4 firsts and 20 others.
		const [first, ...rest] = await look(camera, 6);
		firsts.push(first);
		others.push(...rest);
		shaders.push(countShaders() - before);
	}
	// The worst of the four switches counts, for the time and for the shaders, so a single slow
	// one is not averaged away.
	return [Math.max(...firsts) / median(others), Math.max(...shaders)];
};

// Must stay last: whoever waits for it calls the functions above by name at once.
window.ready = true;
