import { type Node, type PlainRecord, type Scene, Tools } from "korvale";
import { getKind, kinds } from "../../../kinds/index.ts";
import { isCollisionMesh, isNode } from "../../../tools/guards/nodes.ts";
import type { LightCluster } from "../../../tools/light/cluster.ts";
import { getSiblings, isLinked, keepOwn, listOwn, listRootNodes } from "../../../tools/scene/contents.ts";
import { toSearched } from "../../../tools/to-searched.ts";
import type { GraphObject, NamedObject } from "../../graph-object.ts";
import { getNodeKind, type NodeKind } from "./node-kinds.ts";
import { forEachRow, GraphTreeNode, type RowId, sceneRowId } from "./tree-node.ts";

export interface GraphFilters {
	search: string;
	showOnlyLights: boolean;
	showOnlyDecals: boolean;
	showOnlyScriptAttached: boolean;
	hideInstancedMeshes: boolean;
}

/** The position of a node's row: its index among the children of another row, or at the top level. */
interface TreePosition {
	row: GraphTreeNode;
	parent: GraphTreeNode | null;
}

/** The rows of a scene with the current filters, and the state from which they were built. */
class MadeRows {
	groups: GraphTreeNode[] = [];
	roots: GraphTreeNode[] = [];
	readonly positions = new Map<unknown, TreePosition>();
	clusteredLights: readonly Node[] = [];
	/** Objects that aren't nodes, by the node that they belong to. */
	owned: ReadonlyMap<unknown, NamedObject[]> = new Map();
	/** The objects that belong to nodes, when the rows were built: the scene doesn't report changes of these. */
	readonly held = new Map<Node, readonly object[]>();
	/** Null: none were made yet. */
	changesRead: number | null = null;

	constructor(
		readonly scene: Scene | null,
		readonly filters: GraphFilters,
	) {}

	get all(): GraphTreeNode[] {
		return [...this.groups, ...this.roots];
	}

	isFor(scene: Scene, filters: GraphFilters): boolean {
		return scene === this.scene && filterNames.every((name) => filters[name] === this.filters[name]);
	}
}

/**
 * The rows of a scene. `update` runs after every edit, so the edit of one node must not take longer with ten thousand others:
 * usually, only the rows of the nodes that have changed are rebuilt.
 */
export class SceneTree {
	private _made = new MadeRows(null, everything);
	/** The rows of the whole scene, kept during a search. */
	private _whole = this._made;
	private readonly _expanded = new Set<RowId>();
	private _search = "";
	/** Matches stay visible for as long as the search lasts, even if they are renamed, and so does what is selected elsewhere. */
	private readonly _kept = new Set<unknown>();

	get rows(): GraphTreeNode[] {
		return this._made.all;
	}

	/** Whether any object passes the search and the filters. */
	get hasFound(): boolean {
		let hasFound = false;
		forEachRow(this.rows, ({ caption, nodeData }) => {
			hasFound ||= caption === undefined && this._matches(nodeData as NamedObject); // the scene alone has no name, but a caption
		});
		return hasFound;
	}

	/** Whether the search has found this row itself, and not only something below it. */
	isFound({ caption, nodeData }: GraphTreeNode): boolean {
		return this._search === "" || (caption === undefined && this._isNamed(nodeData as NamedObject)); // the scene alone has no name, but a caption
	}

	/** Shows this object whatever the search and the filters are, until these change. */
	keep(object: GraphObject): void {
		this._kept.add(object);
		this._made.changesRead = null;
	}

	update(scene: Scene, container: LightCluster | undefined, filters: GraphFilters): void {
		const former = this._made;
		if (!former.isFor(scene, filters)) {
			if (this._kept.size > 0) {
				former.changesRead = null; // its rows may come back without what was kept
			}
			this._kept.clear();
		} else if (filters.search) {
			forEachRow(this.rows, ({ isSelected, nodeData }) => isSelected && this._kept.add(nodeData));
		}
		this._search = toSearched(filters.search);
		if (!former.isFor(scene, filters)) {
			this._made = this._whole.isFor(scene, filters) ? this._whole : new MadeRows(scene, filters);
		}
		const made = this._made;
		if (showsAll(filters) || scene !== this._whole.scene) {
			this._whole = made;
		}
		const clusteredLights = keepOwn(container?.lights ?? []);
		const owned = groupByOwner(scene);
		const moved = findMoved(made, clusteredLights, owned);
		Object.assign(made, { clusteredLights, owned, changesRead: scene._treeChanges.end });

		const replaced = [...made.groups, ...(moved ? moved.flatMap((node) => this._takeOutRow(node)) : made.roots)];
		made.groups = this._buildGroups(scene);
		const created = [...made.groups, ...(moved ? moved.flatMap((node) => this._putInRow(node)) : this._buildAll(scene))];
		if (made === former) {
			this._takeOverFlags(replaced, created);
		} else {
			this._takeOverFlags(former.all, made.all);
		}
	}

