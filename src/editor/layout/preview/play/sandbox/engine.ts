import { Engine, Observable, type Observer, TextureParsing } from "korvale";
import { type Callable, isCalledByGame, replace, type Sandbox } from "./replace.ts";

// What a game has begun in the engine, which the edited scene goes on using.

type AnyObservable = Observable<unknown>;

export function keepObservers(sandbox: Sandbox) {
	const kept = new Map<AnyObservable, Set<Observer<unknown>>>();
	const { prototype } = Observable;
	const remove = prototype.remove as unknown as Callable;
	sandbox.restore.push(() => {
		for (const [observable, observers] of kept) {
			for (const observer of observers) {
				remove.call(observable, observer);
			}
		}
	});
	for (const name of ["add", "addOnce"]) {
		replace(
			sandbox,
			prototype,
			name,
			(original) =>
				function (this: unknown, callback) {
					const observer = original.call(this, callback) as Observer<unknown>;
					if (isCalledByGame(sandbox)) {
						const observable = this as AnyObservable;
						kept.set(observable, (kept.get(observable) ?? new Set()).add(observer));
					}
					return observer;
				},
		);
	}
	replace(
		sandbox,
		prototype,
		"remove",
		(original) =>
			function (this: unknown, target) {
				const observers = kept.get(this as AnyObservable);
				for (const observer of observers ?? []) {
					if (observer === target || observer.callback === target) {
						observers!.delete(observer);
						break;
					}
				}
				if (observers?.size === 0) {
					kept.delete(this as AnyObservable);
				}
				return original.call(this, target);
			},
	);
	replace(
		sandbox,
		prototype,
		"clear",
		(original) =>
			function (this: unknown) {
				const observers = kept.get(this as AnyObservable);
				kept.delete(this as AnyObservable);
				if (!isCalledByGame(sandbox)) {
					return original.call(this);
				}
				// The editor and the engine go on listening.
				for (const observer of observers ?? []) {
					remove.call(this, observer);
				}
				return undefined;
			},
	);
}

/** Render loops, resolution and frame rate, the reading of textures, the pointer and the screen, and the scenes of further levels. */
export function keepEngine(sandbox: Sandbox) {
	const { editor, restore } = sandbox;
	const { engine } = editor.layout.preview;
	const loops = [...(engine?.activeRenderLoops ?? [])];
	const scenes = new Set(engine?.scenes);
	const { maxFPS, hardwareScalingLevel = 1 } = engine ?? {};
	const { devicePixelRatio } = globalThis;
	const { parser } = TextureParsing;
	restore.push(() => {
		TextureParsing.parser = parser;
		if (!engine || engine.isDisposed) {
			return;
		}
		engine.stopRenderLoop();
		for (const loop of loops) {
			engine.runRenderLoop(loop);
		}
		if (engine.isPointerLocked) {
			engine.exitPointerLock();
		}
		engine.exitFullscreen();
		engine.maxFPS = maxFPS;
		// The window may stand on a finer screen by now.
		engine.hardwareScalingLevel = (hardwareScalingLevel * devicePixelRatio) / globalThis.devicePixelRatio;
		engine.resize();
		for (const scene of engine.scenes.filter((scene) => !scenes.has(scene))) {
			scene.dispose();
		}
	});
}

/** A game draws its further levels itself. A script that fails there ends it like one of the first level: else the picture just stands still. */
export function watchLoops(sandbox: Sandbox) {
	const watched = new Map<unknown, Callable>();
	replace(
		sandbox,
		Engine.prototype,
		"runRenderLoop",
		(original) =>
			function (this: unknown, loop) {
				if (!watched.has(loop) && isCalledByGame(sandbox)) {
					watched.set(loop, () => {
						try {
							(loop as Callable)();
						} catch (error) {
							sandbox.control.fail(error);
						}
					});
				}
				return original.call(this, watched.get(loop) ?? loop);
			},
	);
	replace(
		sandbox,
		Engine.prototype,
		"stopRenderLoop",
		(original) =>
			function (this: unknown, loop) {
				return original.call(this, watched.get(loop) ?? loop);
			},
	);
}
