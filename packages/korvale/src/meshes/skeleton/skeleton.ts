import { Animation } from "../../animations/animation.ts";
import type { Animatable, AnimationGroup } from "../../animations/index.ts";
import { Matrix, writeProduct } from "../../maths/matrix.ts";
import { isSameList } from "../../misc/isSameList.ts";
import { CopyRecord, type PlainRecord } from "../../misc/plainRecord.ts";
import { RegisterClass } from "../../misc/registries.ts";
import { NextUniqueId } from "../../misc/uniqueId.ts";
import type { Scene } from "../../scene/index.ts";
import { type AnimationRange, links } from "../../scene/node.ts";
import { startPass } from "../../scene/worldMatrix.ts";
import type { AbstractMesh } from "../abstractMesh.ts";
import type { InstancedMesh } from "../instancedMesh.ts";
import type { Mesh } from "../mesh.ts";
import { Bone } from "./bone.ts";
import { parseSkeleton, serializeSkeleton } from "./skeletonRecord.ts";

const inner = Symbol("skeleton");

interface SkeletonInner {
	scene: Scene;
	/** For each bone, 16 numbers: vertex in the bind pose → vertex in the present pose. */
	skin: Float32Array;
	/** For meshes with a pose matrix of their own. */
	posedSkins: WeakMap<AbstractMesh, { skin: Float32Array; version: number; pose: Matrix }>;
	/** Versions of the bones' matrices that `skin` was made of. */
	seen: Float64Array;
	/** The absolute inverse bind matrices of `fitted`, side by side: to fetch them from all over the memory takes longer than the sums. */
	inverseBinds: Float64Array;
	fitted: readonly Bone[];
	isBindChanged: boolean;
}

const product = new Matrix();

export class Skeleton {
	name: string;
	id: string;
	uniqueId = NextUniqueId();
	metadata: PlainRecord | null = null;
	doNotSerialize = false;
	/** The skin was fitted with the mesh's pose matrix applied. */
	needInitialSkinMatrix = false;
	bones: Bone[] = [];
	animationRanges: (AnimationRange | null)[] = [];
	/** Counts up whenever the skinning matrices change. */
	version = 0;

	[inner]: SkeletonInner;

	constructor(name: string, id: string, scene: Scene) {
		this.name = name;
		this.id = id;
		this[inner] = {
			scene,
			skin: new Float32Array(0),
			posedSkins: new WeakMap(),
			seen: new Float64Array(0),
			inverseBinds: new Float64Array(0),
			fitted: [],
			isBindChanged: true,
		};
		scene.addSkeleton(this);
	}

	getClassName(): string {
		return "Skeleton";
	}

	getScene(): Scene {
		return this[inner].scene;
	}

	// ── Pose ──

	returnToRest(): void {
		for (const bone of this.bones) {
			bone.returnToRest();
		}
	}

	/** Brings the absolute matrices of all bones up to date. */
	computeAbsoluteMatrices(_force = false): void {
		const pass = startPass();
		for (const bone of this.bones) {
			bone._refreshWorld(pass);
		}
	}

	_markBindChanged(): void {
		this[inner].isBindChanged = true;
	}

	/** Brings the skinning matrices up to date; the scene does it in each frame. */
	prepare(force = false): void {
		const own = this[inner];
		const { bones } = this;
		const isAllChanged = force || own.isBindChanged || !isSameList(bones, own.fitted);
		if (isAllChanged) {
			this._readBinds();
		}
		let hasChanged = isAllChanged;
		const pass = startPass();
		for (let index = 0; index < bones.length; index++) {
			const bone = bones[index]!;
			bone._refreshWorld(pass);
			const { world } = bone[links];
			if (isAllChanged || own.seen[index] !== world.version) {
				own.seen[index] = world.version;
				hasChanged = true;
				writeProduct(own.inverseBinds, index * 16, world.numbers, world.at, own.skin, index * 16);
			}
		}
		if (hasChanged) {
			this.version++;
		}
	}

	private _readBinds(): void {
		const own = this[inner];
		const count = this.bones.length;
		if (own.fitted.length !== count) {
			own.skin = new Float32Array(count * 16);
			own.seen = new Float64Array(count);
			own.inverseBinds = new Float64Array(count * 16);
		}
		own.fitted = this.bones.slice();
		for (const [index, bone] of own.fitted.entries()) {
			own.inverseBinds.set(bone.getAbsoluteInverseBindMatrix().m, index * 16);
		}
		own.isBindChanged = false;
	}

	/** 16 numbers a bone, as of the last `prepare`: they carry a vertex of the mesh to its position in the current pose. */
	getTransformMatrices(mesh: AbstractMesh): Float32Array {
		const own = this[inner];
		if (this.version === 0) {
			this.prepare();
		}
		if (!this.needInitialSkinMatrix) {
			return own.skin;
		}
		const fitted = (mesh.isAnInstance ? (mesh as InstancedMesh).sourceMesh : mesh) as Mesh; // all others are meshes of their own
		const pose = fitted.getPoseMatrix();
		let posed = own.posedSkins.get(mesh);
		if (!posed || posed.version !== this.version || !posed.pose.equals(pose)) {
			posed = { skin: own.skin.slice(), version: this.version, pose: pose.clone() };
			for (let at = 0; at < own.skin.length; at += 16) {
				posed.skin.set(Matrix.FromArray(own.skin, at).multiplyToRef(pose, product).m, at);
			}
			own.posedSkins.set(mesh, posed);
		}
		return posed.skin;
	}

