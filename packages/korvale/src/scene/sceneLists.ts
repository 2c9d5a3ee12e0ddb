import type { AnimationGroup } from "../animations/index.ts";
import type { Camera } from "../cameras/index.ts";
import type { Light } from "../lights/index.ts";
import type { Material, MultiMaterial } from "../materials/index.ts";
import type { AbstractMesh, Geometry, MorphTargetManager, Skeleton } from "../meshes/index.ts";
import { ChangeLog } from "../misc/changeLog.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { placeOf, takeOut } from "../misc/takeOut.ts";
import type { BaseTexture } from "../textures/index.ts";
import type { AssetContainer } from "./assetContainer.ts";
import { links, type Node } from "./node.ts";
import { ObjectLists } from "./objectLists.ts";
import type { TransformNode } from "./transformNode.ts";

type ListName = keyof ObjectLists;
type NodeListName = "meshes" | "transformNodes" | "lights" | "cameras";

interface Named {
	id?: string;
	uniqueId?: number;
	name?: string;
}

function firstWith<T extends Named, K extends keyof Named>(key: K, value: Named[K], ...lists: readonly T[][]): T | null {
	for (const list of lists) {
		const found = list.find((object) => object[key] === value);
		if (found) {
			return found;
		}
	}
	return null;
}

/** Off the enumerable fields, like all links to nodes that aren't content. */
const treeChanges = Symbol("tree changes");

/**
 * What a scene holds. Each list keeps the order in which objects came, and look-ups give the first match in it.
 * Removing never disposes: the object keeps all its references and is whole again once it is added back.
 */
export class SceneLists extends ObjectLists {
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

	/** Where new objects go at present. Parsers look here first for what a record refers to. */
	get _receivingLists(): ObjectLists {
		return this._collectors.at(-1) ?? this;
	}

	addMesh(mesh: AbstractMesh): void {
		this._addNode("meshes", mesh);
	}

	removeMesh(mesh: AbstractMesh): void {
		this._removeNode("meshes", mesh);
	}

	addTransformNode(node: TransformNode): void {
		this._addNode("transformNodes", node);
	}

	removeTransformNode(node: TransformNode): void {
		this._removeNode("transformNodes", node);
	}

	addLight(light: Light): void {
		this._addNode("lights", light);
	}

	removeLight(light: Light): void {
		this._removeNode("lights", light);
	}

	addCamera(camera: Camera): void {
		this._addNode("cameras", camera);
	}

	removeCamera(camera: Camera): void {
		this._removeNode("cameras", camera);
	}

	addMaterial(material: Material): void {
		this._add("materials", material);
	}

	removeMaterial(material: Material): void {
		this._remove("materials", material);
	}

	addMultiMaterial(material: MultiMaterial): void {
		this._add("multiMaterials", material);
	}

	removeMultiMaterial(material: MultiMaterial): void {
		this._remove("multiMaterials", material);
	}

	addTexture(texture: BaseTexture): void {
		this._add("textures", texture);
	}

	removeTexture(texture: BaseTexture): void {
		this._remove("textures", texture);
	}

	addGeometry(geometry: Geometry): void {
		this._add("geometries", geometry);
	}

	removeGeometry(geometry: Geometry): void {
		this._remove("geometries", geometry);
	}

	addSkeleton(skeleton: Skeleton): void {
		this._add("skeletons", skeleton);
	}

	removeSkeleton(skeleton: Skeleton): void {
		this._remove("skeletons", skeleton);
	}

	addMorphTargetManager(manager: MorphTargetManager): void {
		this._add("morphTargetManagers", manager);
	}

	removeMorphTargetManager(manager: MorphTargetManager): void {
		this._remove("morphTargetManagers", manager);
	}

	addAnimationGroup(group: AnimationGroup): void {
		this._add("animationGroups", group);
	}

	removeAnimationGroup(group: AnimationGroup): void {
		this._remove("animationGroups", group);
	}

	addParticleSystem(system: PlainRecord): void {
		this._add("particleSystems", system);
	}

	removeParticleSystem(system: PlainRecord): void {
		this._remove("particleSystems", system);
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
		for (const name of ["meshes", "transformNodes", "lights", "cameras"] as const) {
			if (placeOf(this[name] as Node[], node) >= 0) {
				this._removeNode(name, node);
				return;
			}
		}
	}

	/** True when the object has joined the scene itself, and was not there before. */
	private _add(name: ListName, object: object): boolean {
		const collector = this._collectors.at(-1);
		const lists = collector === undefined ? (this as ObjectLists) : collector;
		const list = lists?.[name] as object[] | undefined;
		if (!list || list.includes(object)) {
			return false;
		}
		list.push(object);
		return lists === this;
	}

