import type { AbstractMesh, Node, Scene, Vector3 } from "korvale";
import { listShown } from "../../../../../tools/scene/contents.ts";
import { isPickable } from "../../picking.ts";
import { computeMagnetismAnchors } from "./anchors.ts";

export interface Neighbour {
	center: Vector3;
	/** Of the box around it, in the world. */
	diagonal: number;
	getAnchors(): readonly Vector3[];
}

/** The meshes to which another one can snap. They don't move during a drag, so they are only measured once. */
export class Neighbours {
	private readonly _meshes: AbstractMesh[];
	/** Six numbers for each box in a single array, since thousands are checked in each step of a drag. */
	private readonly _boxes: Float64Array;
	private readonly _anchors = new Map<AbstractMesh, Vector3[]>();

	constructor(scene: Scene, dragged: Node) {
		this._meshes = listShown(scene, "meshes").filter(
			(mesh) =>
				mesh !== dragged &&
				isPickable(mesh) &&
				mesh.getTotalVertices() > 0 &&
				!mesh.isDescendantOf(dragged) &&
				!dragged.isDescendantOf(mesh),
		);
		this._boxes = new Float64Array(this._meshes.length * 6);
		for (const [index, mesh] of this._meshes.entries()) {
			const { minimumWorld, maximumWorld } = mesh.getBoundingInfo().boundingBox;
			this._boxes.set([...minimumWorld.asArray(), ...maximumWorld.asArray()], index * 6);
		}
	}

	/** Those whose box comes nearer than `distance` to that one, in the order of the scene. */
	findNear(minimum: Vector3, maximum: Vector3, distance: number): Neighbour[] {
		const near: Neighbour[] = [];
		const boxes = this._boxes;
		const [left, bottom, front] = [minimum.x - distance, minimum.y - distance, minimum.z - distance];
		const [right, top, back] = [maximum.x + distance, maximum.y + distance, maximum.z + distance];
		for (let index = 0, at = 0; index < this._meshes.length; index++, at += 6) {
			const isNear =
				left <= boxes[at + 3]! &&
				right >= boxes[at]! &&
				bottom <= boxes[at + 4]! &&
				top >= boxes[at + 1]! &&
				front <= boxes[at + 5]! &&
				back >= boxes[at + 2]!;
			if (isNear) {
				near.push(this._describe(this._meshes[index]!));
			}
		}
		return near;
	}

	private _describe(mesh: AbstractMesh): Neighbour {
		const { centerWorld, minimumWorld, maximumWorld } = mesh.getBoundingInfo().boundingBox;
		return {
			center: centerWorld,
			diagonal: maximumWorld.subtract(minimumWorld).length(),
			getAnchors: () => {
				const anchors = this._anchors.get(mesh) ?? computeMagnetismAnchors(mesh);
				this._anchors.set(mesh, anchors);
				return anchors;
			},
		};
	}
}
