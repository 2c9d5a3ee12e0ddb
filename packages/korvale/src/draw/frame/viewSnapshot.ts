import type { BufferAttribute, BufferGeometry, InterleavedBufferAttribute, Material, Matrix4, Mesh, Object3D } from "three/webgpu";
import { DirtyRect } from "./dirtyRect.ts";

const whole = new Float64Array(1);
const halves = new Int32Array(whole.buffer);

/** All numbers that decide how a view looks. As long as they stay the same, the last frame still holds. */
export class ViewSnapshot {
	private readonly numbers: number[] = [];
	private count = 0;
	private isDifferent = true;
	/** Where something has moved since the view was drawn. Whole when more than that has changed. */
	readonly dirtyRect = new DirtyRect();

	begin(): void {
		this.count = 0;
		this.isDifferent = false;
	}

	add(number: number): void {
		if (this.numbers[this.count] !== number) {
			this.numbers[this.count] = number;
			this.isDifferent = true;
		}
		this.count++;
	}

	addAll(numbers: ArrayLike<number>, length = numbers.length): void {
		const { count, numbers: known } = this;
		for (let index = 0; index < length; index++) {
			if (known[count + index] !== numbers[index]) {
				known[count + index] = numbers[index]!;
				this.isDifferent = true;
			}
		}
		this.count += length;
	}

	/** Stands for all that was added so far: the same numbers give the same one. */
	get digest(): number {
		let digest = this.count;
		for (let index = 0; index < this.count; index++) {
			whole[0] = this.numbers[index]!;
			digest = Math.imul(Math.imul(digest, 31) + halves[0]!, 31) + halves[1]!;
		}
		return digest;
	}

	/** The number that was added at this index. */
	at(index: number): number | undefined {
		return this.numbers[index];
	}

	/** Returns whether anything has differed since the last call, and resets that. */
	takeDifference(): boolean {
		const { isDifferent } = this;
		this.isDifferent = false;
		return isDifferent;
	}

	/** For what changes from frame to frame. */
	markChanged(): void {
		this.isDifferent = true;
	}

	/** Tells whether anything differs from the last time. */
	end(): boolean {
		if (this.numbers.length !== this.count) {
			this.numbers.length = this.count;
			this.isDifferent = true;
		}
		return this.isDifferent;
	}

	/** Which objects are visible, with their transforms, geometries and materials. */
	addObject(object: Object3D): void {
		if (!object.visible) {
			return;
		}
		this.add(object.id);
		const { geometry, material } = object as Partial<Mesh>;
		if (geometry && material) {
			this.addMatrix(object.matrixWorld);
			this.addGeometry(geometry);
			for (const part of Array.isArray(material) ? material : [material]) {
				this.addMaterial(part);
			}
		}
		for (const child of object.children) {
			this.addObject(child);
		}
	}

	addMatrix({ elements }: Matrix4): void {
		this.addAll(elements);
	}

	private addMaterial({ id, version }: Material): void {
		this.add(id);
		this.add(version);
	}

	private addGeometry(geometry: BufferGeometry): void {
		const { id, attributes, index, drawRange } = geometry;
		this.add(id);
		this.add((geometry as { instanceCount?: number }).instanceCount ?? 1); // only instanced ones have it
		this.add(drawRange.start);
		this.add(drawRange.count);
		this.add(index?.version ?? -1);
		for (const name in attributes) {
			const attribute = attributes[name] as BufferAttribute | InterleavedBufferAttribute;
			this.add("data" in attribute ? attribute.data.version : attribute.version);
		}
	}
}
