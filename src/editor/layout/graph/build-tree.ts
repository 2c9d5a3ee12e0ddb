import { type AbstractMesh, type ClusteredLightContainer, type Node, type Scene, Tools } from "korvale";
import {
	isAbstractMesh,
	isAnyTransformNode,
	isCamera,
	isClusteredLightContainer,
	isCollisionInstancedMesh,
	isCollisionMesh,
	isEditorCamera,
	isInstancedMesh,
	isLight,
	isMesh,
} from "../../../tools/guards/nodes.ts";
import { isSceneLinkNode } from "../../../tools/guards/scene.ts";
import { isNodeVisibleInGraph } from "../../../tools/node/metadata.ts";
import { forEachRow, type GraphObject, type GraphTreeNode, sceneRowId, skeletonsRowId } from "./tree-node.ts";

export interface GraphFilters {
	search: string;
	showOnlyLights: boolean;
	showOnlyDecals: boolean;
	showOnlyScriptAttached: boolean;
	hideInstancedMeshes: boolean;
}

interface BuildContext {
	filters: GraphFilters;
	search: string;
	/** The objects that are in the scene's lists: removed ones keep their parent, but get no row. */
	present: Set<unknown>;
	previous: Map<string | number, GraphTreeNode>;
}

/** All rows for a scene. Selection and expansion come from the rows before, by id. */
export function buildTree(
	scene: Scene,
	container: ClusteredLightContainer | undefined,
	filters: GraphFilters,
	previousRows: readonly GraphTreeNode[],
): GraphTreeNode[] {
	const previous = new Map<string | number, GraphTreeNode>();
	forEachRow(previousRows, (row) => previous.set(row.id, row));
	const context: BuildContext = {
		filters,
		search: filters.search.toLowerCase(),
		present: new Set<unknown>([...scene.meshes, ...scene.transformNodes, ...scene.cameras, ...scene.lights, ...(container?.lights ?? [])]),
		previous,
	};

	const rows = buildSceneRows(scene, container, context);
	const skeletons = buildSkeletonsRow(scene, context);
	return [createRow(sceneRowId, scene, context, "Scene"), ...(skeletons ? [skeletons] : []), ...rows];
}

function buildSceneRows(scene: Scene, container: ClusteredLightContainer | undefined, context: BuildContext): GraphTreeNode[] {
	const { showOnlyLights, showOnlyDecals, showOnlyScriptAttached } = context.filters;
	if (!showOnlyLights && !showOnlyDecals && !showOnlyScriptAttached) {
		return scene.rootNodes.filter((node) => !isEditorCamera(node)).flatMap((node) => buildNodeRow(node, context, false) ?? []);
	}
	// Flat: an object that fits several filters stands once for each.
	const nodes: Node[] = [];
	if (showOnlyLights) {
		nodes.push(...scene.lights, ...(container?.lights ?? []));
	}
	if (showOnlyDecals) {
		nodes.push(...scene.meshes.filter((mesh) => mesh.metadata?.["decal"]));
	}
	if (showOnlyScriptAttached) {
		const all: Node[] = [...scene.transformNodes, ...scene.meshes, ...scene.lights, ...scene.cameras];
		nodes.push(...all.filter((node) => node.metadata?.["scripts"]?.length > 0));
	}
	return nodes.flatMap((node) => buildNodeRow(node, context, true) ?? []);
}

function buildNodeRow(node: Node, context: BuildContext, flat: boolean): GraphTreeNode | null {
	if (isHidden(node, context)) {
		return null;
	}
	// A row needs an id of its own; objects of old files may lack one.
	node.id ||= Tools.RandomId();

	const row = createRow(node.id, node, context);
	if (!flat && !isSceneLinkNode(node)) {
		const children = node.getChildren().flatMap((child) => buildNodeRow(child, context, false) ?? []);
		if (isClusteredLightContainer(node)) {
			children.push(...node.lights.flatMap((light) => buildNodeRow(light, context, false) ?? []));
		}
		if (children.length > 0) {
			row.childNodes = children;
			row.hasCaret = true;
		}
	}
	return row.childNodes || matchesSearch(node, context) ? row : null;
}

function isHidden(node: Node, { filters, present }: BuildContext): boolean {
	if (isMesh(node) && (node._masterMesh || !isNodeVisibleInGraph(node))) {
		return true;
	}
	if (isCollisionMesh(node) || isCollisionInstancedMesh(node) || (filters.hideInstancedMeshes && isInstancedMesh(node))) {
		return true;
	}
	if ((isAnyTransformNode(node) || isAbstractMesh(node) || isCamera(node) || isLight(node)) && !present.has(node)) {
		return true;
	}
	if (isClusteredLightContainer(node) && (filters.showOnlyLights || filters.showOnlyDecals)) {
		return true;
	}
	return Boolean((node as AbstractMesh).reservedDataStore?.["hidden"]);
}

function buildSkeletonsRow(scene: Scene, context: BuildContext): GraphTreeNode | null {
	if (scene.skeletons.length === 0) {
		return null;
	}
	const row = createRow(skeletonsRowId, scene, context, "Skeletons");
	const skeletons = scene.skeletons.filter((skeleton) => matchesSearch(skeleton, context));
	if (skeletons.length > 0) {
		row.childNodes = skeletons.map((skeleton) => createRow(skeleton.id, skeleton, context));
		row.hasCaret = true;
	}
	return row;
}

function matchesSearch(object: { name: string }, { search }: BuildContext): boolean {
	return !search || (object.name ?? "").toLowerCase().includes(search);
}

function createRow(id: string | number, nodeData: GraphObject, { previous }: BuildContext, caption?: string): GraphTreeNode {
	const old = previous.get(id);
	return {
		id,
		nodeData,
		...(caption ? { caption } : {}),
		isSelected: old?.isSelected ?? false,
		isExpanded: old?.isExpanded ?? false,
		hasCaret: false,
	};
}
