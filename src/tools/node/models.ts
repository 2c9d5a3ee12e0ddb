import { type AbstractMesh, type Node, Vector3 } from "korvale";
import { isAbstractMesh, isAnyGaussianSplattingMesh, isAnyTransformNode } from "../guards/nodes.ts";
import { isNodeVisibleInGraph } from "./metadata.ts";

// Most models have a root without geometry, which in some formats isn't even a mesh. A user who selects the root means the whole model.

export const hasForm = (node: Node): node is AbstractMesh =>
	isAbstractMesh(node) && (node.getTotalVertices() > 0 || isAnyGaussianSplattingMesh(node));

/** All nodes below a node, as far as the tree shows them. */
const listParts = (node: Node): Node[] => node.getDescendants(false, isNodeVisibleInGraph);

export const listForms = (node: Node): AbstractMesh[] => listParts(node).filter(hasForm);

/** Where an edit needs a shape: the node itself, or the only mesh below a model's root. Null if there is none, or several. */
export function getForm(node: Node): AbstractMesh | null {
	const [first = null, ...others] = hasForm(node) ? [node] : listForms(node);
	return others.length > 0 ? null : first;
}

/** How many meshes a message lists. */
const maxNamed = 20;

/** For messages: what could have been meant in place of a model's root. */
export function nameForms(node: Node, describe = ({ name }: AbstractMesh) => `"${name}"`): string {
	const forms = listForms(node).map(describe);
	const others = forms.length > maxNamed ? ` and ${forms.length - maxNamed} more` : "";
	return `${forms.slice(0, maxNamed).join(", ")}${others}`;
}

/** How many nodes a copy of it has: one, or those of a whole model. */
export const countParts = (node: Node): number => (isModel(node) ? 1 + listParts(node).length : 1);

export const isModel = (node: Node): boolean =>
	(isAbstractMesh(node) || isAnyTransformNode(node)) && !hasForm(node) && listParts(node).length > 0;

/** The bounding box, in world space, of everything visible below a node. Null when nothing is. */
export function measureBelow(node: Node): { min: Vector3; max: Vector3 } | null {
	const boxes = listForms(node).map((mesh) => mesh.getHierarchyBoundingVectors(false));
	return boxes.length === 0
		? null
		: { min: boxes.map(({ min }) => min).reduce(Vector3.Minimize), max: boxes.map(({ max }) => max).reduce(Vector3.Maximize) };
}
