import { paths } from "desktop-shell/page";
import type { Node, PlainRecord, Scene } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import type { SceneLoading, StoredData } from "../../kinds/files/scene-file-kind.ts";
import { replaceMovedPaths } from "../../tools/assets/replace-paths.ts";
import { Breath } from "../../tools/breath.ts";
import { digestBytes } from "../../tools/digest.ts";
import { loadSavedAssetsCache } from "../assets-cache.ts";
import { getSceneFiles, type SceneFiles } from "../scene-files.ts";
import type { LoadSceneProgressComponent } from "./progress.ts";
import { decodeText, readFiles } from "./read-files.ts";

/** Another scene took the place of the one being loaded. */
export class SceneClosedError extends Error {}

class LoadBreath extends Breath {
	constructor(private readonly _scene: Scene) {
		super();
	}

	override take(): Promise<void> | undefined {
		if (this._scene.isDisposed) {
			throw new SceneClosedError("The scene was closed while it was loaded.");
		}
		return super.take();
	}
}

/** One load of a scene folder: what the kinds of objects get to read their files, and what became of them. */
export class SceneReader implements SceneLoading {
	readonly rootUrl: string;
	/** Remembers what was read, for the saves to come. */
	readonly files: SceneFiles;
	/** Everything that was made. */
	readonly created: object[] = [];
	/** Files that live on in objects, by their names in the scene folder. */
	readonly claimed = new Set<string>();
	/** Parents by their numbers; found when all kinds are read. */
	readonly waitingParents = new Map<Node, number>();
	/** Some file was damaged; the console says which. */
	hasFailures = false;
	/** What one file adds to the bar. */
	progressStep = 0;
	readonly breath: Breath;

	private readonly _movedPaths = Object.entries(loadSavedAssetsCache());

	constructor(
		private readonly _editor: EditorWindow,
		readonly scene: Scene,
		projectPath: string,
		readonly scenePath: string,
		readonly progress: LoadSceneProgressComponent,
	) {
		this.rootUrl = `${projectPath}/`;
		this.files = getSceneFiles(scene);
		this.breath = new LoadBreath(scene);
	}

	async *read(names: readonly string[]): AsyncGenerator<Uint8Array | Error> {
		for await (const { content } of readFiles(names.map((name) => paths.join(this.scenePath, name)))) {
			yield content;
		}
	}

	/** Remembers the content, so that a save can tell whether the file must change. */
	parse(name: string, content: Uint8Array | Error): PlainRecord {
		// At once and everywhere: the next save forgets the moves, and what still had an old path would bring it back.
		const record: unknown = JSON.parse(replaceMovedPaths(decodeText(content), this._movedPaths));
		if (typeof record !== "object" || record === null || Array.isArray(record)) {
			throw new Error("it holds no record");
		}
		this.files.digests.set(name, digestBytes(content as Uint8Array)); // an error was thrown above
		return record;
	}

	rememberData(object: object, stored: StoredData, content: Uint8Array): void {
		this.files.digests.set(stored.name, digestBytes(content));
		this.files.data.set(object, stored);
	}

	claim(name: string): void {
		this.claimed.add(name);
	}

	/** A file costs only itself: the others still load. */
	fail(words: string, name: string, error: unknown): void {
		this.hasFailures = true;
		this._editor.layout.console.error(
			`Failed to load ${words} file "${paths.basename(name)}": ${error instanceof Error ? error.message : error}`,
		);
	}

	awaitParent(node: Node, parentId: number | undefined): void {
		if (node.metadata) {
			delete node.metadata.parentId;
			if (Object.keys(node.metadata).length === 0) {
				node.metadata = null;
			}
		}
		if (parentId !== undefined) {
			this.waitingParents.set(node, parentId);
		}
	}

	add(object: object): void {
		this.created.push(object);
	}

	step(): void {
		this.progress.step(this.progressStep);
	}
}
