// The tab that makes the navigation mesh of a ".navmesh" folder. What it shows lies over the viewport and belongs to nothing
// else. The generator stands in generate/, the panels beside this file.

import type { Mesh } from "korvale";
import { countObstaclePlaces, type NavigationMesh, NavigationPlugin, toObstacleShape } from "korvale-addons";
import { Component } from "react";
import { onSceneClosingObservable, onSceneOpenedObservable } from "../../../tools/observables.ts";
import { reasonOf } from "../../../tools/reason.ts";
import { initializeRecast } from "../../../tools/scene/recast.ts";
import { wait } from "../../../tools/tools.ts";
import { SpinnerUIComponent } from "../../../ui/spinner.tsx";
import { toast } from "../../../ui/toaster.tsx";
import type { EditorWindow } from "../../editor-window.ts";
import type { NavMeshConfiguration } from "./configuration.ts";
import { createOverlayMaterial, navMeshColor, showOverlay } from "./display.ts";
import type { NavMeshData, NavMeshFolder } from "./folder.ts";
import { type GenerationProgress, generateNavMesh, type IsolatedAreasRemovalOptions } from "./generate/generate-nav-mesh.ts";
import { navigationLibrary, onNavigationRestarted, restartNavigation } from "./library.ts";
import { findMesh, getStaticMeshes } from "./meshes.ts";
import { NavMeshEditorMeshesList, NavMeshEditorObstacles } from "./meshes-lists.tsx";
import { type DebugObstacle, placeObstacles } from "./obstacles.ts";
import { NavMeshEditorInspector } from "./parameters.tsx";
import { NavMeshEditorToolbar } from "./toolbar.tsx";

export interface NavMeshEditorProps {
	editor: EditorWindow;
	/** The tab edits this very record. */
	configuration: NavMeshConfiguration;
	folder: NavMeshFolder;
	/** As the folder holds it; null when there is none that can be read. */
	data: NavMeshData | null;
	/**
	 * Called last when the tab goes away, after the overlays and the plugin are disposed.
	 */
	onClose(): void;
}

interface NavMeshEditorState {
	initializing: boolean;
	/**
	 * Null while no run is going on.
	 */
	generationProgress: GenerationProgress | null;
}

/** What a navigation mesh has room for when nobody asks for more. */
const leastObstaclePlaces = 128;

/**
 * The navigation mesh is held in three forms: _data has its bytes, plugin the library's live
 * objects, and the _debug fields the overlays in the scene. A run goes from the scene's meshes to
 * a new plugin and from there to the bytes, while _read goes from the bytes to a new plugin. The
 * overlays are made from the plugin and the scene by _show, and taken down by _hide.
 */
export class NavMeshEditor extends Component<NavMeshEditorProps, NavMeshEditorState> {
	configuration = this.props.configuration;
	plugin: NavigationPlugin | null = null;
	/**
	 * Set by a successful run only. Reading the mesh from its bytes doesn't fill it.
	 */
	result: NavigationMesh | null = null;

	override state: NavMeshEditorState = { initializing: true, generationProgress: null };

	/** For when the library has to begin anew. */
	private _data = this.props.data;
	private _debugNavMesh: Mesh | null = null;
	private _debugObstacles: DebugObstacle[] = [];
	/**
	 * True from the start of a run until it has succeeded or failed. Calls of updateNavMesh in
	 * between only set the request below.
	 */
	private _generating = false;
	private _generationRequested = false;
	private _isClosed = false;
	private readonly _stops: (() => void)[] = [];

	override async componentDidMount() {
		await initializeRecast(this.props.editor);
		// The tab may have been closed during the wait. componentWillUnmount has run by then, so
		// observers added now would never be removed.
		if (this._isClosed) {
			return;
		}
		// Only the display goes with the scene. The plugin and the bytes stay, so that the next
		// scene can show them again.
		const closing = onSceneClosingObservable.add(() => this._hide());
		const opened = onSceneOpenedObservable.add(() => this._show());
		const restarted = onNavigationRestarted.add(() => {
			// Its objects can't even be disposed any more.
			this.plugin = null;
			// Takes the mesh from the bytes of the last successful run, or from those of the
			// folder if there was none.
			this._read();
		});
		this._stops.push(
			() => onSceneClosingObservable.remove(closing),
			() => onSceneOpenedObservable.remove(opened),
			() => onNavigationRestarted.remove(restarted),
		);
		this._read();
		this.setState({ initializing: false });
	}