	/**
	 * The same object, or its replacement with the same id, stays selected and expanded. Objects that were removed, or hidden by
	 * a search, are still expanded when they come back.
	 */
	private _takeOverFlags(from: readonly GraphTreeNode[], to: readonly GraphTreeNode[]): void {
		const selected = new Set<RowId>();
		forEachRow(from, (row) => {
			if (row.isSelected) {
				selected.add(row.id);
			}
			if (row.isExpanded) {
				this._expanded.add(row.id);
			} else {
				this._expanded.delete(row.id);
			}
		});
		forEachRow(to, (row) => {
			row.isSelected = selected.has(row.id);
			row.isExpanded = this._expanded.has(row.id);
		});
	}

	private _takeOutRow(node: Node): GraphTreeNode[] {
		const position = this._made.positions.get(node);
		if (!position) {
			return [];
		}
		const { row, parent } = position;
		const list = parent?.childNodes ?? this._made.roots;
		list.splice(list.indexOf(row), 1);
		if (parent && list.length === 0) {
			parent.childNodes = undefined;
		}
		forEachRow([row], ({ nodeData }) => {
			this._made.positions.delete(nodeData);
			this._made.held.delete(nodeData as Node); // of others there is nothing
		});
		return [row];
	}

	private _putInRow(node: Node): GraphTreeNode[] {
		const parent = node.parent && this._made.positions.get(node.parent)?.row;
		// If the parent was moved as well, its children are included already.
		if ((node.parent && !parent) || this._made.positions.has(node)) {
			return [];
		}
		const rows: GraphTreeNode[] = [];
		this._addNode(rows, node, parent ?? null);
		if (rows.length === 0) {
			return rows;
		}
		const list = parent ? (parent.childNodes ??= []) : this._made.roots;
		list.splice(this._findIndex(node, parent ?? null, list), 0, ...rows);
		return rows;
	}

	/** Before the next sibling that has a row. */
	private _findIndex(node: Node, parent: GraphTreeNode | null, list: GraphTreeNode[]): number {
		const siblings = getSiblings(node);
		for (let index = siblings.indexOf(node) + 1; index < siblings.length; index++) {
			const next = this._made.positions.get(siblings[index]);
			if (next?.parent === parent) {
				return list.indexOf(next.row);
			}
		}
		// Nodes come before the parent's other objects.
		return list.findLastIndex(({ nodeData }) => this._made.positions.has(nodeData)) + 1;
	}

	private _buildAll(scene: Scene): GraphTreeNode[] {
		this._made.positions.clear();
		this._made.held.clear();
		this._made.roots = [];
		const isListFlat = isFlat(this._made.filters);
		for (const node of isListFlat ? this._listFiltered(scene) : listRootNodes(scene)) {
			this._addNode(this._made.roots, node, null, isListFlat);
		}
		return this._made.roots;
	}

	/** An object that matches several filters is listed once for each. */
	private _listFiltered(scene: Scene): Node[] {
		const { showOnlyLights, showOnlyDecals, showOnlyScriptAttached } = this._made.filters;
		const lights: Node[] = [...listOwn(scene, "lights"), ...this._made.clusteredLights];
		const meshes = listOwn(scene, "meshes");
		const all = [...listOwn(scene, "transformNodes"), ...meshes, ...lights, ...listOwn(scene, "cameras")];
		const found = [
			...(showOnlyLights ? lights : []),
			...(showOnlyDecals ? meshes.filter((mesh) => mesh.metadata?.decal) : []),
			...(showOnlyScriptAttached ? all.filter((node) => node.metadata?.scripts?.length > 0) : []),
		];
		return [...found, ...[...this._kept].filter(isNode).filter((node) => !found.includes(node))];
	}

	private _addNode(rows: GraphTreeNode[], node: Node, parent: GraphTreeNode | null, withoutChildren = false): void {
		const kind = getNodeKind(node);
		if (this._isHidden(node, kind)) {
			return;
		}
		// A row needs an id of its own; objects of old files may lack one.
		node.id ||= Tools.RandomId();
		const row = new GraphTreeNode(node);
		if (!withoutChildren) {
			this._addChildren(row, node, kind);
		}
		if (row.childNodes || this._matches(node)) {
			rows.push(row);
			this._made.positions.set(node, { row, parent });
		}
	}

	private _addChildren(row: GraphTreeNode, node: Node, kind: NodeKind): void {
		const rows: GraphTreeNode[] = [];
		for (const child of node._children) {
			this._addNode(rows, child, row);
		}
		if (this._made.owned.size > 0) {
			const owned = this._made.owned.get(node) ?? [];
			rows.push(...owned.filter((object) => this._matches(object)).map(createRow));
		}
		if (kind.getHeld) {
			const held = kind.getHeld(node) as readonly NamedObject[]; // all that has a row has a name
			this._made.held.set(node, held.slice());
			rows.push(...held.map(createRow));
		}
		if (kind.isContainer) {
			for (const light of this._made.clusteredLights) {
				this._addNode(rows, light, row);
			}
		}
		if (rows.length > 0) {
			row.childNodes = rows;
		}
	}