	private _remove(name: ListName, object: object): boolean {
		// What leaves while a file is read must not come into the scene with the rest of it.
		takeOut<object>(this._collectors.at(-1)?.[name] ?? [], object);
		return takeOut<object>(this[name], object);
	}

	private _addNode(name: NodeListName, node: Node): void {
		// It may have been disposed while a container had it.
		if (node.isDisposed()) {
			return;
		}
		// The node knows whether it is here: searching the list would make ten thousand additions slow.
		if (this._collectors.length === 0 && !node[links].isListed) {
			(this[name] as Node[]).push(node);
		} else if (!this._add(name, node)) {
			return;
		}
		if (!node.parent) {
			this.rootNodes.push(node);
		}
		this._treeChanges.add(node);
		node._listedChanged(true);
	}

	private _removeNode(name: NodeListName, node: Node): void {
		if (!this._remove(name, node)) {
			return;
		}
		if (!node.parent) {
			takeOut(this.rootNodes, node);
		}
		this._treeChanges.add(node);
		node._listedChanged(false);
		this._nodeLeft(node);
	}

	protected _nodeLeft(_node: Node): void {}

	/**
	 * The lists to look through. What is being collected comes first: the objects of a file refer to each other, not to
	 * namesakes that the scene has already.
	 */
	private _present<K extends ListName>(...names: K[]): ObjectLists[K][] {
		const collector = this._collectors.at(-1);
		const own = names.map((name) => this[name] as ObjectLists[K]);
		return collector ? [...names.map((name) => collector[name]), ...own] : own;
	}

	getNodeById(id: string): Node | null {
		return firstWith<Node, "id">("id", id, ...this._present("meshes", "transformNodes", "lights", "cameras"));
	}

	getNodeByName(name: string): Node | null {
		return firstWith<Node, "name">("name", name, ...this._present("meshes", "transformNodes", "lights", "cameras"));
	}

	getNodeByUniqueId(id: number): Node | null {
		return firstWith<Node, "uniqueId">("uniqueId", id, ...this._present("transformNodes", "meshes", "lights", "cameras"));
	}

	getMeshById(id: string): AbstractMesh | null {
		return firstWith("id", id, ...this._present("meshes"));
	}

	getMeshByName(name: string): AbstractMesh | null {
		return firstWith("name", name, ...this._present("meshes"));
	}

	getMeshByUniqueId(id: number): AbstractMesh | null {
		return firstWith("uniqueId", id, ...this._present("meshes"));
	}

	getTransformNodeById(id: string): TransformNode | null {
		return firstWith("id", id, ...this._present("transformNodes"));
	}

	getCameraById(id: string): Camera | null {
		return firstWith("id", id, ...this._present("cameras"));
	}

	getLightById(id: string): Light | null {
		return firstWith("id", id, ...this._present("lights"));
	}

	getMaterialById(id: string): Material | null {
		return firstWith<Material, "id">("id", id, ...this._present("materials", "multiMaterials"));
	}

	getMaterialByName(name: string): Material | null {
		return firstWith<Material, "name">("name", name, ...this._present("materials", "multiMaterials"));
	}

	getMaterialByUniqueId(id: number): Material | null {
		return firstWith<Material, "uniqueId">("uniqueId", id, ...this._present("materials", "multiMaterials"));
	}

	getTextureByUniqueId(id: number): BaseTexture | null {
		return firstWith("uniqueId", id, ...this._present("textures"));
	}

	getGeometryById(id: string): Geometry | null {
		return firstWith("id", id, ...this._present("geometries"));
	}

	getSkeletonById(id: string): Skeleton | null {
		return firstWith("id", id, ...this._present("skeletons"));
	}

	getSkeletonByName(name: string): Skeleton | null {
		return firstWith("name", name, ...this._present("skeletons"));
	}

	getMorphTargetManagerByUniqueId(id: number): MorphTargetManager | null {
		return firstWith("uniqueId", id, ...this._present("morphTargetManagers"));
	}

	getAnimationGroupByName(name: string): AnimationGroup | null {
		return firstWith("name", name, ...this._present("animationGroups"));
	}

	getParticleSystemById(id: string): PlainRecord | null {
		return firstWith<PlainRecord, "id">("id", id, ...this._present("particleSystems"));
	}

	getParticleSystemByUniqueId(id: number): PlainRecord | null {
		return firstWith<PlainRecord, "uniqueId">("uniqueId", id, ...this._present("particleSystems"));
	}
}
