// The tab that creates the navigation mesh of a ".navmesh" folder. What it shows in the viewport isn't part of the scene. The
// generator is in generate/, the panels are beside this file.

import type { Mesh, PlainRecord, Scene } from "korvale";
import {
	countObstacleSlots,
	getNavigationSizes,
	isNavMeshData,
	isTileCacheData,
	measureObstacle,
	type NavigationMesh,
	NavigationPlugin,
	toObstacleShape,
} from "korvale-addons";
import { Component } from "react";
import type { AssetEditorProps } from "../../../assets/kind.ts";
import { listen } from "../../../tools/listen.ts";
import { onSceneClosingObservable, onSceneOpenedObservable } from "../../../tools/observables.ts";
import { reasonOf } from "../../../tools/reason.ts";
import { readWithoutPreview } from "../../../tools/scene/animation-preview.ts";
import { listShownNodes } from "../../../tools/scene/contents.ts";
import { findByPath } from "../../../tools/scene/object-path.ts";
import { wait } from "../../../tools/tools.ts";
import { onEditedObservable, type StepSource, type UndoRedoConfiguration } from "../../../tools/undoredo.ts";
import { SpinnerUIComponent } from "../../../ui/spinner.tsx";
import { toast } from "../../../ui/toaster.tsx";
import { AssetFile } from "../../asset-file/asset-file.ts";
import { AssetFileProblem } from "../../asset-file/asset-file-notes.tsx";
import { type PackageContent, packageFolder } from "../../asset-file/formats.ts";
import { lookForUnsavedWork } from "../../unsaved-work.ts";
import { createNavMeshConfiguration, readNavMeshConfiguration } from "./configuration.ts";
import { showNavMesh } from "./display.ts";
import { type GenerationProgress, generateNavMesh, type IsolatedAreasRemovalOptions } from "./generate/generate-nav-mesh.ts";
import { navigationLibrary, onNavigationRestarted, restartNavigation } from "./library.ts";
import { getStaticMeshes, indexMeshes, isSceneOf } from "./meshes.ts";
import { type DebugObstacle, placeObstacles } from "./obstacles.ts";
import { NavMeshEditorPanels } from "./panels.tsx";
import { initializeRecast } from "./recast.ts";

interface NavMeshEditorState {
	initializing: boolean;
	generationProgress: GenerationProgress | null;
}

/** The default number of obstacles for which a navigation mesh has room. */
const minObstacleSlots = 128;

/** The result of a generation: the navigation mesh, and the tile cache through which obstacles change it. */
interface NavMeshData {
	navMesh: Uint8Array;
	tileCache: Uint8Array;
}

const fileNames = { configuration: "config.json", navMesh: "navmesh.bin", tileCache: "tilecache.bin" };

export default class NavMeshEditor extends Component<AssetEditorProps, NavMeshEditorState> {
	configuration = readNavMeshConfiguration(createNavMeshConfiguration()).configuration;
	plugin: NavigationPlugin | null = null;
	result: NavigationMesh | null = null;

	/** The source of all undo steps since the folder was read. */
	source: StepSource = { isOver: false };

	override state: NavMeshEditorState = { initializing: true, generationProgress: null };

	readonly file = new AssetFile({
		path: this.props.absolutePath,
		format: packageFolder,
		show: (content) => this._take(content),
		collect: () => this._collect(),
		savedNotice: "NavMesh saved successfully.",
		tab: this.props.tab,
	});

	/** The result of the last generation, without any obstacles. */
	private _data: NavMeshData | null = null;
	/** Unknown files in the folder, which are kept. */
	private _others: PackageContent = {};
	private _debugNavMesh: Mesh | null = null;
	private _debugObstacles: DebugObstacle[] = [];
	/** The transforms and sizes of the obstacles' meshes at the time when the obstacles were added. */
	private _transforms = "";
	private _generating = false;
	private _generationRequested = false;
	private _isClosed = false;
	/** Static meshes that have left the scene, as the console has told. */
	private readonly _toldMissing = new Set<string>();
	private readonly _stops: (() => void)[] = [];

