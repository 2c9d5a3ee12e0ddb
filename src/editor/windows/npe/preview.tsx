/*
 * Plays the effect of the graph in a small scene, with a button that stops and starts it. A `Show`
 * owns the running particle set: each build makes a new set from the whole graph and swaps it in
 * when it is ready. `followGraph` starts builds directly or, for values, through a short delay,
 * and both ways end in `Show.build`.
 */
import { ArcRotateCamera, Mesh, type NodeParticleBlock, NodeParticleSystemSet, type ParticleSystemSet, type Scene, Vector3 } from "korvale";
import { buildParticleSet } from "korvale-editor-tools";
import { Play, Square } from "lucide-react";
import { useMemo } from "react";
import { SceneView } from "../../../assets/viewers/scene-view.tsx";
import { Button } from "../../../ui/button.tsx";
import { useRedraw } from "../../../ui/use-redraw.ts";
import { followGraph } from "../graph/follow.ts";
import type { Graph } from "../graph/graph.ts";
import { findMixture } from "./contents.ts";

/** The effect in the same size and speed as in a scene. New values only affect new particles, so it is rebuilt for them. */
class Show {
	/** After the user has stopped it, new versions don't start by themselves. */
	private _isWanted = true;
	private _set: ParticleSystemSet | null = null;
	/**
	 * The number of the latest build, by which an older one notices that it was overtaken.
	 */
	private _last = 0;

	constructor(
		private readonly _graph: Graph<NodeParticleBlock>,
		private readonly _rootUrl: string,
		private readonly _redraw: () => void,
	) {}

	/** Effects can end by themselves. */
	get isPlaying(): boolean {
		// Until the first set is there, the wish counts, so the button already says "Stop" while
		// it is being built.
		return this._set?.systems.some(({ isStarted }) => isStarted) ?? this._isWanted;
	}

	async build(mesh: Mesh): Promise<void> {
		const run = ++this._last;
		const set = await buildParticleSet(NodeParticleSystemSet.Parse(this._graph.collect()), mesh, this._rootUrl);
		// If build 2 is ready before build 1, then build 1 finds `_last` at 2 and disposes its own
		// set instead of replacing the newer one.
		if (run !== this._last || mesh.isDisposed()) {
			set.dispose();
			return;
		}
		// The former set runs until here, so the effect doesn't vanish while its successor is
		// built.
		this._set?.dispose();
		this._set = set;
		for (const system of set.systems) {
			system.onStoppedObservable.add(this._redraw);
		}
		if (this._isWanted) {
			set.start();
		}
		this._redraw();
	}

	toggle(): void {
		// Goes by what is playing and not by the former wish: if an effect has ended by itself,
		// the next click starts it again.
		this._isWanted = !this.isPlaying;
		for (const system of this._set?.systems ?? []) {
			this._isWanted ? system.start() : system.stop();
		}
		this._redraw();
	}
}

export function EffectPreview({ graph, rootUrl }: { graph: Graph<NodeParticleBlock>; rootUrl: string }) {
	const redraw = useRedraw();
	const show = useMemo(() => new Show(graph, rootUrl, redraw), [graph, rootUrl, redraw]);
	const { isPlaying } = show;
	const fill = useMemo(
		() => (scene: Scene) => {
			const camera = new ArcRotateCamera("camera", -1.2, 1.3, 300, new Vector3(0, 60, 0), scene);
			camera.maxZ = 100_000;
			camera.attachControl(true);
			const mesh = new Mesh("effect", scene);
			// The same default as in scenes.
			mesh.scaling.set(100, 100, 100);
			let timer: ReturnType<typeof setTimeout> | undefined;
			// A series of quick changes leads to one build, 100 ms after the last of them. Nobody
			// awaits it, so its errors are told to the graph here.
			const buildSoon = () => {
				clearTimeout(timer);
				timer = setTimeout(() => void show.build(mesh).catch((error) => graph.tell(error)), 100);
			};
			const stop = followGraph(graph, () => show.build(mesh).then(() => findMixture(graph)), buildSoon);
			// Without clearing the timer, a waiting build would still start for a scene that is
			// gone.
			scene.onDisposeObservable.addOnce(() => {
				clearTimeout(timer);
				stop();
			});
		},
		[graph, show],
	);
	return (
		<div className="relative size-full">
			<SceneView fill={fill} />
			<Button size="sm" variant="ghost" className="absolute bottom-1 left-1" onClick={() => show.toggle()}>
				{isPlaying ? <Square /> : <Play />}
				{isPlaying ? "Stop" : "Play"}
			</Button>
		</div>
	);
}
