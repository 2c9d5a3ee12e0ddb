import type { Animatable, Animation } from "../animations/index.ts";
import type { Engine } from "../engine/index.ts";
import { Matrix } from "../maths/matrix.ts";
import type { AbstractMesh } from "../meshes/index.ts";
import { Observable } from "../misc/observable.ts";
import { CopyRecord, type PlainRecord } from "../misc/plainRecord.ts";
import { takeOut } from "../misc/takeOut.ts";
import { Tools } from "../misc/tools.ts";
import { NextUniqueId } from "../misc/uniqueId.ts";
import type { Clones } from "./clones.ts";
import type { ListName } from "./objectLists.ts";
import type { Scene } from "./scene.ts";
import { stopJoint } from "./sharedJoints.ts";
import { framePass, startPass, WorldMatrix } from "./worldMatrix.ts";

export interface AnimationRange {
	name: string;
	from: number;
	to: number;
}

/**
 * References from a node to others. They have a symbol as key, because the animation prompt, the agent tools and the serializers
 * iterate over a node's enumerable fields, and must not reach the whole scene from there.
 */
export const links = Symbol("links");

class NodeLinks {
	scene: Scene;
	parent: Node | null = null;
	children: Node[] = [];
	isEnabled = true;
	isDisposed = false;
	/** The node is in the scene's lists. */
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
	/** Left out when a whole scene is saved. */
	doNotSerialize = false;
	animations: Animation[] = [];
	animationRanges: AnimationRange[] = [];

	/** Set by parsers. The loader of a scene sets the parents when all nodes exist. */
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

	/** The scene's list for nodes of this class. */
	get _listName(): ListName | null {
		return null;
	}

	/** Called when the scene has added this node to its lists, or removed it. */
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

	// ── Hierarchy ──

	get parent(): Node | null {
		return this[links].parent;
	}

	/** The local values stay the same, so the node moves with its new parent. `TransformNode.setParent` keeps the world transform. */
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

	/** The list itself: to read it without a copy, or to move restored nodes to their old index. */
	get _children(): Node[] {
		return this[links].children;
	}

	/** False for nodes that were removed without being disposed, and for those in another object. */
	get _isInScene(): boolean {
		return this[links].isListed;
	}

	getChildren(filter?: (node: Node) => boolean, directOnly = true): Node[] {
		return this.getDescendants(directOnly, filter);
	}

	/** Parents come before their children. */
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

	/** Always matches the current values of this node and its ancestors. Returns the same object every time. */
	getWorldMatrix(): Matrix {
		this._refreshWorld(startPass());
		return this[links].world.matrix;
	}

	/** With `force`, also updates a frozen node. */
	computeWorldMatrix(force = false): Matrix {
		const { world } = this[links];
		const wasFrozen = world.isFrozen;
		world.isFrozen = wasFrozen && !force;
		const matrix = this.getWorldMatrix();
		world.isFrozen = wasFrozen;
		return matrix;
	}

	/** The world matrix of the last frame or `getWorldMatrix` call: changes since then aren't looked for. */
	get worldMatrix(): Matrix {
		return this._frameWorld.matrix;
	}

	/** Increases whenever `worldMatrix` has changed. */
	get worldVersion(): number {
		return this._frameWorld.version;
	}

	private get _frameWorld(): WorldMatrix {
		const { world } = this[links];
		if (world.pass < framePass) {
			this._refreshWorld(framePass);
		}
		return world;
	}

	/** Checks this node and its ancestors for changes, at most once for each `pass`. */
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

	/**
	 * Subclasses that know the inputs of their world matrix (see `WorldMatrix.isMadeOf`) can skip its computation if they are
	 * unchanged.
	 */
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

	/** Computes the world matrix from the node's current values and the parent's world matrix. */
	protected _composeWorld(result: Matrix, parentWorld: Matrix | null): void {
		this._composeLocal(result);
		if (parentWorld) {
			result.multiplyToRef(parentWorld, result);
		}
	}

	/** Computes the node's transform relative to its parent. */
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

	/** With `deleteFrames`, also removes the keys in the range. */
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

	/** Called on a clone of `source` when everything that is cloned together exists. */
	_joinClones(_source: Node, _clones: Clones): void {}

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
	 * Disposes this node and everything below it. With `doNotRecurse`, its children become roots. Materials and their textures
	 * are only disposed on request.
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
		// In reverse order, because removing from the end of a long list is fast.
		for (const child of own.children.slice().reverse()) {
			child.dispose(false, disposeMaterialAndTextures);
		}
		stopJoint(this);
		own.scene._forgetNode(this);
		this.parent = null;
		own.onDispose?.notify(this);
		own.onDispose?.clear();
	}
}

const identity = new Matrix();