	// ── Animation ranges, always found under their present names ──

	getAnimationRanges(): (AnimationRange | null)[] {
		return this.animationRanges;
	}

	getAnimationRange(name: string): AnimationRange | null {
		return this.animationRanges.find((range) => range?.name === name) ?? null;
	}

	createAnimationRange(name: string, from: number, to: number): void {
		if (!this.getAnimationRange(name)) {
			this.animationRanges.push({ name, from, to });
		}
	}

	/** With `deleteFrames`, the bones' keys within the range go too. */
	deleteAnimationRange(name: string, deleteFrames = true): void {
		const range = this.getAnimationRange(name);
		if (!range) {
			return;
		}
		this.animationRanges.splice(this.animationRanges.indexOf(range), 1);
		if (deleteFrames) {
			for (const animation of this.bones.flatMap((bone) => bone.animations ?? [])) {
				animation.setKeys(animation.getKeys().filter((key) => key.frame < range.from || key.frame > range.to));
			}
		}
	}

	/** Plays a range on all bones; null when there is none of that name. */
	beginAnimation(name: string, loop = false, speedRatio = 1, onEnd?: () => void): Animatable | null {
		const range = this.getAnimationRange(name);
		if (!range) {
			return null;
		}
		return this.getScene().beginAnimation(this, range.from, range.to, loop, speedRatio, onEnd);
	}

	/** The first group that moves a skeleton without animations of its own, as in imported models. */
	findAnimationGroup(): AnimationGroup | undefined {
		if (this.bones.some(({ animations }) => animations?.length)) {
			return undefined;
		}
		const moved = new Set<object | null>(this.bones.flatMap((bone) => [bone, bone.getTransformNode()]));
		return this.getScene().animationGroups.find(({ targetedAnimations }) => targetedAnimations.some(({ target }) => moved.has(target)));
	}

	/** What moves the bones, as animations of the skeleton with the same live keys: a single handle then drives them all. */
	get animations(): Animation[] {
		const tracks = this.findAnimationGroup()?.targetedAnimations ?? [];
		return this.bones.flatMap((bone, index) => {
			const listFor = (target: object | null) => tracks.filter((track) => track.target === target).map(({ animation }) => animation);
			return [
				...[...(bone.animations ?? []), ...listFor(bone)].map((animation) => withPath(animation, `bones.${index}`)),
				...listFor(bone.getTransformNode()).map((animation) => withPath(animation, `bones.${index}._joint`)),
			];
		});
	}

	// ── Copies and files ──

	clone(name: string, id = ""): Skeleton {
		const clone = new Skeleton(name, id || name, this.getScene());
		clone.needInitialSkinMatrix = this.needInitialSkinMatrix;
		clone.metadata = CopyRecord(this.metadata);
		clone.animationRanges = this.animationRanges.map((range) => range && { ...range });
		const copies = new Map<Bone, Bone>();
		for (const bone of this.bones) {
			// A parent may stand behind its child in the list, so parents are set when all are there.
			const copy = new Bone(bone.name, clone, null, bone.getLocalMatrix(), bone.getRestMatrix(), bone.getBindMatrix());
			copy.metadata = CopyRecord(bone.metadata);
			copy.animations = (bone.animations ?? []).map((animation) => animation.clone());
			copy.linkTransformNode(bone.getTransformNode());
			copies.set(bone, copy);
		}
		for (const [bone, copy] of copies) {
			copy.parent = copies.get(bone.getParent() as Bone) ?? null;
		}
		clone.updateBindMatrices();
		return clone;
	}

	/** Works out the absolute bind matrices again, from the topmost bones down. */
	updateBindMatrices(): void {
		for (const bone of this.bones) {
			if (!bone.getParent()) {
				bone.setBindMatrix(bone.getBindMatrix(), true, false);
			}
		}
	}

	/** Links joints that were made after the skeleton: a mesh can be one, but may wear the skeleton, too. */
	_linkLateJoints(): void {
		for (const bone of this.bones) {
			bone._linkNodeById();
		}
	}

	serialize(): PlainRecord {
		return serializeSkeleton(this);
	}

	static Parse(record: PlainRecord, scene: Scene): Skeleton {
		return parseSkeleton(record, scene);
	}

	dispose(): void {
		const scene = this.getScene();
		scene.stopAnimation(this);
		scene.removeSkeleton(this);
		for (const bone of this.bones) {
			scene.stopAnimation(bone);
		}
	}
}

function withPath(animation: Animation, owner: string): Animation {
	const { name, targetProperty, framePerSecond, dataType, loopMode, enableBlending, blendingSpeed } = animation;
	const own = new Animation(name, `${owner}.${targetProperty}`, framePerSecond, dataType, loopMode);
	own.setKeys(animation.getKeys());
	own.setEasingFunction(animation.getEasingFunction());
	return Object.assign(own, { enableBlending, blendingSpeed });
}

RegisterClass("KORVALE.Skeleton", Skeleton);
