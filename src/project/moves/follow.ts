import { type BaseTexture, type ListName, listNames, type Material, type Scene } from "korvale";
import { isPackage } from "../../assets/index.ts";
import { getHeldBack } from "../../kinds/files/missing-references.ts";
import { listShown } from "../../tools/scene/contents.ts";
import { stack } from "../../tools/undoredo.ts";
import { changeUnnoticed } from "../material-files.ts";
import { loadFrom } from "../reload/textures.ts";
import { getSceneFiles } from "../scene-files.ts";

/** Old path → new path. */
export type Moves = ReadonlyMap<string, string>;

interface ScriptAttachment {
	/** Below the source folder. */
	key: string;
}

const sources = "src/";

/** Numbers by the thousand name no file, and an element leads to the whole page. */
const isPassed = (value: object) =>
	ArrayBuffer.isView(value) || value instanceof EventTarget || (Array.isArray(value) && typeof value[0] === "number");

/** Hands over each text that the objects hold, to any depth, and replaces it with the answer. Scripts come by their paths, too. */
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
 * Lets everything that an object holds name moved files by their new paths. It looks at values alone: whatever kind of thing comes
 * to name a file one day follows too.
 */
export function followMoves(roots: Iterable<object>, moves: Moves): void {
	// What lies inside a package is not moved one by one.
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

/** Materials and textures that others use. Those of removed objects stay in the scene, for their undo. */
const worn: readonly ListName[] = ["textures", "geometries", "materials", "multiMaterials"];

/** Whether something in the scene uses one of these files and folders, by their paths in the project. */
export function isNamedInScene(scene: Scene, names: readonly string[]): boolean {
	const shown = listNames.filter((name) => !worn.includes(name)).flatMap((name) => listShown(scene, name) as object[]);
	let isNamed = false;
	replaceTexts([...shown, { ...scene.metadata }, { texture: scene.environmentTexture }], (text) => {
		isNamed ||= names.some((name) => text === name || text.startsWith(`${name}/`));
		return text;
	});
	return isNamed;
}

/** What undo and redo can bring back. */
export const listUndone = (): object[] => stack.flatMap(({ objects = [], kept = [] }) => [...objects, kept]);

/** All that the open scene holds, and what an undo could bring back. Keys are paths in the project and absolute ones. */
export function followMovesInScene(scene: Scene, moves: Moves): void {
	const files = getSceneFiles(scene);
	files.follow(moves);
	const listed = listNames.flatMap((name) => listShown(scene, name) as object[]);
	const showsMoved = (material: Material) => material.getActiveTextures().some(({ name }) => moves.has(name));
	changeUnnoticed(scene, showsMoved, () =>
		followMoves([scene, files.assetCopies, ...listed, ...listed.flatMap(getHeldBack), ...listUndone()], moves),
	);
	const unread = new Map<BaseTexture, string>();
	for (const texture of listShown(scene, "textures")) {
		const { internalTexture } = texture;
		const moved = internalTexture?.url && moves.get(internalTexture.url);
		if (!moved) {
			continue;
		}
		if (internalTexture.isReady) {
			// Another file may come to lie where this one was.
			scene.getEngine().removeTextureFromCache(internalTexture.url!);
			internalTexture.url = moved;
		} else {
			unread.set(texture, moved); // its file was gone before it was read, or will be
		}
	}
	loadFrom(unread);
}
