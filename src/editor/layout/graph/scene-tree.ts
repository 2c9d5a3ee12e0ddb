import { type ClusteredLightContainer, type Node, type PlainRecord, type Scene, Tools } from "korvale";
import { getKind, kinds } from "../../../kinds/index.ts";
import { isCollisionMesh } from "../../../tools/guards/nodes.ts";
import { isLinked } from "../../../tools/scene/scene-link-node.ts";
import { getNodeKind, type NodeKind } from "./node-kinds.ts";
import { forEachRow, type GraphObject, GraphTreeNode, type NamedObject, type RowId, sceneRowId } from "./tree-node.ts";

export interface GraphFilters {
	search: string;
	showOnlyLights: boolean;
	showOnlyDecals: boolean;
	showOnlyScriptAttached: boolean;
	hideInstancedMeshes: boolean;
}

/** Where the row of a node stands: among the children of another row, or of none. */
interface Place {
	row: GraphTreeNode;
	parent: GraphTreeNode | null;
}

/**
 * The rows of a scene. `update` runs after every edit, so an edit of one node must not cost more among ten thousand
 * others: as a rule, only the rows of the nodes that moved are made anew.
 */
export class SceneTree {
	private _groups: GraphTreeNode[] = [];
	private _roots: GraphTreeNode[] = [];
	private readonly _places = new Map<unknown, Place>();

	private readonly _expanded = new Set<RowId>();

	// What the rows were made from.
	private _scene: Scene | null = null;
	private _filters: GraphFilters | null = null;
	private _search = "";
	/** What a search has found once stays while it lasts, under another name too. */
	private readonly _kept = new Set<unknown>();
	private _clusteredLights: readonly Node[] = [];
	/** Objects that aren't nodes, by the nodes below which they stand. */
	private _owned: ReadonlyMap<unknown, NamedObject[]> = new Map();
	private _changesRead = 0;
	/** What nodes held when their rows were made: it comes and goes without a word in the scene's changes. */
	private readonly _held = new Map<Node, readonly object[]>();

	get rows(): GraphTreeNode[] {
		return [...this._groups, ...this._roots];
	}

	/** The search shows this object too, until it looks for something else. */
	keep(object: GraphObject): void {
		this._kept.add(object);
	}

	update(scene: Scene, container: ClusteredLightContainer | undefined, filters: GraphFilters): void {
		if (scene !== this._scene || filters.search !== this._filters?.search) {
			this._kept.clear();
		} else if (filters.search) {
			forEachRow(this.rows, ({ isSelected, nodeData }) => isSelected && this._kept.add(nodeData));
		}
		const clusteredLights = (container?.lights ?? []).filter((light) => !isLinked(light));
		const owned = groupByOwner(scene);
		const moved = this._findMoved(scene, filters, clusteredLights, owned);
		this._scene = scene;
		this._filters = filters;
		this._search = filters.search.toLowerCase();
		this._clusteredLights = clusteredLights;
		this._owned = owned;
		this._changesRead = scene._treeChanges.end;

		const replaced = [...this._groups, ...(moved ? moved.flatMap((node) => this._takeOutRow(node)) : this._roots)];
		this._groups = this._buildGroups(scene);
		const created = [...this._groups, ...(moved ? moved.flatMap((node) => this._putInRow(node)) : this._buildAll(scene))];
		this._takeOverFlags(replaced, created);
	}

	/**
	 * The same object, or one that has come in its place with the same id, stays selected and expanded. What was removed,
	 * or left out by a search, is still expanded when it comes back.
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
		if (selected.size + this._expanded.size > 0) {
			forEachRow(to, (row) => {
				row.isSelected = selected.has(row.id);
				row.isExpanded = this._expanded.has(row.id);
			});
		}
	}

	/** The nodes to which all changes since the last update are confined; null when everything must be looked at. */
	private _findMoved(
		scene: Scene,
		filters: GraphFilters,
		clusteredLights: readonly Node[],
		owned: ReadonlyMap<unknown, NamedObject[]>,
	): Node[] | null {
		const isPlain = !filters.search && !isFlat(filters);
		// What the container holds is not told in the scene's changes, and has two rows when it hangs under a node as well.
		const hasSameLights =
			clusteredLights.length === this._clusteredLights.length &&
			clusteredLights.every((light, index) => light === this._clusteredLights[index] && !light.parent && light._children.length === 0);
		if (scene !== this._scene || filters !== this._filters || !isPlain || !hasSameLights) {
			return null;
		}
		const changed = scene._treeChanges.since(this._changesRead);
		if (!changed || changed.some((node) => getNodeKind(node).isLight)) {
			return null;
		}
		const owners = [...new Set([...owned.keys(), ...this._owned.keys()])].filter((owner): owner is Node => this._places.has(owner));
		return [
			...new Set([
				...changed,
				...owners.filter((owner) => !isSameList(owned.get(owner), this._owned.get(owner))),
				...[...this._held].filter(([node, held]) => !isSameList(getNodeKind(node).getHeld!(node), held)).map(([node]) => node), // they hold things
			]),
		];
	}

	private _takeOutRow(node: Node): GraphTreeNode[] {
		const place = this._places.get(node);
		if (!place) {
			return [];
		}
		const { row, parent } = place;
		const list = parent?.childNodes ?? this._roots;
		list.splice(list.indexOf(row), 1);
		if (parent && list.length === 0) {
			parent.childNodes = undefined;
		}
		forEachRow([row], ({ nodeData }) => {
			this._places.delete(nodeData);
			this._held.delete(nodeData as Node); // of others there is nothing
		});
		return [row];
	}

