import { Color4, createHelperScene, Engine, type Scene } from "korvale";
import { useEffect, useRef, useState } from "react";
import { reloadChangedImages } from "../../project/reload/changed-images.ts";
import { forceCompileAllSceneMaterials } from "../../tools/material/compile.ts";
import { reasonOf } from "../../tools/reason.ts";
import { Progress } from "../../ui/progress.tsx";

/** Fills the scene of a view, once. `tell` shows how much is loaded, from 0 to 1. */
export type FillScene = (scene: Scene, tell: (progress: number) => void) => void | Promise<void>;

/** A scene with an engine of its own. Whatever is still loading when it closes is discarded. */
async function run(canvas: HTMLCanvasElement, fill: FillScene, tell: (progress: number) => void, closed: AbortSignal): Promise<void> {
	const engine = new Engine(canvas, {
		antialias: true,
		audioEngine: false,
		adaptToDeviceRatio: true,
		useHighPrecisionFloats: true,
		useHighPrecisionMatrix: true,
		failIfMajorPerformanceCaveat: false,
	});
	let scene: Scene | undefined;
	const end = () => {
		scene?.dispose();
		engine.dispose();
	};
	await engine.initialize();
	// A preview must not hold up what it belongs to, such as a large graph that is being drawn.
	await new Promise((resolve) => requestIdleCallback(resolve, { timeout: 500 }));
	if (closed.aborted) {
		end();
		return;
	}
	closed.addEventListener("abort", end, { once: true });
	const size = new ResizeObserver(() => engine.resize());
	size.observe(canvas);
	closed.addEventListener("abort", () => size.disconnect());
	scene = createHelperScene(engine);
	scene.clearColor = new Color4(0, 0, 0, 0);
	// As the edited scene does: another program may have changed them.
	window.addEventListener("focus", () => void reloadChangedImages(scene!), { signal: closed });
	await fill(scene, tell);
	// Otherwise its parts would appear one by one.
	await scene.whenReadyAsync();
	if (!closed.aborted) {
		await forceCompileAllSceneMaterials(scene);
	}
	if (!closed.aborted) {
		engine.runRenderLoop(() => {
			scene.render();
			engine.restWhenStill();
		});
	}
}

/** A separate scene that fills the space it is given: for previews of assets. Another `fill` starts over. */
export function SceneView({ fill }: { fill: FillScene }) {
	const canvas = useRef<HTMLCanvasElement>(null);
	const [progress, setProgress] = useState<number | null>(null);
	const [isShown, setShown] = useState(false);
	const [failure, setFailure] = useState<string | null>(null);
	useEffect(() => {
		const closing = new AbortController();
		const { signal } = closing;
		run(canvas.current!, fill, (loaded) => signal.aborted || setProgress(loaded), signal)
			.then(() => signal.aborted || setShown(true))
			.catch((error) => signal.aborted || setFailure(reasonOf(error)));
		return () => closing.abort();
	}, [fill]);
	return (
		<div className="relative size-full">
			<canvas ref={canvas} className="block size-full touch-none outline-none" />
			{failure !== null && (
				<p role="alert" className="absolute inset-0 grid place-content-center p-8 text-center">
					This file can't be shown: {failure}
				</p>
			)}
			{failure === null && !isShown && progress !== null && (
				<Progress value={progress * 100} className="absolute top-1/2 left-1/2 w-3/5 -translate-x-1/2 -translate-y-1/2" />
			)}
		</div>
	);
}
