/*
 * Gathers performance figures of the viewport's scene and engine and hands them to observers. Two
 * instrumentations collect timings while frames are drawn; a timer then copies their averages,
 * together with counts read from the scene, into one shared object and notifies. The preview's
 * showStatsValues state decides whether a tick does that work. The preview must have its scene and
 * engine before an instance is made, and dispose ends the timer.
 */
import { EngineInstrumentation, Observable, SceneInstrumentation } from "korvale";
import { listShown } from "../../../tools/scene/contents.ts";
import type { Editor } from "../../main.tsx";

/**
 * An entry that is missing or undefined means that there is no figure for it, which is not the
 * same as 0.
 */
export type StatsValues = Record<string, number | undefined>;

/** Measures the viewport's rendering, and publishes the values every 150 ms while the statistics are open. */
export class Stats {
	readonly onValuesChangedObservable = new Observable<StatsValues>();
	/**
	 * Changed in place and passed to observers as the same object each time, so comparing
	 * references doesn't reveal new figures.
	 */
	readonly values: StatsValues = {};

	private readonly _scene: SceneInstrumentation;
	private readonly _engine: EngineInstrumentation;
	private readonly _timer: number;

	constructor(private readonly _editor: Editor) {
		this._scene = new SceneInstrumentation(_editor.layout.preview.scene!);
		this._scene.captureActiveMeshesEvaluationTime = true;
		this._scene.captureRenderTargetsRenderTime = true;
		this._scene.captureFrameTime = true;
		this._scene.captureRenderTime = true;
		this._scene.captureInterFrameTime = true;
		this._scene.captureParticlesRenderTime = true;
		this._scene.capturePhysicsTime = true;
		this._scene.captureAnimationsTime = true;
		this._engine = new EngineInstrumentation(_editor.layout.preview.engine!);
		// Fills the values once up front. No observer can be registered yet, so these first
		// figures are found in values, not through a notification.
		this._update();
		this._timer = window.setInterval(() => {
			const { showStatsValues } = _editor.layout.preview.state;
			// Set on each tick, also while the statistics are closed, so that GPU timing stops at
			// the first tick after closing.
			this._engine.captureGPUFrameTime = showStatsValues;
			// Only computed when it is visible: in a scene with thousands of meshes, this takes as long as a frame.
			if (showStatsValues) {
				this._update();
			}
		}, 150);
	}

	dispose(): void {
		// Without this, the timer would go on using the disposed instrumentations.
		clearInterval(this._timer);
		this._scene.dispose();
		this._engine.dispose();
	}

	private _update() {
		const { engine, scene } = this._editor.layout.preview;
		// Without an engine or scene, the previous values stay and nobody is notified.
		if (!engine || !scene) {
			return;
		}
		const { performanceMonitor } = engine;
		// Without this counter, the GPU entries are left out below and keep whatever they held
		// before.
		const gpu = this._engine.gpuFrameTimeCounter;
		// Computed once: in a scene with thousands of meshes, this is the most expensive value.
		const activeMeshes = scene.getActiveMeshes();
		const activeIndices = scene.getActiveIndices(activeMeshes);
		// A triangle takes three indices, so 36 active indices give 12 faces. A frame time of 4 ms
		// gives an absoluteFPS of 1000 / 4 = 250.
		Object.assign(this.values, {
			averageFPS: performanceMonitor.averageFPS,
			instantaneousFPS: performanceMonitor.instantaneousFPS,
			averageFrameTime: performanceMonitor.averageFrameTime,
			instantaneousFrameTime: performanceMonitor.instantaneousFrameTime,
			activeFaces: activeIndices / 3,
			activeIndices,
			activeBones: scene.getActiveBones(activeMeshes),
			activeParticles: scene.getActiveParticles(),
			activeMeshes: activeMeshes.length,
			drawCalls: this._scene.drawCallsCounter.current,
			totalVertices: scene.getTotalVertices(),
			totalMeshes: listShown(scene, "meshes").length,
			totalMaterials: listShown(scene, "materials").length,
			totalTextures: listShown(scene, "textures").length,
			totalLights: listShown(scene, "lights").length,
			// Nanoseconds to milliseconds.
			...(gpu ? { gpuFrameTime: gpu.lastSecAverage * 0.000001, gpuFrameTimeAvarage: gpu.average * 0.000001 } : {}),
			absoluteFPS: 1000 / this._scene.frameTimeCounter.lastSecAverage,
			render: this._scene.renderTimeCounter.lastSecAverage,
			frameTotal: this._scene.frameTimeCounter.lastSecAverage,
			interFrame: this._scene.interFrameTimeCounter.lastSecAverage,
			meshSelection: this._scene.activeMeshesEvaluationTimeCounter.lastSecAverage,
			renderTargets: this._scene.renderTargetsRenderTimeCounter.lastSecAverage,
			animations: this._scene.animationsTimeCounter.lastSecAverage,
			particles: this._scene.particlesRenderTimeCounter.lastSecAverage,
			physics: this._scene.physicsTimeCounter.lastSecAverage,
		});
		this.onValuesChangedObservable.notify(this.values);
	}
}
