/*
 * Turns a scene into the rows of the graph: the scene itself, skeletons, GUI textures, then the
 * nodes. Without a "show only" filter the nodes form a tree, built by `addNodeRow` and
 * `buildChildRows` calling each other; with one they become a flat list. Rows are made anew each
 * time, and a shared context carries the search, the particle systems by emitter and the earlier
 * rows, from which selection and expansion are taken over by id.
 */
import { type BaseTexture, type ClusteredLightContainer, type Node, type Scene, Tools } from "korvale";
import {
	isAbstractMesh,
	isClusteredLightContainer,
	isCollisionMesh,
	isEditorCamera,
	isInstancedMesh,
	isMesh,
	isNode,
} from "../../../tools/guards/nodes.ts";
import { isAnyParticleSystem } from "../../../tools/guards/particles.ts";
import { isSceneLinkNode } from "../../../tools/guards/scene.ts";
import { isSpriteManagerNode } from "../../../tools/guards/sprites.ts";
import { isAdvancedDynamicTexture } from "../../../tools/guards/texture.ts";
import { forEachRow, type GraphObject, type GraphTreeNode, guiRowId, type NamedObject, sceneRowId, skeletonsRowId } from "./tree-node.ts";

/**
 * Each "show only" filter switches from the tree to a flat list, and several add up. The search
 * and `hideInstancedMeshes` apply to both forms.
 */
export interface GraphFilters {
	search: string;
	showOnlyLights: boolean;
	showOnlyDecals: boolean;
	showOnlyScriptAttached: boolean;
	hideInstancedMeshes: boolean;
}

/** What the rows depend on beside the object itself. */
interface Context {
	filters: GraphFilters;
	/** In lower case. */
	search: string;
	/** These are in no list of the scene, and yet present. */
	clusteredLights: readonly Node[];
	/**
	 * By emitter, compared by identity.
	 */
	particleSystems: ReadonlyMap<unknown, NamedObject[]>;
	/** The selected and the expanded rows before: the new ones with the same ids take over from them. */
	previous: ReadonlyMap<string | number, GraphTreeNode>;
}

/**
 * All rows for a scene. This runs after every edit, however small, so each node must cost next to nothing: labels and
 * icons are made later, for the visible rows.
 */
export function buildTree(
	scene: Scene,
	container: ClusteredLightContainer | undefined,
	filters: GraphFilters,
	previousRows: readonly GraphTreeNode[],
): GraphTreeNode[] {
	const previous = new Map<string | number, GraphTreeNode>();
	// Rows that are neither selected nor expanded equal the defaults and needn't be kept. An
	// object without a row in `previousRows` starts unselected and collapsed.
	forEachRow(previousRows, (row) => {
		if (row.isSelected || row.isExpanded) {
			previous.set(row.id, row);
		}
	});
	const context: Context = {
		filters,
		search: filters.search.toLowerCase(),
		clusteredLights: container?.lights ?? [],
		particleSystems: groupByEmitter(scene),
		previous,
	};
	return [
		createRow(sceneRowId, scene, context, "Scene"),
		...buildSkeletonsRow(scene, context),
		...buildGuiRow(scene, context),
		...buildNodeRows(scene, container, context),
	];
}

/**
 * Grouped once per build, so that a mesh looks up its systems instead of searching the whole list.
 */
function groupByEmitter(scene: Scene): Map<unknown, NamedObject[]> {
	const groups = new Map<unknown, NamedObject[]>();
	for (const system of scene.particleSystems) {
		// The lists of the scene hold plain records; the guard tells that these are whole objects.
		if (isAnyParticleSystem(system) && !system.metadata?.notVisibleInGraph) {
			groups.set(system.emitter, [...(groups.get(system.emitter) ?? []), system as unknown as NamedObject]);
		}
	}
	return groups;
}

