import { Matrix } from "korvale/maths";
import type { AssimpDocument, AssimpNode } from "./document.ts";
import { assimpMatrixToKorvale } from "./left-handed.ts";
import type { ConvertedNode } from "./model.ts";
import { readGeometry } from "./read-geometry.ts";

/**
 * A link of the chain that makes up a node's transform: the node itself, then the helper nodes above it, from the innermost to
 * the outermost.
 */
export interface ChainLink {
	name: string;
	matrix: Matrix;
}

export interface ReadNodes {
	nodes: ConvertedNode[];
	chains: ChainLink[][];
	/** If two nodes have the same name, references mean the last. */
	byName: Map<string, number>;
}

/** The converter splits transforms of .fbx files into several nodes. Only the innermost exists in the file. */
const isHelper = ({ name }: AssimpNode): boolean => name.includes("$AssimpFbx$");

export function readNodes({ rootnode, meshes = [] }: AssimpDocument): ReadNodes {
	const read: ReadNodes = { nodes: [], chains: [], byName: new Map() };
	const sources: AssimpNode[] = [];
	const joints = new Set(meshes.flatMap(({ bones }) => (bones ?? []).map(({ name }) => name)));
	// A skin is attached above its joints, so there must be a node above them.
	const top = joints.has(rootnode.name) ? { name: `${rootnode.name} Root`, children: [rootnode] } : rootnode;
	// An explicit stack instead of recursion: a chain of ten thousand nodes is valid.
	const open: { source: AssimpNode; parent: number; pending: ChainLink[] }[] = [{ source: top, parent: -1, pending: [] }];
	for (let next = open.pop(); next; next = open.pop()) {
		const { source, parent, pending } = next;
		const chain = [{ name: source.name, matrix: assimpMatrixToKorvale(source.transformation) }, ...pending];
		const isReal = !isHelper(source);
		if (isReal) {
			read.byName.set(source.name, read.nodes.length);
			const matrix = alignToAxes(joinChain(chain.map(({ matrix }) => matrix)));
			read.nodes.push({ name: source.name, parent, matrix: matrix.asArray(), geometry: null });
			read.chains.push(chain);
			sources.push(source);
		}
		const below = { parent: isReal ? read.nodes.length - 1 : parent, pending: isReal ? [] : chain };
		open.push(...(source.children ?? []).map((child) => ({ source: child, ...below })).reverse());
	}
	for (const [index, source] of sources.entries()) {
		const used = (source.meshes ?? []).flatMap((mesh) => meshes[mesh] ?? []);
		if (used.length > 0) {
			read.nodes[index]!.geometry = readGeometry(used, (name) => read.byName.get(name));
		}
	}
	return read;
}

export const joinChain = (matrices: readonly Matrix[]): Matrix =>
	matrices.reduce((product, matrix) => product.multiply(matrix), new Matrix());

/** The converter computes with seven digits. A quarter turn would come out as 90.00001 degrees, with a scaling of 100.00000000000134. */
function alignToAxes(matrix: Matrix): Matrix {
	const { m } = matrix;
	for (const row of [0, 4, 8]) {
		const noise = Math.hypot(m[row]!, m[row + 1]!, m[row + 2]!) * 1e-6;
		for (let at = row; at < row + 3; at++) {
			m[at] = Math.abs(m[at]!) < noise ? 0 : m[at]!;
		}
	}
	return matrix;
}