	private _isHidden(node: Node, kind: NodeKind): boolean {
		const { showOnlyLights, showOnlyDecals, hideInstancedMeshes } = this._made.filters;
		return (
			// Removed nodes can still be children of a parent.
			(kind.isNode && !node._isInScene && !this._made.clusteredLights.includes(node)) ||
			(kind.isMesh && (isLevelOfDetail(node) || Boolean(node.metadata?.notVisibleInGraph))) ||
			!kind.hasRow ||
			isLinked(node) ||
			(kind.isInstance &&
				((hideInstancedMeshes && !this._kept.has(node)) || isCollisionMesh((node as Node & { sourceMesh: Node }).sourceMesh))) ||
			(kind.isContainer && (showOnlyLights || showOnlyDecals)) ||
			Boolean(node.reservedDataStore?.hidden)
		);
	}

	private _matches(object: { name?: string }): boolean {
		return this._search === "" || this._kept.has(object) || this._isNamed(object);
	}

	private _isNamed({ name = "" }: { name?: string }): boolean {
		return toSearched(name).includes(this._search);
	}

	/** The fixed rows above those of the nodes. */
	private _buildGroups(scene: Scene): GraphTreeNode[] {
		const groups = [new GraphTreeNode(scene, sceneRowId, "Scene")];
		for (const { group, list } of kinds) {
			const objects = ((group && list?.(scene)) || []) as readonly NamedObject[]; // all that has a row has a name
			const own = keepOwn(objects);
			const found = own.filter((object) => this._matches(object));
			if (group && (found.length > 0 || (group.isSteady && own.length > 0))) {
				const row = new GraphTreeNode(scene, group.id, group.caption);
				row.childNodes = found.length > 0 ? found.map(createRow) : undefined;
				groups.push(row);
			}
		}
		return groups;
	}
}

/** The nodes that contain all changes since the rows were built; null if everything must be checked. */
function findMoved(made: MadeRows, clusteredLights: readonly Node[], owned: ReadonlyMap<unknown, NamedObject[]>): Node[] | null {
	// The scene doesn't report changes inside the light container. A light that also has a parent has two rows.
	const hasSameLights =
		clusteredLights.length === made.clusteredLights.length &&
		clusteredLights.every((light, index) => light === made.clusteredLights[index] && !light.parent && light._children.length === 0);
	if (made.changesRead === null || !showsAll(made.filters) || !hasSameLights) {
		return null;
	}
	const changed = made.scene!._treeChanges.since(made.changesRead);
	if (!changed || changed.some((node) => getNodeKind(node).isLight)) {
		return null;
	}
	const owners = [...new Set([...owned.keys(), ...made.owned.keys()])].filter((owner): owner is Node => made.positions.has(owner));
	return [
		...new Set([
			...changed,
			...owners.filter((owner) => !isSameList(owned.get(owner), made.owned.get(owner))),
			...[...made.held].filter(([node, held]) => !isSameList(getNodeKind(node).getHeld!(node), held)).map(([node]) => node), // they hold things
		]),
	];
}

const isSameList = (a: readonly object[] = [], b: readonly object[] = []) =>
	a.length === b.length && a.every((object, index) => object === b[index]);

const createRow = (object: NamedObject) => new GraphTreeNode(object, getKind(object)?.isNumbered && object.uniqueId);

const everything: GraphFilters = {
	search: "",
	showOnlyLights: false,
	showOnlyDecals: false,
	showOnlyScriptAttached: false,
	hideInstancedMeshes: false,
};

const filterNames = Object.keys(everything) as (keyof GraphFilters)[];

/** Whether there is neither a search nor a filter. */
const showsAll = (filters: GraphFilters) => !filters.search && !isFlat(filters);

function isFlat({ showOnlyLights, showOnlyDecals, showOnlyScriptAttached }: GraphFilters): boolean {
	return showOnlyLights || showOnlyDecals || showOnlyScriptAttached;
}

function isLevelOfDetail(mesh: Node & { _masterMesh?: Node | null }): boolean {
	return Boolean(mesh._masterMesh);
}

function groupByOwner(scene: Scene): Map<unknown, NamedObject[]> {
	const groups = new Map<unknown, NamedObject[]>();
	for (const { owner, list } of kinds) {
		const objects = ((owner && list?.(scene)) || []) as readonly (NamedObject & PlainRecord)[]; // all that has a row has a name
		for (const object of objects.filter(({ metadata }) => !metadata?.notVisibleInGraph)) {
			const node = object[owner!.property];
			groups.set(node, [...(groups.get(node) ?? []), object]);
		}
	}
	return groups;
}
