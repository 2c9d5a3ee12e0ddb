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
	/** Restricts it to context menus, and there to these parents; undefined is the root of the scene. */
	offeredBelow?(parent: Node | undefined): boolean;
	/** It can be added to the container of clustered lights. Nothing else can. */
	isForCluster?: true;
	/** The new object hangs under `parent`, if there is one. The caller records the undo step. */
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
	/** The row stays when a search finds nothing in the group. */
	isSteady?: true;
}

/** Everything that is special about one kind of object, and nothing else. Whatever a kind leaves out works as it does for all others. */
export interface ObjectKind<T extends object = object> {
	/** The results of `getClassName()` that belong to this kind. A subclass with a name of its own isn't included. */
	classNames: readonly string[];
	/** For nodes: families are moved, removed, focused and searched in the same way. */
	family?: NodeFamily;
	/** All of them in a scene, including those of linked scenes. Nodes are found by their class, when left out. */
	list?(scene: Scene): readonly T[];
	/** The commands that add one. */
	add?: readonly AddCommand[];
	/** The submenu for these commands in context menus, when there are many. */
	addMenu?: string;
	/** How a scene folder stores them. */
	file?: SceneFileKind<T>;
	/** Adds what games need to the record that the engine writes. */
	completeForGame?(object: T, record: PlainRecord): void;
	/**
	 * Clones the object next to its source, with everything below it. When left out, nodes are cloned by their own `clone`, and other
	 * objects can't be copied.
	 */
	clone?(object: T, name: string, options: CloneNodeOptions): T | null;
	/** Adds what the engine's own `clone` leaves out; also called for clones of children. */
	completeClone?(source: T, clone: T): void;
	/** What pasting adds instead of a clone, without children: for a mesh, an instance. Null: it can't be pasted. */
	copy?(object: T): object | null;
	/** Its icon in the scene tree. Kinds without one aren't shown there. */
	icon?: LucideIcon;
	/** CSS classes of the icon. */
	look?: string;
	/** The tree collects all of them in one row above the nodes. */
	group?: RowGroup;
	/** There is exactly one in each scene, which can't be copied or removed. */
	isOnly?: true;
	/** Part of the editor itself: never written to saved scenes, games and exported files. */
	isEquipment?: true;
	/** They are identified by their `uniqueId`, not by their `id`. */
	isNumbered?: true;
	/** For objects that aren't nodes, but belong to one: the tree shows them below it, and they can only be pasted onto such a node. */
	owner?: OwnerLink;
	/** The array that holds the object, for kinds that aren't in one of the scene's lists. */
	getHolder?(object: T): object[];
	/** Other objects that are removed and restored together with this one. */
	getCompanions?(object: T, scene: Scene): readonly object[];
	/** What a node holds besides its children. The tree shows these objects below it. */
	getHeld?(object: T): readonly object[];
	/** They show another scene below them, which can't be copied with them. */
	isClosed?: true;
	/** Its icon in the viewport, for objects that have no visible shape to click on. */
	viewportIcon?: ComponentType;
	/** Which of them have that icon; all, when left out. */
	hasViewportIcon?(object: T): boolean;
	/** What the viewport frames when the user focuses one; the whole mesh or the position, when left out. */
	getFocus?(object: T, camera: Camera): Focus;
}
