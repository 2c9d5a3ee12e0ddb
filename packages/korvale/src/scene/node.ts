import type { Animatable, Animation } from "../animations/index.ts";
import type { Engine } from "../engine/index.ts";
import { Matrix } from "../maths/matrix.ts";
import type { AbstractMesh } from "../meshes/index.ts";
import { Observable } from "../misc/observable.ts";
import { CopyRecord, type PlainRecord } from "../misc/plainRecord.ts";
import { takeOut } from "../misc/takeOut.ts";
import { Tools } from "../misc/tools.ts";
import { NextUniqueId } from "../misc/uniqueId.ts";
import type { ListName } from "./objectLists.ts";
import type { Scene } from "./scene.ts";
import { startPass, WorldMatrix } from "./worldMatrix.ts";

export interface AnimationRange {
	name: string;
	from: number;
	to: number;
}

/**
 * What ties a node to others. It stands under a symbol because the animation prompt, the agent tools and the
 * serializers walk a node's enumerable fields, and must not get from there to the whole scene.
 */
export const links = Symbol("links");

class NodeLinks {
	scene: Scene;
	parent: Node | null = null;
	children: Node[] = [];
	isEnabled = true;
	isDisposed = false;
	/** In the scene's lists. */
	isListed = false;
	onDispose: Observable<Node> | null = null;
	world = new WorldMatrix();

	constructor(scene: Scene) {
		this.scene = scene;
	}
}

const scratch = new Matrix();

export class Node {
	name: string;
	id: string;
	uniqueId: number;
	metadata: PlainRecord | null = null;
	reservedDataStore: PlainRecord | null = null;
	/** Left out of files that hold a whole scene. */
	doNotSerialize = false;
	animations: Animation[] = [];
	animationRanges: AnimationRange[] = [];

	/** Left by parsers; whoever loads a whole scene resolves them when all nodes are there. */
	_waitingParentId: string | number | null = null;
	_waitingParentInstanceIndex: string | null = null;
	_waitingParsedUniqueId: number | null = null;

	[links]: NodeLinks;

	constructor(name: string, scene: Scene) {
		this[links] = new NodeLinks(scene);
		this.name = name;
		this.id = Tools.RandomId();
		this.uniqueId = NextUniqueId();
		if (this._listName) {
			scene._join(this._listName, this);
		}
	}

	/** The list of a scene that nodes of this class stand in. */
	get _listName(): ListName | null {
		return null;
	}

	/** The scene has taken this node into its lists, or out of them. */
	_listedChanged(isListed: boolean): void {
		this[links].isListed = isListed;
	}

	getClassName(): string {
		return "Node";
	}

	getScene(): Scene {
		return this[links].scene;
	}

	getEngine(): Engine {
		return this[links].scene.getEngine();
	}

	isDisposed(): boolean {
		return this[links].isDisposed;
	}

	get onDisposeObservable(): Observable<Node> {
		this[links].onDispose ??= new Observable();
		return this[links].onDispose;
	}

	// ── The tree ──

	get parent(): Node | null {
		return this[links].parent;
	}

	/** The local values stay, so the node moves with its new parent; `TransformNode.setParent` keeps the world transform. */
	set parent(parent: Node | null) {
		const own = this[links];
		parent ??= null;
		if (parent === own.parent) {
			return;
		}
		if (parent && (parent === this || parent.isDescendantOf(this))) {
			throw new Error(`"${this.name}" can't become a child of "${parent.name}", which is below it.`);
		}
		if (own.parent) {
			takeOut(own.parent[links].children, this);
		}
		const wasRoot = own.parent === null;
		own.parent = parent;
		parent?.[links].children.push(this);
		own.scene._treeChanges.add(this);
		if (own.isListed && wasRoot !== (parent === null)) {
			own.scene._rootChanged(this);
		}
	}

	/** The live list, to look at without a copy, or to bring nodes that came back to the index where they were. */
	get _children(): Node[] {
		return this[links].children;
	}

	/** False for nodes that were removed without being disposed, and for those that another object holds. */
	get _isInScene(): boolean {
		return this[links].isListed;
	}

	getChildren(filter?: (node: Node) => boolean, directOnly = true): Node[] {
		return this.getDescendants(directOnly, filter);
	}

	/** Parents before their children. */
	getDescendants(directOnly = false, filter?: (node: Node) => boolean): Node[] {
		const found: Node[] = [];
		const collect = (node: Node) => {
			for (const child of node[links].children) {
				if (!filter || filter(child)) {
					found.push(child);
				}
				if (!directOnly) {
					collect(child);
				}
			}
		};
		collect(this);
		return found;
	}

	getChildMeshes(directOnly = false, filter?: (node: Node) => boolean): AbstractMesh[] {
		const isMesh = (node: Node) => "subMeshes" in node && (!filter || filter(node));
		return this.getDescendants(directOnly, isMesh) as AbstractMesh[]; // only meshes have sub-meshes
	}

	isDescendantOf(ancestor: Node): boolean {
		for (let node = this[links].parent; node; node = node[links].parent) {
			if (node === ancestor) {
				return true;
			}
		}
		return false;
	}

