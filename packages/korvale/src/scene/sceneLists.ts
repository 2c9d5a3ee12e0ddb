import { ChangeLog } from "../misc/changeLog.ts";
import { takeOut } from "../misc/takeOut.ts";
import type { AssetContainer } from "./assetContainer.ts";
import { links, Node } from "./node.ts";
import { defineMethods, type ListName, listNames, listRows, ObjectLists, type ObjectOf } from "./objectLists.ts";

const nodeLists = ["meshes", "transformNodes", "lights", "cameras"] as const;

/** `addMesh` and `removeMesh` for the row "Mesh", and so on. */
type Joining = {
	[K in ListName as `add${(typeof listRows)[K]["object"]}` | `remove${(typeof listRows)[K]["object"]}`]: (object: ObjectOf<K>) => void;
};

/** Not enumerable, like all references to nodes that aren't content. */
const treeChanges = Symbol("tree changes");

/**
 * The content of a scene. Each list keeps the order in which objects were added, and look-ups return the first match. Removing an
 * object doesn't dispose it: it keeps all its references, and can be added again.
 */
export class SceneLists extends (ObjectLists as new () => ObjectLists & Joining) {
	/** All nodes of the scene without a parent. */
	rootNodes: Node[] = [];

	private readonly [treeChanges] = new ChangeLog<Node>();

	/**
	 * Nodes that were added, removed, or have another parent or source. With this, a view of the hierarchy needn't check all
	 * other nodes.
	 */
	get _treeChanges(): ChangeLog<Node> {
		return this[treeChanges];
	}

	/** The containers that receive new objects instead of the scene; null: new objects aren't added anywhere. */
	private _collectors: (AssetContainer | null)[] = [];

	/** Until `resumeCollecting`, new objects are only added to `container`. Calls can be nested. */
	stopCollecting(container: AssetContainer | null = null): void {
		this._collectors.push(container);
	}

	resumeCollecting(): void {
		this._collectors.pop();
	}

	/** A node of the scene has got its first parent, or has lost its parent. */
	_rootChanged(node: Node): void {
		takeOut(this.rootNodes, node);
		if (!node.parent) {
			this.rootNodes.push(node);
		}
	}

	/** Removes a disposed node from the list that contains it. */
	_forgetNode(node: Node): void {
		if (node._listName) {
			this._leave(node._listName, node);
		}
	}

	/** Appends an object to a list, unless it is already there. */
	_join(name: ListName, object: object): void {
		if (object instanceof Node) {
			this._joinNode(name, object);
		} else {
			this._enter(name, object);
		}
	}

	_leave(name: ListName, object: object): void {
		// Objects that are removed while a file is read must not be added to the scene with the others.
		takeOut<object>(this._collectors.at(-1)?.[name] ?? [], object);
		if (takeOut<object>(this[name], object) && object instanceof Node) {
			if (!object.parent) {
				takeOut(this.rootNodes, object);
			}
			this._treeChanges.add(object);
			object._listedChanged(false);
			this._nodeLeft(object);
		}
	}

	/** Returns true when the object was added to the scene itself, and wasn't there before. */
	private _enter(name: ListName, object: object): boolean {
		const collector = this._collectors.at(-1);
		const lists = collector === undefined ? (this as ObjectLists) : collector;
		const list = lists?.[name] as object[] | undefined;
		if (!list || list.includes(object)) {
			return false;
		}
		list.push(object);
		return lists === this;
	}

	private _joinNode(name: ListName, node: Node): void {
		// It may have been disposed while only a container had it.
		if (node.isDisposed()) {
			return;
		}
		// The node itself knows whether it is in the list. Searching the list would make ten thousand additions slow.
		if (this._collectors.length === 0 && !node[links].isListed) {
			(this[name] as object[]).push(node);
		} else if (!this._enter(name, node)) {
			return;
		}
		if (!node.parent) {
			this.rootNodes.push(node);
		}
		this._treeChanges.add(node);
		node._listedChanged(true);
	}

	protected _nodeLeft(_node: Node): void {}

	private _lookedIn: readonly ObjectLists[] | null = null;

	/**
	 * Runs a parser that only finds the objects to which its record refers (parents, skeletons, materials, targets of animations)
	 * in these lists. Otherwise, it could find objects of another file, because the ids are the same if a scene is loaded twice.
	 */
	lookOnlyIn<T>(lists: readonly ObjectLists[], parse: () => T): T {
		const before = this._lookedIn;
		this._lookedIn = lists;
		try {
			return parse();
		} finally {
			this._lookedIn = before;
		}
	}

	/** Objects that are being collected come first: objects of a file refer to each other, not to others in the scene with the same ids. */
	override get _searched(): readonly ObjectLists[] {
		const lists = this._lookedIn ?? [this];
		const collector = this._collectors.at(-1);
		return collector && !lists.includes(collector) ? [collector, ...lists] : lists;
	}

	getNodeById(id: string): Node | null {
		return this._find(nodeLists, "id", id);
	}

	getNodeByName(name: string): Node | null {
		return this._find(nodeLists, "name", name);
	}

	getNodeByUniqueId(id: number): Node | null {
		return this._find(["transformNodes", "meshes", "lights", "cameras"], "uniqueId", id);
	}
}

for (const name of listNames) {
	const { object } = listRows[name];
	defineMethods(SceneLists.prototype, {
		[`add${object}`](this: SceneLists, added: object) {
			this._join(name, added);
		},
		[`remove${object}`](this: SceneLists, removed: object) {
			this._leave(name, removed);
		},
	});
}
