import { InstancedBufferGeometry, InstancedInterleavedBuffer, InterleavedBufferAttribute, type Sphere } from "three/webgpu";
import { placeAttributes } from "../surface/placement.ts";
import type { GeometryCopy } from "./geometryCopy.ts";

/** Numbers of one instance. */
export const placeSize = placeAttributes.length * 4;

/** A part of a geometry, and the places at which it is drawn. */
export class InstanceGeometry {
	readonly geometry = new InstancedBufferGeometry();
	private readonly copy: GeometryCopy;
	private readonly start: number;
	private readonly count: number;
	private buffer = new InstancedInterleavedBuffer(new Float32Array(placeSize), placeSize);
	private copyVersion = -1;

	constructor(copy: GeometryCopy, start: number, count: number, sphere: Sphere) {
		this.copy = copy;
		this.start = start;
		this.count = count;
		this.geometry.boundingSphere = sphere;
		this.geometry.instanceCount = 0;
		this.refresh();
	}

	/** `placeSize` numbers for each instance. */
	get places(): Float32Array {
		return this.buffer.array as Float32Array; // made here
	}

	/** Makes room for so many instances. */
	reserve(count: number): void {
		const { places } = this;
		if (count * placeSize <= places.length) {
			return;
		}
		const larger = new Float32Array(Math.max(count * placeSize, places.length * 2));
		larger.set(places);
		this.free();
		this.buffer = new InstancedInterleavedBuffer(larger, placeSize);
		this.copyVersion = -1;
		this.refresh();
	}

	/** Sends the places from `first` to `last` to the graphics card. */
	upload(first: number, last: number): void {
		this.buffer.clearUpdateRanges();
		this.buffer.addUpdateRange(first * placeSize, (last - first + 1) * placeSize);
		this.buffer.needsUpdate = true;
	}

	/** Takes over vertex data that has been replaced. Tells whether it was. */
	refresh(): boolean {
		const { copy, geometry } = this;
		if (this.copyVersion === copy.version) {
			return false;
		}
		this.copyVersion = copy.version;
		for (const name of Object.keys(geometry.attributes)) {
			geometry.deleteAttribute(name);
		}
		for (const [name, { attribute }] of copy.attributes) {
			geometry.setAttribute(name, attribute);
		}
		for (const [row, name] of placeAttributes.entries()) {
			geometry.setAttribute(name, new InterleavedBufferAttribute(this.buffer, 4, row * 4));
		}
		geometry.setIndex(copy.index);
		geometry.setDrawRange(this.start, this.count);
		return true;
	}

	/** Frees the places; the vertices are shared with others. */
	free(): void {
		const { geometry } = this;
		for (const name of Object.keys(geometry.attributes)) {
			if (!(placeAttributes as readonly string[]).includes(name)) {
				geometry.deleteAttribute(name);
			}
		}
		geometry.setIndex(null);
		geometry.dispose();
	}
}