	isEnabled(checkAncestors = true): boolean {
		let node: Node | null = this;
		while (node) {
			const own: NodeLinks = node[links];
			if (!own.isEnabled) {
				return false;
			}
			node = checkAncestors ? own.parent : null;
		}
		return true;
	}

	setEnabled(value: boolean): void {
		this[links].isEnabled = value;
	}

	// ── World matrix ──

	/** Always up to date with the present values of this node and its ancestors. The same object every time. */
	getWorldMatrix(): Matrix {
		this._refreshWorld(startPass());
		return this[links].world.matrix;
	}

	/** With `force`, also for a frozen node. */
	computeWorldMatrix(force = false): Matrix {
		const { world } = this[links];
		const wasFrozen = world.isFrozen;
		world.isFrozen = wasFrozen && !force;
		const matrix = this.getWorldMatrix();
		world.isFrozen = wasFrozen;
		return matrix;
	}

	/** The world matrix as of the last render or `getWorldMatrix`, without looking whether anything has moved. */
	get worldMatrix(): Matrix {
		return this[links].world.matrix;
	}

	/** Counts up whenever `worldMatrix` has changed. */
	get worldVersion(): number {
		return this[links].world.version;
	}

	/** Looks whether this node or an ancestor has moved, at most once for each `pass`. */
	_refreshWorld(pass: number): void {
		const own = this[links];
		const world = own.world;
		if (world.pass === pass || world.isFrozen) {
			return;
		}
		world.pass = pass;
		const { parent } = own;
		let parentVersion = 0;
		if (parent !== null) {
			parent._refreshWorld(pass);
			parentVersion = parent[links].world.version;
		}
		if (!this._standsAsBefore(world, parent, parentVersion)) {
			this._composeWorld(scratch, parent?.[links].world.matrix ?? null);
			this._storeWorld(scratch);
		}
	}

	/** Lets kinds that know what their world matrix is made of (see `WorldMatrix.isMadeOf`) skip computing it anew each time. */
	protected _standsAsBefore(_world: WorldMatrix, _parent: Node | null, _parentVersion: number): boolean {
		return false;
	}

	protected _storeWorld(matrix: Matrix): void {
		const world = this[links].world;
		if (world.version === 0 || !world.matrix.equals(matrix)) {
			world.matrix.copyFrom(matrix);
			world.version++;
		}
	}

	/** Writes the world matrix from the node's present values and the parent's world matrix. */
	protected _composeWorld(result: Matrix, parentWorld: Matrix | null): void {
		this._composeLocal(result);
		if (parentWorld) {
			result.multiplyToRef(parentWorld, result);
		}
	}

	/** Writes the node's transform relative to its parent. */
	protected _composeLocal(result: Matrix): void {
		result.copyFrom(identity);
	}

	// ── Animation ranges ──

	getAnimationRanges(): AnimationRange[] {
		return this.animationRanges;
	}

	createAnimationRange(name: string, from: number, to: number): void {
		if (!this.animationRanges.some((range) => range.name === name)) {
			this.animationRanges.push({ name, from, to });
		}
	}

	/** With `deleteFrames`, the keys within the range go too. */
	deleteAnimationRange(name: string, deleteFrames = true): void {
		const index = this.animationRanges.findIndex((range) => range.name === name);
		const [range] = index < 0 ? [] : this.animationRanges.splice(index, 1);
		if (!range || !deleteFrames) {
			return;
		}
		for (const animation of this.animations ?? []) {
			animation.setKeys(animation.getKeys().filter((key) => key.frame < range.from || key.frame > range.to));
		}
	}

	beginAnimation(name: string, loop = false, speedRatio = 1): Animatable | null {
		const range = this.animationRanges.find((range) => range.name === name);
		return range ? this.getScene().beginAnimation(this, range.from, range.to, loop, speedRatio) : null;
	}

	// ── Files and the end ──

	serialize(record: PlainRecord = {}): PlainRecord {
		record.name = this.name;
		record.id = this.id;
		record.uniqueId = this.uniqueId;
		record.type = this.getClassName();
		if (this.parent) {
			record.parentId = this.parent.uniqueId;
		}
		record.isEnabled = this.isEnabled(false);
		if (this.metadata) {
			record.metadata = CopyRecord(this.metadata);
		}
		record.animations = (this.animations ?? []).map((animation) => animation.serialize());
		record.ranges = this.animationRanges.map((range) => ({ ...range }));
		return record;
	}

	/**
	 * Ends this node and all below it. With `doNotRecurse` the children live on as roots; materials and their
	 * textures only go when asked.
	 */
	dispose(doNotRecurse = false, disposeMaterialAndTextures = false): void {
		const own = this[links];
		if (own.isDisposed) {
			return;
		}
		own.isDisposed = true;
		if (doNotRecurse) {
			for (const child of own.children.slice()) {
				child.parent = null;
			}
		}
		// From the end, where taking out of a long list costs nothing.
		for (const child of own.children.slice().reverse()) {
			child.dispose(false, disposeMaterialAndTextures);
		}
		own.scene.stopAnimation(this);
		own.scene._forgetNode(this);
		this.parent = null;
		own.onDispose?.notify(this);
		own.onDispose?.clear();
	}
}

const identity = new Matrix();