	override componentWillUnmount() {
		// Set first, since a run that is still waiting checks it to leave out progress and
		// messages and to dispose its plugin.
		this._isClosed = true;
		for (const stop of this._stops) {
			stop();
		}
		// Comes before the plugin is disposed, because the obstacles are removed from that same
		// plugin.
		this._hide();
		this._disposePlugin();
		this.props.onClose();
	}

	override render() {
		const { editor } = this.props;
		const { initializing, generationProgress } = this.state;
		if (initializing) {
			return this._getLoadingScreen();
		}
		return (
			<div className="flex h-full flex-col">
				<NavMeshEditorToolbar navMeshEditor={this} />
				<h2 className="py-2 text-center text-lg font-semibold">Navmesh Editor</h2>
				<div className="flex min-h-0 flex-1 flex-col gap-2 overflow-y-auto px-2 pb-2">
					<NavMeshEditorMeshesList editor={editor} navMeshEditor={this} />
					<NavMeshEditorObstacles editor={editor} navMeshEditor={this} />
					<NavMeshEditorInspector editor={editor} navMeshEditor={this} generationProgress={generationProgress} />
				</div>
			</div>
		);
	}

	/** Makes the navigation mesh anew. However often it is asked for during a run, one more run follows. */
	async updateNavMesh(): Promise<void> {
		if (this._generating) {
			this._generationRequested = true;
			return;
		}
		this._hide();
		this._disposePlugin();
		if (this.configuration.staticMeshes.length === 0) {
			// Otherwise a restart of the library would bring the old mesh back.
			this._data = null;
			this.forceUpdate();
			return;
		}
		// Set before the first wait, so that a call during it is noted instead of starting a
		// second run beside this one.
		this._generating = true;
		this.setState({ generationProgress: { label: "Generating", progress: 0 } });
		await wait(0); // the progress shows before the meshes hold the page
		const plugin = this._createPlugin();
		try {
			await this._generate(plugin);
		} catch (error) {
			// A run that fails after the tab was closed ends without a message.
			if (!this._isClosed) {
				await this._tellFailure(error);
			}
		}
		this._generating = false;
		if (this._isClosed) {
			// If the tab was closed before this plugin was made, unmounting couldn't dispose it,
			// so it is done here.
			plugin.dispose();
			return;
		}
		this.setState({ generationProgress: null });
		this._show();
		if (this._generationRequested) {
			// Cleared before the call, since the next run may be asked for another one in turn.
			// Left set, it would start runs without end.
			this._generationRequested = false;
			await this.updateNavMesh();
		}
	}

	/** Places the obstacles and their display anew. */
	async createDebugObstacles(): Promise<void> {
		const { scene } = this.props.editor.layout.preview;
		// Done even if nothing can be placed afterwards, so that without a scene, a plugin or any
		// entries the old obstacles are still gone.
		this._disposeDebugObstacles();
		if (scene && this.plugin && this.configuration.obstacleMeshes.length > 0) {
			// Gathers the ids, so that one warning names all obstacles that found no room.
			const refused: string[] = [];
			this._debugObstacles = placeObstacles(scene, this.plugin, this.configuration.obstacleMeshes, this._isOwnScene(), (name) =>
				refused.push(name),
			);
			if (refused.length > 0) {
				this.props.editor.layout.console.warn(
					`No room for these obstacles: ${refused.join(", ")}. Rebuild the NavMesh, which makes room for all of the list.`,
				);
			}
		}
		this.forceUpdate();
	}

	async save(): Promise<void> {
		const { folder } = this.props;
		try {
			// The data is gathered inside the try, too, so a failure while writing out the mesh is
			// told like one of the folder.
			const hadOthers = await folder.write(this.configuration, this._getDataToSave());
			toast.success("NavMesh saved successfully.");
			if (hadOthers) {
				toast.warning("The folder was changed by somebody else meanwhile. That version is in the trash.");
			}
		} catch (error) {
			toast.error(`Failed to save NavMesh: ${reasonOf(error)}`);
		}
	}

	/** Undefined: what the folder holds stays. */
	private _getDataToSave(): NavMeshData | null | undefined {
		// Bytes replace what the folder holds, and null stands for a mesh that is gone. While a
		// run is going on without a finished mesh, the result is undefined even if the list is
		// empty.
		if (this.plugin?.navMesh) {
			return { navMesh: this.plugin.writeNavMesh(), tileCache: this.plugin.writeTileCache() };
		}
		// The user has emptied the list and updated: there is no ground any more.
		return this.configuration.staticMeshes.length === 0 && !this._generating ? null : undefined;
	}

