import type { Camera, Node, PlainRecord, Scene } from "korvale";
import type { LucideIcon } from "lucide-react";
import type { ComponentType } from "react";
import type { EditorWindow } from "../editor/editor-window.ts";
import type { Focus } from "../tools/camera/focus.ts";
import type { NodeFamily } from "../tools/guards/families.ts";
import type { SceneFileKind } from "./files/scene-file-kind.ts";

export interface CloneNodeOptions {
	/** Give each cloned mesh a material of its own. */
	cloneMaterial?: boolean;
	shareSkeleton?: boolean;
	shareGeometry?: boolean;
	/** True when absent. */
	cloneThinInstances?: boolean;
	doNotCloneChildren?: boolean;
}

/** A command of menus and palette that makes an object. */
export interface AddCommand<T extends object = object> {
	/** "add-box-mesh" */
	id: string;
	text: string;
	/** False: only menus show it. */
	palette?: false;
	/** Only context menus offer it, and only those of these parents; undefined is the root of the scene. */
	offeredBelow?(parent: Node | undefined): boolean;
	/** The container of clustered lights takes what this makes, and is offered nothing else. */
	isForCluster?: true;
	/** The object hangs under `parent`; without it, under nothing. Whoever calls this makes it a step of the history. */
	make(editor: EditorWindow, parent?: Node): T;
}

interface OwnerLink {
	/** The object's property that holds the node. */
	property: string;
	/** Which nodes it can be given to. */
	accepts(node: unknown): boolean;
}

interface RowGroup {
	id: string;
	caption: string;
	/** It stands there also when a search finds nothing in it. */
	isSteady?: true;
}

/** All that is peculiar to one kind of object, and no more. What a kind leaves out works as for all others. */
export interface ObjectKind<T extends object = object> {
	/** What its classes answer to `getClassName()`. A class with a name of its own is never taken for its base. */
	classNames: readonly string[];
	/** For nodes: those to which it belongs. Nodes of a family are moved, removed, focused and found alike. */
	family?: NodeFamily;
	/** All of them in a scene, with those that its links show. */
	list?(scene: Scene): readonly T[];
	/** What adds one. */
	add?: readonly AddCommand[];
	/** The submenu that these commands have in the context menus, when they are many. */
	addMenu?: string;
	/** How a scene folder stores them. */
	file?: SceneFileKind<T>;
	/** Adds to the engine's own record of one what its game must know beside that. */
	completeForGame?(object: T, record: PlainRecord): void;
	/** Makes a copy beside the object, with all below it. Without this, they can't be copied. */
	clone?(object: T, name: string, options: CloneNodeOptions): T | null;
	/** Gives a clone what the engine's own cloning leaves out; also one that came along with its parent. */
	completeClone?(source: T, clone: T): void;
	/** What pasting adds for one that was copied, without what is below it, if that is no clone. Null: it can't be pasted. */
	copy?(object: T): object | null;
	/** Its glyph in the scene tree. Kinds without one have no rows there. */
	icon?: LucideIcon;
	/** CSS classes of the glyph. */
	look?: string;
	/** Above the nodes, the tree has a row for all of them together. */
	group?: RowGroup;
	/** Each scene has just one, which is neither copied nor removed. */
	isOnly?: true;
	/** The editor's own equipment: saved scenes, games and exported files go without it. */
	isEquipment?: true;
	/** They are told apart by their `uniqueId`, not by their `id`. */
	isNumbered?: true;
	/** For what is no node itself, but stands below the row of one, and goes where that goes. It is only pasted onto such a node. */
	owner?: OwnerLink;
	/** The live list that holds one, for what stands in no list of the scene. */
	getHolder?(object: T): object[];
	/** What leaves the scene with one, and comes back with it. */
	getCompanions?(object: T, scene: Scene): readonly object[];
	/** What a node holds beside its children. These objects have rows below its own. */
	getHeld?(object: T): readonly object[];
	/** They show another scene below them, which can't be copied along. */
	isClosed?: true;
	/** Stands for them in the viewport, where there is nothing of them to see and to click on. */
	viewportIcon?: ComponentType;
	/** Only these of them have that icon; without this, all. */
	hasViewportIcon?(object: T): boolean;
	/** What the viewport frames when the user looks for one; without it, its position. */
	getFocus?(object: T, camera: Camera): Focus;
}