	override async componentDidMount() {
		await initializeRecast(this.props.editor);
		if (this._isClosed) {
			return;
		}
		this._stops.push(
			listen(onEditedObservable, () => this._followEdit()),
			// Only after the file was read: an obstacle that was moved in the scene since then counts as an unsaved edit.
			listen(this.file.onChanged, () => this._show()),
			listen(onSceneClosingObservable, () => this._hide()),
			listen(onSceneOpenedObservable, () => {
				// The failure may belong to another scene.
				if (!this._generating && !this.plugin?.navMesh) {
					this._read();
				}
				this._show();
			}),
			listen(onNavigationRestarted, () => {
				// After Recast was restarted, its old objects can't even be disposed.
				this.plugin = null;
				this._read();
				this._show();
			}),
		);
		await this.file.open();
		if (!this._isClosed) {
			this.setState({ initializing: false });
		}
	}

	/** Changes of lists and generations have no undo steps, which would report them. */
	override componentDidUpdate() {
		lookForUnsavedWork();
	}

	override componentWillUnmount() {
		this._isClosed = true;
		this.source.isOver = true;
		for (const stop of this._stops) {
			stop();
		}
		this.file.close();
		this._hide();
		this._disposePlugin();
	}

	override render() {
		const { editor } = this.props;
		const { initializing, generationProgress } = this.state;
		if (initializing) {
			return this._getLoadingScreen();
		}
		if (this.file.problem) {
			return <AssetFileProblem file={this.file} />;
		}
		return <NavMeshEditorPanels editor={editor} navMeshEditor={this} generationProgress={generationProgress} />;
	}

	/** Why the navigation mesh can't be generated or cleared now. */
	get disabledReason(): string | null {
		return this.configuration.staticMeshes.length === 0 && !this._data
			? "There is nothing to walk on yet. Drop meshes of the scene tree on the list of static meshes."
			: null;
	}

	/** Generates the navigation mesh again. Any number of calls during a run lead to a single further run. */
	async updateNavMesh(): Promise<void> {
		if (this._generating) {
			this._generationRequested = true;
			return;
		}
		this._hide();
		this._disposePlugin();
		if (this.configuration.staticMeshes.length === 0) {
			this._data = null;
			this.forceUpdate();
			return;
		}
		this._generating = true;
		this.setState({ generationProgress: { label: "Generating", progress: 0 } });
		await wait(0); // the progress shows before the meshes block the main thread
		const plugin = this._createPlugin();
		try {
			await this._generate(plugin);
		} catch (error) {
			if (!this._isClosed) {
				await this._tellFailure(error);
			}
		}
		this._generating = false;
		if (this.plugin !== plugin) {
			plugin.dispose(); // the tab was closed, or shows what others have saved meanwhile
		}
		if (this._isClosed) {
			return;
		}
		this.setState({ generationProgress: null });
		this._show();
		if (this._generationRequested) {
			this._generationRequested = false;
			await this.updateNavMesh();
		}
	}

	/** Updates the obstacles and their display. */
	async createDebugObstacles(): Promise<void> {
		const { scene } = this.props.editor.layout.preview;
		this._disposeDebugObstacles();
		this._transforms = this._describeTransforms();
		if (scene && this.plugin?.tileCache && this.configuration.obstacleMeshes.length > 0) {
			const refused: string[] = [];
			const { plugin } = this;
			this._debugObstacles = readWithoutPreview(() =>
				placeObstacles(scene, plugin, this.configuration.obstacleMeshes, this._isOwnScene(), (id) => refused.push(id)),
			);
			if (refused.length > 0) {
				const meshes = indexMeshes(scene);
				const names = refused.map((id) => meshes.get(id)?.name ?? id).join(", ");
				this.props.editor.layout.console.warn(
					`No room for these obstacles: ${names}. Rebuild the NavMesh, which makes room for all of the list.`,
				);
			}
		}
		this.forceUpdate();
	}

	/** Listed meshes may be renamed, removed and restored. When a mesh is moved, games need its new transform in the file. */
	private _followEdit(): void {
		if (this.plugin?.tileCache && this._describeTransforms() !== this._transforms && this._isOwnScene()) {
			void this.createDebugObstacles();
		} else {
			this.forceUpdate();
		}
	}