	private _createPlugin(): NavigationPlugin {
		// Doesn't dispose a former plugin: callers must have let go of it before.
		const plugin = new NavigationPlugin(navigationLibrary);
		// The options for isolated areas are read when a run starts, not when the plugin is made,
		// so later changes of the configuration count.
		plugin.generate = (meshes, parameters) =>
			generateNavMesh(navigationLibrary, meshes, parameters, this._getIsolatedAreasRemovalOptions(), (generationProgress) => {
				if (!this._isClosed) {
					this.setState({ generationProgress });
				}
			});
		this.plugin = plugin;
		return plugin;
	}

	private async _generate(plugin: NavigationPlugin): Promise<void> {
		const { staticMeshes, useLowestLods, navMeshParameters } = this.configuration;
		const { scene } = this.props.editor.layout.preview;
		const meshes = scene ? getStaticMeshes(scene, staticMeshes, useLowestLods) : [];
		// A number in the configuration wins, even if it is smaller than what the obstacles would
		// need.
		const maxObstacles = navMeshParameters.maxObstacles ?? this._countObstaclePlaces();
		this.result = await plugin.createNavMesh(meshes, { ...navMeshParameters, maxObstacles });
		// A failed run throws before this line, so the former bytes stay and can be read again
		// after a restart.
		this._data = { navMesh: plugin.writeNavMesh(), tileCache: plugin.writeTileCache() };
	}

	/** With as many again for what the user adds before the next run. */
	private _countObstaclePlaces(): number {
		const { navMeshParameters, obstacleMeshes } = this.configuration;
		// The configuration goes over the library's defaults. Cells per tile times cell size gives
		// the width of a tile in the scene, such as 32 * 0.5 = 16.
		const { cs, tileSize } = { ...navigationLibrary.tileCacheGeneratorConfigDefaults, ...navMeshParameters };
		const { scene } = this.props.editor.layout.preview;
		const shapes = obstacleMeshes.flatMap((entry) => {
			// An obstacle whose mesh is in the scene is measured by its present bounding box,
			// whatever its type. Others are taken as their entry stores them, and those that yield
			// no shape don't count.
			const extent = scene && findMesh(scene, entry.id)?.getBoundingInfo().boundingBox.extendSizeWorld;
			const shape = toObstacleShape(extent ? { ...entry, type: "box", position: [0, 0, 0], extent: extent.asArray() } : entry);
			return shape ? [shape] : [];
		});
		// With 100 places needed there is room for 200. With 30 needed, twice that is only 60, so
		// the least number of 128 applies.
		return Math.max(leastObstaclePlaces, 2 * countObstaclePlaces(shapes, tileSize * cs));
	}

	private async _tellFailure(error: unknown): Promise<void> {
		const { console } = this.props.editor.layout;
		toast.error("Failed to create NavMesh");
		console.error(`Failed to create NavMesh: ${reasonOf(error)}`);
		try {
			// If this restarts the module, the observer from componentDidMount replaces the
			// plugin. A failure here is told but not thrown, so that updateNavMesh can still end
			// its run.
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
		// Without a reference node, or if the open scene doesn't have it, the position is null and
		// only the minimum area is given.
		const node = referenceNodeId ? this.props.editor.layout.preview.scene?.getNodeById(referenceNodeId) : null;
		return { minimumArea, referencePosition: node?.computeWorldMatrix(true).getTranslation() ?? null };
	}

	/** Takes the navigation mesh from the bytes that are there. */
	private _read(): void {
		// Made even without any bytes, so that there is a plugin, though one without a mesh.
		const plugin = this._createPlugin();
		if (this._data) {
			plugin.readNavMesh(this._data.navMesh);
			plugin.readTileCache(this._data.tileCache);
		}
		this._show();
	}

	/** Whether the navigation mesh was made in the open scene. In others it has nothing to lie on. */
	private _isOwnScene(): boolean {
		const { scene } = this.props.editor.layout.preview;
		const { staticMeshes, obstacleMeshes } = this.configuration;
		// One mesh that is found is enough, since others may have been deleted from the scene
		// meanwhile.
		return Boolean(scene) && [...staticMeshes, ...obstacleMeshes].some(({ id }) => findMesh(scene!, id));
	}

	private _show(): void {
		const { scene } = this.props.editor.layout.preview;
		this._disposeDebugNavMesh();
		// In another scene no picture is made, but the obstacles are still placed below, from
		// their stored transforms.
		const mesh = scene && this._isOwnScene() ? this.plugin?.createPicture(scene) : null;
		if (scene && mesh) {
			this._debugNavMesh = showOverlay(mesh, createOverlayMaterial(scene, "navmesh-debug-material", navMeshColor, 0.35));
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
		// Each obstacle leaves both the scene and the plugin. It has no overlay if it was placed
		// while another scene was open.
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