	private _putInRow(node: Node): GraphTreeNode[] {
		const parent = node.parent && this._places.get(node.parent)?.row;
		const isShown = !node.parent || (parent && !getNodeKind(node.parent).isClosed);
		// A parent that moved as well has brought its children along.
		if (!isShown || this._places.has(node)) {
			return [];
		}
		const rows: GraphTreeNode[] = [];
		this._addNode(rows, node, parent ?? null);
		if (rows.length === 0) {
			return rows;
		}
		const list = parent ? (parent.childNodes ??= []) : this._roots;
		list.splice(this._findIndex(node, parent ?? null, list), 0, ...rows);
		return rows;
	}

	/** Before the next sibling that has a row. */
	private _findIndex(node: Node, parent: GraphTreeNode | null, list: GraphTreeNode[]): number {
		const siblings = node.parent ? node.parent._children : node.getScene().rootNodes;
		for (let index = siblings.indexOf(node) + 1; index < siblings.length; index++) {
			const next = this._places.get(siblings[index]);
			if (next?.parent === parent) {
				return list.indexOf(next.row);
			}
		}
		// Nodes stand before what else the parent has.
		return list.findLastIndex(({ nodeData }) => this._places.has(nodeData)) + 1;
	}

	private _buildAll(scene: Scene): GraphTreeNode[] {
		this._places.clear();
		this._held.clear();
		this._roots = [];
		const isListFlat = isFlat(this._filters!); // set by now
		for (const node of isListFlat ? this._listFiltered(scene) : scene.rootNodes) {
			this._addNode(this._roots, node, null, isListFlat);
		}
		return this._roots;
	}

	/** An object that fits several filters stands once for each. */
	private _listFiltered(scene: Scene): Node[] {
		const { showOnlyLights, showOnlyDecals, showOnlyScriptAttached } = this._filters!;
		const all: Node[] = [...scene.transformNodes, ...scene.meshes, ...scene.lights, ...scene.cameras];
		return [
			...(showOnlyLights ? [...scene.lights, ...this._clusteredLights] : []),
			...(showOnlyDecals ? scene.meshes.filter((mesh) => mesh.metadata?.decal) : []),
			...(showOnlyScriptAttached ? all.filter((node) => node.metadata?.scripts?.length > 0) : []),
		];
	}

	private _addNode(rows: GraphTreeNode[], node: Node, parent: GraphTreeNode | null, withoutChildren = false): void {
		const kind = getNodeKind(node);
		if (this._isHidden(node, kind)) {
			return;
		}
		// A row needs an id of its own; objects of old files may lack one.
		node.id ||= Tools.RandomId();
		const row = new GraphTreeNode(node);
		if (!withoutChildren && !kind.isClosed) {
			this._addChildren(row, node, kind);
		}
		if (row.childNodes || this._matches(node)) {
			rows.push(row);
			this._places.set(node, { row, parent });
		}
	}

	private _addChildren(row: GraphTreeNode, node: Node, kind: NodeKind): void {
		const rows: GraphTreeNode[] = [];
		for (const child of node._children) {
			this._addNode(rows, child, row);
		}
		if (this._owned.size > 0) {
			const owned = this._owned.get(node) ?? [];
			rows.push(...owned.filter((object) => this._matches(object)).map(createRow));
		}
		if (kind.getHeld) {
			const held = kind.getHeld(node) as readonly NamedObject[]; // all that has a row has a name
			this._held.set(node, held.slice());
			rows.push(...held.map(createRow));
		}
		if (kind.isContainer) {
			for (const light of this._clusteredLights) {
				this._addNode(rows, light, row);
			}
		}
		if (rows.length > 0) {
			row.childNodes = rows;
		}
	}

	private _isHidden(node: Node, kind: NodeKind): boolean {
		const { showOnlyLights, showOnlyDecals, hideInstancedMeshes } = this._filters!;
		return (
			// Removed nodes can still hang under a parent.
			(kind.isNode && !node._isInScene && !this._clusteredLights.includes(node)) ||
			(kind.isMesh && (isLevelOfDetail(node) || Boolean(node.metadata?.notVisibleInGraph))) ||
			!kind.hasRow ||
			isLinked(node) ||
			(kind.isInstance && (hideInstancedMeshes || isCollisionMesh((node as Node & { sourceMesh: Node }).sourceMesh))) ||
			(kind.isContainer && (showOnlyLights || showOnlyDecals)) ||
			Boolean(node.reservedDataStore?.hidden)
		);
	}

	private _matches(object: { name?: string }): boolean {
		return this._search === "" || this._kept.has(object) || (object.name ?? "").toLowerCase().includes(this._search);
	}

	/** The rows above those of the nodes. */
	private _buildGroups(scene: Scene): GraphTreeNode[] {
		const groups = [new GraphTreeNode(scene, sceneRowId, "Scene")];
		for (const { group, list } of kinds) {
			const objects = ((group && list?.(scene)) || []) as readonly NamedObject[]; // all that has a row has a name
			const own = objects.filter((object) => !isLinked(object));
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

const isSameList = (a: readonly object[] = [], b: readonly object[] = []) =>
	a.length === b.length && a.every((object, index) => object === b[index]);

const createRow = (object: NamedObject) => new GraphTreeNode(object, getKind(object)?.isNumbered && object.uniqueId);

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