	private _describeTransforms(): string {
		const { scene } = this.props.editor.layout.preview;
		const { obstacleMeshes } = this.configuration;
		const meshes = scene && obstacleMeshes.length > 0 ? indexMeshes(scene) : null;
		const measure = () =>
			obstacleMeshes.map(({ id, type }) => {
				const mesh = meshes?.get(id);
				return mesh && measureObstacle(mesh, type);
			});
		// Cinematics may preview a door as open that is closed when the game begins.
		return JSON.stringify(readWithoutPreview(measure));
	}

	/** Undo steps of the fields in this tab. Lists have no undo. */
	isOwnStep({ source }: UndoRedoConfiguration): boolean {
		return source === this.source;
	}

	save(): Promise<boolean> {
		return this.file.save();
	}

	/** Reads the valid contents of the folder, and returns the names of the invalid ones. */
	private _take(content: PackageContent): void {
		const { [fileNames.configuration]: stored, [fileNames.navMesh]: navMesh, [fileNames.tileCache]: tileCache, ...others } = content;
		const { console } = this.props.editor.layout;
		if (!stored && this.file.isOpen) {
			throw new Error(`${fileNames.configuration} is gone`);
		}
		const { configuration, faults } = readNavMeshConfiguration(stored);
		if (faults.length > 0) {
			console.error(`${fileNames.configuration} of "${this.file.name}" holds what can't be used: ${faults.join(", ")}.`);
		}
		const isValid = (name: string, data: unknown, isWhole: (data: Uint8Array) => boolean): data is Uint8Array => {
			if (data instanceof Uint8Array && !isWhole(data)) {
				console.error(`${name} of "${this.file.name}" is damaged. Rebuild the NavMesh to replace it.`);
				return false;
			}
			return data instanceof Uint8Array;
		};
		// A navigation mesh without obstacles is saved with an empty tile cache.
		const isTileCache = (data: Uint8Array) =>
			isTileCacheData(data) || (data.length === 0 && configuration.navMeshParameters.maxObstacles === 0);
		const areValid = [isValid(fileNames.navMesh, navMesh, isNavMeshData), isValid(fileNames.tileCache, tileCache, isTileCache)];
		this.configuration = configuration;
		this.source.isOver = true;
		this.source = { isOver: false };
		this._others = others;
		this._data = areValid.every(Boolean) ? { navMesh: navMesh as Uint8Array, tileCache: tileCache as Uint8Array } : null; // looked at above
		this._hide();
		this._disposePlugin();
		this._read();
	}

	private _collect(): PackageContent {
		const { _data: data } = this;
		return {
			...this._others,
			[fileNames.configuration]: this.configuration as PlainRecord,
			...(data && { [fileNames.navMesh]: data.navMesh, [fileNames.tileCache]: data.tileCache }),
		};
	}

	private _createPlugin(): NavigationPlugin {
		const plugin = new NavigationPlugin(navigationLibrary);
		plugin.generate = (meshes, parameters) =>
			generateNavMesh(navigationLibrary, meshes, parameters, this._getIsolatedAreasRemovalOptions(), (generationProgress) => {
				if (!this._isClosed) {
					this.setState({ generationProgress });
				}
			});
		this.plugin = plugin;
		return plugin;
	}

	/** The list doesn't show meshes that have left the scene, and what has replaced them isn't in it. Each is told of once. */
	private _tellMissing(scene: Scene) {
		const present = indexMeshes(scene);
		const missing = this.configuration.staticMeshes.filter(({ id, enabled }) => enabled && !present.has(id) && !this._toldMissing.has(id));
		for (const { id } of missing) {
			this._toldMissing.add(id);
		}
		if (missing.length > 0) {
			const count = missing.length === 1 ? "One static mesh is" : `${missing.length} static meshes are`;
			this.props.editor.layout.console.warn(`${count} no longer in the scene. If others have taken their place, add those to the NavMesh.`);
		}
	}

