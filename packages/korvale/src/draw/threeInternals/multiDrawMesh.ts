// Multi-draw: many draws with one call. three.js has this for its own batched meshes only, whose members have one instance
// each; what is drawn here passes for such a mesh, and on WebGL the call itself is ours.

import type { BufferGeometry, Material, Mesh, Object3D, WebGPURenderer } from "three/webgpu";
import { DrawList } from "../scene/drawList.ts";
import type { GroupData } from "../surface/surfaceMaterial.ts";
import { type BatchedMeshInternals, drawIdUniform, internalsOf } from "./internals.ts";

/** In place of the batch's own tables: ours come with each object, and all batches may share their shaders. */
const noTable = { uuid: "", version: 0 };

/** An object that draws a `DrawList`. */
export interface MultiDrawMesh extends Mesh<BufferGeometry, Material> {
	/** `depth`: of the farthest transparent member, by which three.js is to sort. */
	userData: GroupData & { depth?: number };
}

/** `type`: lines and points differ from meshes in nothing but their type. */
export function makeMultiDrawMesh(
	type: typeof Mesh,
	geometry: BufferGeometry,
	material: Material,
	data: Omit<GroupData, "list">,
): MultiDrawMesh {
	const drawn = new type(geometry, material) as unknown as MultiDrawMesh;
	const userData = { ...data, list: new DrawList() };
	drawn.userData = userData;
	drawn.matrixAutoUpdate = drawn.matrixWorldAutoUpdate = false;
	drawn.frustumCulled = false;
	const batch: BatchedMeshInternals = {
		isBatchedMesh: true,
		_matricesTexture: noTable,
		_indirectTexture: noTable,
		_colorsTexture: null,
		get _mergedDrawStarts() {
			return userData.list.starts;
		},
		get _mergedDrawCounts() {
			return userData.list.counts;
		},
		get _mergedDrawInstanceCounts() {
			return userData.list.instances;
		},
		get _mergedDrawCount() {
			return userData.list.rangeCount;
		},
		get _multiDrawBytesPerElement() {
			return userData.list.indexSize;
		},
	};
	return Object.defineProperties(drawn, Object.getOwnPropertyDescriptors(batch));
}

export function disposeMultiDrawMesh(drawn: MultiDrawMesh): void {
	drawn.removeFromParent();
	drawn.userData.list.dispose();
	// three.js drops what it keeps for an object when this event comes.
	(drawn as unknown as { dispatchEvent(event: { type: string }): void }).dispatchEvent({ type: "dispose" });
}

interface MultiDraw {
	multiDrawElementsInstancedWEBGL(
		mode: number,
		counts: Int32Array,
		countsAt: number,
		type: number,
		starts: Int32Array,
		startsAt: number,
		instances: Int32Array,
		instancesAt: number,
		drawCount: number,
	): void;
	multiDrawArraysInstancedWEBGL(
		mode: number,
		starts: Int32Array,
		startsAt: number,
		counts: Int32Array,
		countsAt: number,
		instances: Int32Array,
		instancesAt: number,
		drawCount: number,
	): void;
}

interface Sorted {
	object: Object3D | null;
	z: number | null;
}

/** three.js would sort by the position of the batch itself. */
function depthOf({ object, z }: Sorted): number {
	return (object as MultiDrawMesh | null)?.userData.depth ?? z!;
}

/** Patches the renderer so that it can draw lists. With WebGPU it can do so by itself. */
export function patchMultiDraw(renderer: WebGPURenderer): void {
	renderer.setTransparentSort(
		(a, b) => a.groupOrder! - b.groupOrder! || a.renderOrder! - b.renderOrder! || depthOf(b) - depthOf(a) || a.id! - b.id!,
	);
	const { backend } = internalsOf(renderer);
	const { gl } = backend;
	if (!gl) {
		return;
	}
	const multiDraw = backend.extensions.get("WEBGL_multi_draw") as MultiDraw | null;
	const drawOther = backend._draw;
	backend._draw = (object, buffers, first, count, instanceCount, program) => {
		const list = (object as Partial<MultiDrawMesh>).userData?.list;
		if (!list) {
			drawOther.call(backend, object, buffers, first, count, instanceCount, program);
			return;
		}
		const { starts, counts, instances, rangeCount, length } = list;
		const { mode, type, index, info } = buffers;
		if (multiDraw && rangeCount === 1) {
			// Costs the page a fraction, and the shader reads the same draw index.
			if (index !== 0 && instances[0] === 1) {
				gl.drawElements(mode, counts[0]!, type, starts[0]!);
			} else if (index !== 0) {
				gl.drawElementsInstanced(mode, counts[0]!, type, starts[0]!, instances[0]!);
			} else {
				gl.drawArraysInstanced(mode, starts[0]!, counts[0]!, instances[0]!);
			}
		} else if (multiDraw && index !== 0) {
			multiDraw.multiDrawElementsInstancedWEBGL(mode, counts, 0, type, starts, 0, instances, 0, rangeCount);
		} else if (multiDraw) {
			multiDraw.multiDrawArraysInstancedWEBGL(mode, starts, 0, counts, 0, instances, 0, rangeCount);
		} else {
			const location = gl.getUniformLocation(program, drawIdUniform);
			for (let range = 0; range < rangeCount; range++) {
				gl.uniform1ui(location, range);
				if (index !== 0) {
					gl.drawElementsInstanced(mode, counts[range]!, type, starts[range]!, instances[range]!);
				} else {
					gl.drawArraysInstanced(mode, starts[range]!, counts[range]!, instances[range]!);
				}
			}
		}
		info.update(object, rangeCount > 0 ? counts[0]! : 0, length);
	};
}
