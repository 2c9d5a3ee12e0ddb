import { Animation, type BaseTexture, type ListName, listNames, type Scene } from "korvale";
import { isPackage } from "../../assets/index.ts";
import { getHeldBack } from "../../kinds/files/missing-references.ts";
import { listContents, listShown, listUndone } from "../../tools/scene/contents.ts";
import { loadFrom } from "../reload/textures.ts";
import { getSceneFiles } from "../scene-files.ts";

/** Old path → new path. */
export type Moves = ReadonlyMap<string, string>;

interface ScriptAttachment {
	/** Below the source folder. */
	key: string;
}

const sources = "src/";

/** Long lists of numbers and of animation keys contain no paths, and an element of the page refers to the whole page. */
const isPassed = (value: object) =>
	ArrayBuffer.isView(value) ||
	value instanceof EventTarget ||
	value instanceof Animation ||
	(Array.isArray(value) && typeof value[0] === "number");

/** Calls `replace` with every text in the objects, at any depth, and stores the result. Scripts are passed as paths in the project. */
function replaceTexts(roots: Iterable<object>, replace: (text: string) => string): void {
	const replaceScript = (script: ScriptAttachment) => {
		const path = typeof script?.key === "string" ? replace(sources + script.key) : "";
		if (path.startsWith(sources)) {
			script.key = path.slice(sources.length);
		}
	};

	const seen = new Set<object>();
	const waiting: object[] = [...roots];
	for (let object = waiting.pop(); object; object = waiting.pop()) {
		if (seen.has(object)) {
			continue;
		}
		seen.add(object);
		if (object instanceof Map || object instanceof Set) {
			waiting.push(...[...object.values()].filter(isObject));
			continue;
		}
		for (const key of Object.keys(object)) {
			const value = (object as Record<string, unknown>)[key];
			if (typeof value === "string") {
				const replaced = replace(value);
				if (replaced !== value) {
					Reflect.set(object, key, replaced);
				}
			} else if (isObject(value) && !isPassed(value)) {
				if (key === "scripts" && Array.isArray(value)) {
					value.forEach(replaceScript);
				}
				waiting.push(value);
			}
		}
	}
}

/**
 * Replaces the paths of moved files in all values of the objects. It needs no list of properties, so new kinds of references are
 * included.
 */
export function followMoves(roots: Iterable<object>, moves: Moves): void {
	// Files inside packages have no moves of their own.
	const folders = [...moves].filter(([oldPath]) => isPackage(oldPath));
	replaceTexts(roots, (text) => {
		const moved = moves.get(text);
		if (moved !== undefined) {
			return moved;
		}
		const folder = folders.find(([oldPath]) => text.startsWith(`${oldPath}/`));
		return folder ? folder[1] + text.slice(folder[0].length) : text;
	});
}

const isObject = (value: unknown): value is object => typeof value === "object" && value !== null;

/** These lists also contain what only removed objects use, for their undo, so they don't show what the scene uses. */
const listsForUndo: readonly ListName[] = ["textures", "geometries", "materials", "multiMaterials"];

/** Whether something in the scene uses one of these files and folders, by their paths in the project. */
export function isNamedInScene(scene: Scene, names: readonly string[]): boolean {
	const shown = listContents(
		scene,
		listNames.filter((name) => !listsForUndo.includes(name)),
	);
	let isNamed = false;
	replaceTexts([...shown, { ...scene.metadata }, { texture: scene.environmentTexture }], (text) => {
		isNamed ||= names.some((name) => text === name || text.startsWith(`${name}/`));
		return text;
	});
	return isNamed;
}

/**
 * Replaces the paths of moved files in the open scene, and in everything that an undo could restore. `moves` contains paths in
 * the project as well as absolute ones.
 */
export function followMovesInScene(scene: Scene, moves: Moves): void {
	const files = getSceneFiles(scene);
	files.follow(moves);
	const all = [...listContents(scene), ...listUndone()];
	followMoves([scene, files.assetCopies, files.materials, ...all, ...all.flatMap(getHeldBack)], moves);
	const unread = new Map<BaseTexture, string>();
	for (const texture of listShown(scene, "textures")) {
		const { internalTexture } = texture;
		const moved = internalTexture?.url && moves.get(internalTexture.url);
		if (!moved) {
			continue;
		}
		if (internalTexture.isReady) {
			// Another file may be created at the old path.
			scene.getEngine().removeTextureFromCache(internalTexture.url!);
			internalTexture.url = moved;
		} else {
			unread.set(texture, moved); // load it again, since the file was moved before it was read
		}
	}
	loadFrom(unread);
}
