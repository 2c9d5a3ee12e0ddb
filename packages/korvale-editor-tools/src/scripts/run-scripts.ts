import { GetReason, type Scene, WarnOnce } from "korvale";
import { preloadScriptAssets } from "./script-assets.ts";
import { type ScriptAttachmentValue, startScriptValue } from "./script-values.ts";
import { getVisibleInInspector } from "./visible-in-inspector.ts";

/** A script on an object, as saved in its metadata. */
export interface ScriptAttachment {
	/** Path below "src", including the extension. */
	key: string;
	enabled: boolean;
	debugOnly?: boolean;
	values?: Record<string, ScriptAttachmentValue>;
}

/**
 * The methods that a script's class may have. Its constructor receives the object to which the script is attached. Values are set
 * later.
 */
export interface ScriptInstance {
	/** Called once, when all scripts of the scene exist and have their values. */
	onStart?(): void;
	/** Called before each frame. */
	onUpdate?(): void;
}

interface ScriptModule {
	default?: new (object: object) => ScriptInstance;
	onStart?(object: object): void;
	onUpdate?(object: object): void;
}

/** Script key → exports of its module. */
export type ScriptsMap = Record<string, unknown>;

export interface RunningScript {
	key: string;
	/** An instance of the script's class. For scripts that export functions, an object that calls them. */
	instance: ScriptInstance;
}

/** Which script runs on which object. */
export const scriptsDictionary = new Map<object, RunningScript[]>();

type Scripted = { name?: string; metadata?: { scripts?: ScriptAttachment[] } | null; isDisposed?: boolean | (() => boolean) };

/** The project's index contains all scripts that are enabled anywhere, so each object has to be checked. */
function getAttachments(object: object, scriptsMap: ScriptsMap): ScriptAttachment[] {
	const scripts = (object as Scripted).metadata?.scripts;
	return (Array.isArray(scripts) ? scripts : []).filter(({ enabled, debugOnly, key }) => {
		const isThere = Object.hasOwn(scriptsMap, key);
		// Debug scripts are left out of released games.
		if (enabled && !isThere && !debugOnly) {
			WarnOnce(`The script "${key}" doesn't run: the list of scripts that the game gives to loadScene lacks it.`);
		}
		return enabled && isThere;
	});
}

function makeInstance(key: string, module: ScriptModule, object: object): ScriptInstance {
	if (typeof module.default === "function") {
		return new module.default(object);
	}
	if (!module.onStart && !module.onUpdate) {
		WarnOnce(`The script "${key}" does nothing: it exports neither a class by default nor a function "onStart" or "onUpdate".`);
	}
	return { onStart: () => module.onStart?.(object), onUpdate: () => module.onUpdate?.(object) };
}

const describe = (key: string, object: object) => `The script "${key}" of "${(object as Scripted).name ?? "scene"}"`;

interface Page {
	_korvaleScriptAtWork?: { key: string; object: object } | null;
}

/** Global, because a game in the editor has its own copy of this package, in a page of its own. */
const page: Page = globalThis as Page;

/** The script whose code is running in a page. Also set after the browser has terminated an endless loop. */
export function describeScriptAtWork({ _korvaleScriptAtWork: script }: object & Page): string | undefined {
	return script ? describe(script.key, script.object) : undefined;
}

/** An error in a script ends the game. Its message names the script and contains the reason. */
function call<T>(key: string, object: object, run: () => T): T {
	page._korvaleScriptAtWork = { key, object };
	try {
		return run();
	} catch (error) {
		const reason = GetReason(error);
		throw new Error(`${describe(key, object)} has failed: ${reason}`, { cause: error });
	} finally {
		// This doesn't run either when the browser terminates the script.
		page._korvaleScriptAtWork = null;
	}
}

/** All objects of a scene that can have scripts. */
export function getScriptedObjects(scene: Scene): object[] {
	const sprites = scene.spriteManagers.flatMap((manager) => (manager as { sprites?: object[] }).sprites ?? []);
	const heldLights = scene.lights.flatMap((light) => (light as { lights?: object[] }).lights ?? []);
	return [
		scene,
		...scene.transformNodes,
		...scene.meshes,
		...scene.lights,
		...heldLights,
		...scene.cameras,
		...scene.particleSystems,
		...sprites,
	];
}