function buildNodeRows(scene: Scene, container: ClusteredLightContainer | undefined, context: Context): GraphTreeNode[] {
	const { showOnlyLights, showOnlyDecals, showOnlyScriptAttached } = context.filters;
	const rows: GraphTreeNode[] = [];
	if (!showOnlyLights && !showOnlyDecals && !showOnlyScriptAttached) {
		for (const node of scene.rootNodes) {
			if (!getKind(node).isEditorCamera) {
				addNodeRow(rows, node, context, false);
			}
		}
		return rows;
	}
	// Flat: an object that fits several filters stands once for each.
	const nodes: Node[] = [];
	if (showOnlyLights) {
		// The container's lights must be added by hand, since `scene.lights` doesn't have them.
		nodes.push(...scene.lights, ...(container?.lights ?? []));
	}
	if (showOnlyDecals) {
		nodes.push(...scene.meshes.filter((mesh) => mesh.metadata?.decal));
	}
	if (showOnlyScriptAttached) {
		const all: Node[] = [...scene.transformNodes, ...scene.meshes, ...scene.lights, ...scene.cameras];
		nodes.push(...all.filter((node) => node.metadata?.scripts?.length > 0));
	}
	for (const node of nodes) {
		addNodeRow(rows, node, context, true);
	}
	return rows;
}

/**
 * Adds the node's row, or nothing. A hidden node takes its whole subtree with it, whereas one that
 * merely fails the search stays as long as something below it has a row: searching for "lamp"
 * keeps "Room" if it holds "Lamp 1".
 */
function addNodeRow(rows: GraphTreeNode[], node: Node, context: Context, flat: boolean): void {
	const kind = getKind(node);
	if (isHidden(node, kind, context)) {
		return;
	}
	// A row needs an id of its own; objects of old files may lack one.
	node.id ||= Tools.RandomId();
	// The children come first, because whether this node stays depends on them. What hangs under a
	// scene link isn't listed.
	const childNodes = flat || kind.isSceneLink ? [] : buildChildRows(node, kind, context);
	if (childNodes.length === 0 && !matchesSearch(node, context)) {
		return;
	}
	const row = createRow(node.id, node, context);
	if (childNodes.length > 0) {
		row.childNodes = childNodes;
		row.hasCaret = true;
	}
	rows.push(row);
}

function buildChildRows(node: Node, kind: NodeKind, context: Context): GraphTreeNode[] {
	const rows: GraphTreeNode[] = [];
	for (const child of node._children) {
		addNodeRow(rows, child, context, false);
	}
	if (kind.isAbstractMesh && context.particleSystems.size > 0) {
		const systems = context.particleSystems.get(node) ?? [];
		rows.push(...systems.filter((system) => matchesSearch(system, context)).map((system) => createRow(system.id, system, context)));
	}
	if (kind.isSpriteManager) {
		const { spriteManager } = node as Node & { spriteManager?: { sprites: NamedObject[] } };
		rows.push(...(spriteManager?.sprites ?? []).map((sprite) => createRow(sprite.uniqueId, sprite, context)));
	}
	// These lights go through `addNodeRow` like ordinary children, so hiding and searching work
	// for them, too.
	if (kind.isContainer) {
		for (const light of context.clusteredLights) {
			addNodeRow(rows, light, context, false);
		}
	}
	return rows;
}

interface NodeKind {
	isNode: boolean;
	isMesh: boolean;
	isAbstractMesh: boolean;
	isInstance: boolean;
	isCollisionMesh: boolean;
	isEditorCamera: boolean;
	isSceneLink: boolean;
	isSpriteManager: boolean;
	isContainer: boolean;
}

/**
 * Kept for as long as the module lives and shared by all scenes. A guard that looked at more than
 * the class would give the first node's answer for all later ones of that name; checks of a single
 * node belong in `isHidden`.
 */
const kinds = new Map<string, NodeKind>();

