// What it costs to play a cinematic of many tracks, beside the same animations in a plain group.
import { importTypescript } from "../scripts/run-typescript.mjs";
import { median } from "./median.mjs";

/**
 * The last of the 50 keys lies at frame 49 * 10 = 490, and as many renders are timed.
 */
const frames = 490;

export default async function benchCinematic(report) {
	const { AnimationGroup, generateCinematicAnimationGroup, NullEngine, Scene, TransformNode, Vector3 } =
		await importTypescript("bench/cinematic/world.ts");
	const scene = new Scene(new NullEngine());
	// Animations advance by a fixed step per render, however long the render takes. So the film
	// and the plain group have the same amount of animation to do.
	scene.useConstantAnimationDeltaTime = true;
	const tracks = Array.from({ length: 200 }, (_, track) => ({
		node: new TransformNode(`node ${track}`, scene),
		propertyPath: "position",
		keyFrameAnimations: Array.from({ length: 50 }, (_, key) => ({ type: "key", frame: key * 10, value: new Vector3(key, track, -key) })),
	}));
	const film = generateCinematicAnimationGroup({ name: "Film", framesPerSecond: 60, outputFramesPerSecond: 60, tracks }, scene);
	const plain = new AnimationGroup("plain", scene);
	// The film may hold animations with other targets; only those of the nodes are taken over.
	// They are cloned, so the two groups don't share animation objects, but they do move the same
	// nodes.
	for (const { animation, target } of film.targetedAnimations.filter(({ target }) => target instanceof TransformNode)) {
		plain.addTargetedAnimation(animation.clone(), target);
	}

	const measure = (group) => {
		// Starting stays outside the timed part. The stop after it matters as well, since both
		// groups write to the same nodes and only one may play at a time.
		group.start();
		const start = performance.now();
		for (let frame = 0; frame < frames; frame++) {
			scene.render();
		}
		const time = performance.now() - start;
		group.stop();
		return time;
	};
	const times = { film: [], plain: [] };
	for (let round = 0; round < 12; round++) {
		times.film.push(measure(film));
		times.plain.push(measure(plain));
	}
	report(
		"a frame of a cinematic of 200 tracks with 50 keys, against the same animations in a plain group",
		median(times.film) / median(times.plain),
		1.3,
	);
}
