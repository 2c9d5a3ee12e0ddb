import { DataTexture, FloatType, RGBAFormat } from "three/webgpu";
import type { AbstractMesh, Skeleton } from "../../meshes/index.ts";
import { bindBones, bonesPerTextureRow } from "../surface/deformation.ts";

const floatsPerBone = 16;

/** The range of a skeleton's bones in the table. */
export interface Bones {
	readonly skeleton: Skeleton;
	readonly mesh: AbstractMesh;
	first: number;
	count: number;
	users: number;
	seenVersion: number;
}

/** The bones of all skeletons in one table, so that characters can be drawn together. */
export class BoneTable {
	private readonly all = new Map<Skeleton | AbstractMesh, Bones>();
	/** Gaps in the table, by their length. */
	private readonly free = new Map<number, number[]>();
	private count = 0;
	private numbers = new Float32Array(bonesPerTextureRow * floatsPerBone);
	private texture: DataTexture | null = null;
	private hasChanged = true;

	take(skeleton: Skeleton, mesh: AbstractMesh): Bones {
		// With a pose of its own a mesh has other matrices than the rest of the skeleton's meshes.
		const key = skeleton.needInitialSkinMatrix ? mesh : skeleton;
		let bones = this.all.get(key);
		if (bones?.skeleton !== skeleton) {
			bones = { skeleton, mesh, first: 0, count: 0, users: 0, seenVersion: -1 };
			this.all.set(key, bones);
		}
		bones.users++;
		this.write(bones);
		return bones;
	}

	giveBack(bones: Bones): void {
		if (--bones.users > 0) {
			return;
		}
		this.release(bones);
		for (const [key, other] of this.all) {
			if (other === bones) {
				this.all.delete(key);
			}
		}
	}

	get isEmpty(): boolean {
		return this.all.size === 0;
	}

	/** Takes over the present pose of all skeletons. Tells whether any has moved. */
	update(): boolean {
		let hasMoved = false;
		for (const bones of this.all.values()) {
			hasMoved = this.write(bones) || hasMoved;
		}
		return hasMoved;
	}

	private write(bones: Bones): boolean {
		const { skeleton, mesh } = bones;
		const isPosed = skeleton.needInitialSkinMatrix;
		if (bones.seenVersion === skeleton.version && skeleton.version > 0 && !isPosed) {
			return false;
		}
		const matrices = skeleton.getTransformMatrices(mesh);
		bones.seenVersion = skeleton.version;
		if (bones.count * floatsPerBone !== matrices.length) {
			this.release(bones);
			this.allocate(bones, matrices.length / floatsPerBone);
		} else if (isPosed && isSame(this.numbers, matrices, bones.first * floatsPerBone)) {
			return false;
		}
		this.numbers.set(matrices, bones.first * floatsPerBone);
		this.hasChanged = true;
		return true;
	}

	private allocate(bones: Bones, count: number): void {
		bones.count = count;
		const gap = this.free.get(count)?.pop();
		bones.first = gap ?? this.count;
		if (gap !== undefined) {
			return;
		}
		this.count += count;
		let length = this.numbers.length;
		while (length < this.count * floatsPerBone) {
			length *= 2;
		}
		if (length > this.numbers.length) {
			const larger = new Float32Array(length);
			larger.set(this.numbers);
			this.numbers = larger;
			this.texture?.dispose();
			this.texture = null;
		}
	}

	private release({ first, count }: Bones): void {
		if (count > 0) {
			const gaps = this.free.get(count) ?? [];
			gaps.push(first);
			this.free.set(count, gaps);
		}
	}

	/** Binds this table for what is drawn from now on. */
	bind(): void {
		if (!this.texture) {
			const width = bonesPerTextureRow * 4;
			this.texture = new DataTexture(this.numbers, width, this.numbers.length / 4 / width, RGBAFormat, FloatType);
			this.hasChanged = true;
		}
		if (this.hasChanged) {
			this.texture.needsUpdate = true;
			this.hasChanged = false;
		}
		bindBones(this.texture);
	}

	dispose(): void {
		this.texture?.dispose();
		this.texture = null;
	}
}

function isSame(numbers: Float32Array, wanted: Float32Array, at: number): boolean {
	for (let index = 0; index < wanted.length; index++) {
		if (numbers[at + index] !== wanted[index]) {
			return false;
		}
	}
	return true;
}