/** What a script shows, with what users have set of it. Other values may remain from former versions of the script. */
function listShownValues({ key, values = {} }: ScriptAttachment, scriptsMap: ScriptsMap) {
	const shown = getVisibleInInspector((scriptsMap[key] as ScriptModule).default) ?? [];
	return shown.map(({ propertyKey: name, configuration }) => {
		const saved = Object.hasOwn(values, name) ? values[name]!.value : undefined;
		return { name, configuration, saved };
	});
}

/** Loads the files that are values of these objects' scripts. */
export function _preloadScriptsAssets(objects: readonly object[], scriptsMap: ScriptsMap, scene: Scene, rootUrl: string): Promise<void> {
	const scripts = objects.flatMap((object) => getAttachments(object, scriptsMap));
	const values = scripts.flatMap((script) => listShownValues(script, scriptsMap));
	const paths = values.flatMap(({ configuration: { type }, saved }) => (type === "asset" && typeof saved === "string" ? [saved] : []));
	return preloadScriptAssets(paths, scene, rootUrl);
}

/** The objects whose scripts are updated in each frame, for scenes that have started. */
const runningObjects = new WeakMap<Scene, Set<object>>();

/**
 * Creates the scripts of an object and sets their values. `startScripts` then starts those of all objects together. In a scene that
 * has started, as for a clone that the game has made, they start immediately.
 */
export function _applyScriptsForObject(scene: Scene, object: object, scriptsMap: ScriptsMap, rootUrl: string): RunningScript[] {
	const made = getAttachments(object, scriptsMap).map((script) => {
		const { key } = script;
		const instance = call(key, object, () => {
			const instance = makeInstance(key, scriptsMap[key] as ScriptModule, object);
			for (const { name, saved, configuration } of listShownValues(script, scriptsMap)) {
				startScriptValue(instance as Record<string, unknown>, name, saved, { scene, object, rootUrl, configuration });
			}
			return instance;
		});
		return { key, instance };
	});
	if (made.length > 0) {
		scriptsDictionary.set(object, [...(scriptsDictionary.get(object) ?? []), ...made]);
		runningObjects.get(scene)?.add(object);
	}
	for (const { key, instance } of runningObjects.has(scene) ? made : []) {
		call(key, object, () => instance.onStart?.());
	}
	return made;
}

/** Ends one script of an object, or all of them. */
export function _removeRegisteredScriptInstance(object: object, instance?: ScriptInstance): void {
	const rest = instance ? (scriptsDictionary.get(object) ?? []).filter((script) => script.instance !== instance) : [];
	rest.length > 0 ? scriptsDictionary.set(object, rest) : scriptsDictionary.delete(object);
}

/** Starts all scripts of these objects, then updates them once per frame until their objects are disposed. */
export function startScripts(scene: Scene, objects: readonly object[]): void {
	const starting = objects.flatMap((object) => (scriptsDictionary.get(object) ?? []).map((script) => ({ ...script, object })));
	const running = new Set(objects);
	runningObjects.set(scene, running);
	for (const { key, object, instance } of starting) {
		call(key, object, () => instance.onStart?.());
	}
	const observer = scene.onBeforeAnimationsObservable.add(() => {
		for (const object of running) {
			if (isGone(object)) {
				running.delete(object);
				scriptsDictionary.delete(object);
				continue;
			}
			for (const { key, instance } of scriptsDictionary.get(object) ?? []) {
				// The script before may have disposed it.
				if (!isGone(object)) {
					call(key, object, () => instance.onUpdate?.());
				}
			}
		}
	});
	scene.onDisposeObservable.addOnce(() => {
		scene.onBeforeAnimationsObservable.remove(observer);
		for (const object of running) {
			scriptsDictionary.delete(object);
		}
	});
}

/** a method of nodes, but a property of the scene */
function isGone(object: object): boolean {
	const { isDisposed } = object as Scripted;
	return typeof isDisposed === "function" ? (object as { isDisposed(): boolean }).isDisposed() : isDisposed === true;
}
