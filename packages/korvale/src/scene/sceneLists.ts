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

/** Off the enumerable fields, like all links to nodes that aren't content. */
const treeChanges = Symbol("tree changes");

/**
 * What a scene holds. Each list keeps the order in which objects came, and look-ups give the first match in it.
 * Removing never disposes: the object keeps all its references and is whole again once it is added back.
 */
export class SceneLists extends (ObjectLists as new () => ObjectLists & Joining) {
	/** All nodes of the scene that hang under no other. */
	rootNodes: Node[] = [];

	private readonly [treeChanges] = new ChangeLog<Node>();

	/** The nodes that joined, left, or got another parent or master: who shows the tree need not look at all the others. */
	get _treeChanges(): ChangeLog<Node> {
		return this[treeChanges];
	}

	/** The containers that take new objects while collecting is stopped; null: nobody takes them. */
	private _collectors: (AssetContainer | null)[] = [];

	/** Until `resumeCollecting`, new objects join only `container`. Stops may be nested. */
	stopCollecting(container: AssetContainer | null = null): void {
		this._collectors.push(container);
	}

	resumeCollecting(): void {
		this._collectors.pop();
	}

	/** A node of the scene has got its first parent, or lost its last one. */
	_rootChanged(node: Node): void {
		takeOut(this.rootNodes, node);
		if (!node.parent) {
			this.rootNodes.push(node);
		}
	}

	/** Takes a node that ends out of whatever list has it. */
	_forgetNode(node: Node): void {
		if (node._listName) {
			this._leave(node._listName, node);
		}
	}

	/** Enters an object at the end of a list, unless it is there. */
	_join(name: ListName, object: object): void {
		if (object instanceof Node) {
			this._joinNode(name, object);
		} else {
			this._enter(name, object);
		}
	}

	_leave(name: ListName, object: object): void {
		// What leaves while a file is read must not come into the scene with the rest of it.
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

	/** True when the object has joined the scene itself, and was not there before. */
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
		// It may have been disposed while a container had it.
		if (node.isDisposed()) {
			return;
		}
		// The node knows whether it is here: searching the list would make ten thousand additions slow.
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
	 * Runs a parser that finds what its record refers to (parents, skeletons, materials, targets of animations) only in
	 * these lists. Without it, a record may get hold of another file's objects: those of a scene that was loaded twice
	 * have the same ids.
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

	/**
	 * What is being collected comes first: the objects of a file refer to each other, not to namesakes that the scene has
	 * already.
	 */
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