	private async _generate(plugin: NavigationPlugin): Promise<void> {
		const { staticMeshes, obstacleMeshes, useLowestLods, navMeshParameters } = this.configuration;
		const { scene } = this.props.editor.layout.preview;
		const meshes = scene ? readWithoutPreview(() => getStaticMeshes(scene, staticMeshes, useLowestLods, obstacleMeshes)) : [];
		if (meshes.length === 0) {
			throw new Error("none of the static meshes is in this scene and switched on");
		}
		if (!this._isOwnScene()) {
			throw new Error("its meshes belong to a linked scene. Open that scene to rebuild it");
		}
		this._tellMissing(scene!); // the meshes are in it
		const maxObstacles = navMeshParameters.maxObstacles ?? this._countObstacleSlots();
		const result = await plugin.createNavMesh(meshes, { ...navMeshParameters, maxObstacles });
		await wait(0); // the last tiles have blocked the main thread already
		if (this.plugin === plugin) {
			this.result = result;
			this._data = { navMesh: plugin.writeNavMesh(), tileCache: plugin.writeTileCache() };
		}
	}

	/** With room for as many obstacles again, which the user may add before the next run. */
	private _countObstacleSlots(): number {
		const { navMeshParameters, obstacleMeshes } = this.configuration;
		const { scene } = this.props.editor.layout.preview;
		const meshes = scene && indexMeshes(scene);
		const shapes = obstacleMeshes.flatMap((entry) => {
			const mesh = meshes?.get(entry.id);
			return toObstacleShape({ ...entry, ...(mesh && measureObstacle(mesh, entry.type)) }) ?? [];
		});
		return Math.max(minObstacleSlots, 2 * countObstacleSlots(shapes, getNavigationSizes(navigationLibrary, navMeshParameters)));
	}

	private async _tellFailure(error: unknown): Promise<void> {
		const { console } = this.props.editor.layout;
		const message = `Failed to create NavMesh: ${reasonOf(error)}`;
		toast.error(message);
		console.error(message);
		try {
			await restartNavigation(error);
		} catch (restartError) {
			toast.error("Failed to re-initialize RecastCore");
			console.error(`Failed to re-initialize RecastCore: ${reasonOf(restartError)}`);
		}
	}

	private _getIsolatedAreasRemovalOptions(): IsolatedAreasRemovalOptions | null {
		const { remove, minimumArea, referenceNodeId } = this.configuration.isolatedAreas;
		if (!remove) {
			return null;
		}
		const { scene } = this.props.editor.layout.preview;
		const node = scene && referenceNodeId ? findByPath(listShownNodes(scene), referenceNodeId) : null;
		return { minimumArea, referencePosition: node?.computeWorldMatrix(true).getTranslation() ?? null };
	}

	/** Loads a stored navigation mesh. */
	private _read(): void {
		const plugin = this._createPlugin();
		if (this._data) {
			plugin.readNavMesh(this._data.navMesh);
			if (this._data.tileCache.length > 0) {
				plugin.readTileCache(this._data.tileCache);
			}
		}
	}

	/** Whether the navigation mesh was created for the open scene. In others, it has nothing to lie on. */
	private _isOwnScene(): boolean {
		const { scene } = this.props.editor.layout.preview;
		const { staticMeshes, obstacleMeshes } = this.configuration;
		return Boolean(scene && isSceneOf(scene, [...staticMeshes, ...obstacleMeshes]));
	}

	private _show(): void {
		const { scene } = this.props.editor.layout.preview;
		this._disposeDebugNavMesh();
		const mesh = scene && this._isOwnScene() ? this.plugin?.createDebugMesh(scene) : null;
		if (scene && mesh) {
			this._debugNavMesh = showNavMesh(mesh);
		}
		void this.createDebugObstacles();
	}

	private _hide(): void {
		this._disposeDebugNavMesh();
		this._disposeDebugObstacles();
	}

	private _disposeDebugNavMesh(): void {
		this._debugNavMesh?.dispose(false, true);
		this._debugNavMesh = null;
	}

	private _disposeDebugObstacles(): void {
		for (const { mesh, obstacle } of this._debugObstacles) {
			mesh?.dispose(false, true);
			this.plugin?.removeObstacle(obstacle, false);
		}
		this._debugObstacles = [];
	}

	private _disposePlugin(): void {
		this.plugin?.dispose();
		this.plugin = null;
		this.result = null;
	}

	private _getLoadingScreen() {
		return (
			<div className="grid h-full place-content-center">
				<SpinnerUIComponent width={64} />
			</div>
		);
	}
}