/** Kinds are told by the class name alone, so each name is looked at once. */
function getKind(node: Node): NodeKind {
	const name = node.getClassName();
	let kind = kinds.get(name);
	if (!kind) {
		kind = {
			isNode: isNode(node),
			isMesh: isMesh(node),
			isAbstractMesh: isAbstractMesh(node),
			isInstance: isInstancedMesh(node),
			isCollisionMesh: isCollisionMesh(node),
			isEditorCamera: isEditorCamera(node),
			isSceneLink: isSceneLinkNode(node),
			isSpriteManager: isSpriteManagerNode(node),
			isContainer: isClusteredLightContainer(node),
		};
		kinds.set(name, kind);
	}
	return kind;
}

function isHidden(node: Node, kind: NodeKind, { filters, clusteredLights }: Context): boolean {
	// Removed nodes can still hang under a parent.
	if (kind.isNode && !node._isInScene && !clusteredLights.includes(node)) {
		return true;
	}
	if (kind.isMesh && (isLevelOfDetail(node) || node.metadata?.notVisibleInGraph)) {
		return true;
	}
	// An instance of a collision mesh has a class name of its own, so its source has to be asked.
	if (kind.isInstance && (filters.hideInstancedMeshes || isCollisionMesh((node as Node & { sourceMesh: Node }).sourceMesh))) {
		return true;
	}
	if (kind.isContainer && (filters.showOnlyLights || filters.showOnlyDecals)) {
		return true;
	}
	return kind.isCollisionMesh || Boolean(node.reservedDataStore?.hidden);
}

function isLevelOfDetail(mesh: Node & { _masterMesh?: Node | null }): boolean {
	return Boolean(mesh._masterMesh);
}

function buildSkeletonsRow(scene: Scene, context: Context): GraphTreeNode[] {
	if (scene.skeletons.length === 0) {
		return [];
	}
	const skeletons = scene.skeletons.filter((skeleton) => matchesSearch(skeleton, context));
	// Skeleton rows have nothing to expand; their selection is still taken over.
	const rows = skeletons.map((skeleton) => ({ ...createRow(skeleton.id, skeleton, context), isExpanded: false }));
	// The group stays even if the search leaves no skeleton, then without a caret. The "Gui" group
	// disappears when it is empty.
	return [createGroupRow(skeletonsRowId, scene, "Skeletons", rows, context)];
}

function buildGuiRow(scene: Scene, context: Context): GraphTreeNode[] {
	const textures: BaseTexture[] = scene.textures.filter((texture) => isAdvancedDynamicTexture(texture) && matchesSearch(texture, context));
	const rows = textures.map((texture) => createRow(texture.uniqueId, texture, context));
	return rows.length > 0 ? [createGroupRow(guiRowId, scene, "Gui", rows, context)] : [];
}

/**
 * A group has no object of its own and stands for the scene, so its id and caption tell it apart
 * from the scene's row.
 */
function createGroupRow(id: string, scene: Scene, caption: string, rows: GraphTreeNode[], context: Context): GraphTreeNode {
	const row = createRow(id, scene, context, caption);
	return rows.length > 0 ? { ...row, hasCaret: true, childNodes: rows } : row;
}

/**
 * Expects the search in lower case, as the context holds it, and lowers just the name: "lamp"
 * finds "Lamp_01". An object without a name matches only the empty search.
 */
function matchesSearch({ name }: { name?: string }, { search }: Context): boolean {
	return search === "" || (name ?? "").toLowerCase().includes(search);
}

function createRow(id: string | number, nodeData: GraphObject, { previous }: Context, caption?: string): GraphTreeNode {
	// The map tells numbers from strings, so an object must keep the same type of id between
	// builds, or its row loses its state.
	const old = previous.get(id);
	const row: GraphTreeNode = {
		id,
		nodeData,
		isSelected: old?.isSelected ?? false,
		isExpanded: old?.isExpanded ?? false,
		hasCaret: false,
	};
	if (caption !== undefined) {
		row.caption = caption;
	}
	return row;
}
