import type { Camera, Engine, Node, PickingInfo, Scene, SelectionOutlineLayer, Sprite } from "korvale";
import type { ReactNode } from "react";
import type { LightCluster } from "../tools/light/cluster.ts";
import type { GizmoSnapPreferences } from "../tools/scene/gizmo.ts";
import type { GraphObject } from "./graph-object.ts";
import type { ConsoleProgress } from "./layout/console/progress.tsx";
import type { EditorCamera } from "./nodes/camera.ts";
import type { EditorState } from "./state.ts";

/**
 * What operations use of an editor window: its scene, the console, and a few methods of the panels. Operations take this as their
 * first argument, so that a test or a tool can easily stand in for a window. The component `Editor` implements it. Before you add
 * a member, check whether the operation could do without: otherwise every feature ends up on this one object.
 */
export interface EditorWindow {
	readonly layout: EditorPanels;
	readonly state: Readonly<EditorState>;
	readonly props: { readonly editedScenePath?: string };
	openProject(absolutePath: string): Promise<void>;
	setState<K extends keyof EditorState>(change: Pick<EditorState, K>, done?: () => void): void;
}

export interface EditorPanels {
	readonly preview: ViewportPanel;
	readonly console: ConsolePanel;
	readonly graph: SceneTreePanel;
	readonly inspector: InspectorPanel;
	readonly animations: AnimationPanel;
	forceUpdate(): void;
	/** Brings a panel to the front. */
	selectTab(id: string): void;
	removeLayoutTab(id: string): void;
}

export interface ViewportPanel {
	// Null before the start, and while the engine is being replaced.
	readonly engine?: Engine;
	readonly scene?: Scene;
	camera?: EditorCamera;
	readonly clusteredLightContainer?: LightCluster;
	readonly selectionOutlineLayer?: SelectionOutlineLayer;
	readonly gizmo: { readonly attachedObject: Node | Sprite | null; setAttachedObject(object: unknown): void };
	readonly icons?: { forceUpdate(): void };
	readonly previewCamera: Camera | null;
	/** What the last click hit, until the pointer moves again. */
	readonly lastPickingInfo?: PickingInfo | null;
	loadedScenePath: string | null;
	readonly state: { readonly gizmoSnap: GizmoSnapPreferences };
	setState(change: { playEnabled: boolean; playDisabledReason: string }): void;
	setRenderScene(render: boolean): void;
	forceUpdate(): void;
	updateGizmoSnapPreferences(preferences: GizmoSnapPreferences): void;
	/** Gives the window a new engine with an empty scene. */
	reset(): Promise<void>;
	focusObject(object?: unknown): void;
	switchToCamera(camera: Camera): void;
	setCameraPreviewActive(camera: Camera | null): void;
}

export interface ConsolePanel {
	log(message: ReactNode): void;
	warn(message: ReactNode): void;
	error(message: ReactNode): void;
	progress(message: ReactNode): Promise<ConsoleProgress>;
}

export interface SceneTreePanel {
	/** How far it is scrolled, in pixels. */
	scrollTop: number;
	refresh(): Promise<void>;
	getSelectedNodes(): { readonly nodeData: GraphObject }[];
	isNodeSelected(object: GraphObject): boolean;
	setSelectedNode(object: GraphObject, options?: { stays?: boolean }): void;
	addToSelectedNodes(object: GraphObject, options?: { stays?: boolean }): void;
}

export interface InspectorPanel {
	/** How far its fields are scrolled, in pixels. */
	scrollTop: number;
	readonly state: { readonly editedObject: unknown };
	readonly isInUse: boolean;
	setEditedObject(object: unknown): void;
	showTab(tab: "entity" | "decal"): void;
	refresh(): void;
}

export interface AnimationPanel {
	readonly state: { readonly animatable: object | null };
	setEditedObject(object: unknown): void;
	refresh(): void;
}
