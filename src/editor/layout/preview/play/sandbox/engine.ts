import { Observable, type Observer, Scene, SceneLoader, TextureParsing } from "korvale";
import { formatConsoleArgument } from "../../../../console-text.ts";
import { enginePackages } from "../../../../engine-packages.ts";
import { type Callable, replace, type Sandbox } from "./replace.ts";

// What a game changes in the engine, which the edited scene goes on using.

/** Classes, what their objects have in common, and tables such as `SceneLoader`. */
function listShared(): object[] {
	return Object.values(enginePackages)
		.flatMap((exports) => Object.values(exports))
		.flatMap((value) => [value, (value as Partial<FunctionConstructor> | null)?.prototype])
		.filter((one) => one instanceof Object);
}

/** `Mesh.prototype.hit = …` would still be there in the next game, and keep the page of this one in memory. */
export function keepClasses({ page, restore }: Sandbox): void {
	const { Function: PageFunction } = page;
	const former = new Map(listShared().map((owner) => [owner, Object.getOwnPropertyDescriptors(owner) as PropertyDescriptorMap]));
	restore.push(() => {
		for (const [owner, own] of former) {
			for (const name of Reflect.ownKeys(owner)) {
				const { value, get, set } = Object.getOwnPropertyDescriptor(owner, name)!;
				// Functions and plain objects have a constructor of their page.
				if ([value?.constructor, get, set].some((part) => part instanceof PageFunction)) {
					Object.hasOwn(own, name) ? Object.defineProperty(owner, name, own[name]!) : Reflect.deleteProperty(owner, name);
				}
			}
		}
	});
}

/** Those of the editor and the engine stay, also when the game clears the list. */
export function keepObservers(sandbox: Sandbox): void {
	const { engine, page, restore } = sandbox;
	for (const observable of Object.values(engine).filter((value) => value instanceof Observable) as Observable<unknown>[]) {
		const added = new Set<Observer<unknown>>();
		for (const name of ["add", "addOnce"]) {
			replace(sandbox, observable, name, (original) => (callback) => {
				const observer = original.call(observable, callback) as Observer<unknown>;
				if (callback instanceof page.Function) {
					added.add(observer);
				}
				return observer;
			});
		}
		const removeAll = () => {
			for (const observer of added) {
				observable.remove(observer);
			}
		};
		replace(sandbox, observable, "clear", () => removeAll);
		restore.push(removeAll);
	}
}

/** Scenes, views, render loops, resolution and frame rate. */
export function keepEngine({ engine, canvas, restore }: Sandbox): void {
	const loops = [...engine.activeRenderLoops];
	// A game that disposes all scenes means its own.
	const scenes = engine.scenes.splice(0);
	const views = new Set(engine.views);
	const { maxFPS, renderEvenInBackground, leaveContextMenuAlone, hardwareScalingLevel } = engine;
	const { devicePixelRatio } = globalThis;
	const { parser } = TextureParsing;
	const { ShowLoadingScreen, ForceFullSceneLoadingForIncremental } = SceneLoader;
	restore.push(() => {
		// The last one to be disposed makes the edited scene the latest again, for builders that are told none.
		new Scene(engine);
		const played = engine.scenes.splice(0, Number.POSITIVE_INFINITY, ...scenes.filter(({ isDisposed }) => !isDisposed));
		TextureParsing.parser = parser;
		Object.assign(SceneLoader, { ShowLoadingScreen, ForceFullSceneLoadingForIncremental });
		engine.hideLoadingUI();
		engine.stopRenderLoop();
		for (const loop of loops) {
			engine.runRenderLoop(loop);
		}
		// Some of the editor's may have ended meanwhile.
		engine.views = [...views].filter((view) => view.target === canvas || engine.views.includes(view));
		// The window may stand on a finer screen by now.
		const scale = devicePixelRatio / globalThis.devicePixelRatio;
		Object.assign(engine, { maxFPS, renderEvenInBackground, leaveContextMenuAlone, hardwareScalingLevel: hardwareScalingLevel * scale });
		engine.resize();
		for (const scene of played) {
			try {
				scene.dispose();
			} catch (error) {
				// What the game listens for may fail, too.
				console.error(formatConsoleArgument(error));
			}
		}
	});
}

/** A game draws its further levels itself. A script that fails there ends it like one of the first level: else the picture just stands still. */
export function watchLoops(sandbox: Sandbox): void {
	const { control, engine } = sandbox;
	const watched = new Map<unknown, Callable>();
	replace(sandbox, engine, "runRenderLoop", (original) => (loop) => {
		const run =
			watched.get(loop) ??
			(() => {
				try {
					(loop as Callable)();
				} catch (error) {
					control.fail(error);
				}
			});
		watched.set(loop, run);
		original.call(engine, run);
	});
	replace(sandbox, engine, "stopRenderLoop", (original) => (loop) => original.call(engine, watched.get(loop) ?? loop));
}
