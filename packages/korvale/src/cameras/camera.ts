import { Matrix } from "../maths/matrix.ts";
import { Quaternion } from "../maths/quaternion.ts";
import { Vector3 } from "../maths/vector3.ts";
import { Viewport } from "../maths/viewport.ts";
import type { AbstractMesh } from "../meshes/index.ts";
import { Observable } from "../misc/observable.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { BuildNodeOfType, RegisterClass } from "../misc/registries.ts";
import type { Ray } from "../picking/index.ts";
import type { CameraEffect } from "../postProcesses/index.ts";
import { placeClone } from "../scene/clones.ts";
import type { Scene } from "../scene/index.ts";
import { links, Node } from "../scene/node.ts";
import { readNodeRecord } from "../scene/nodeRecord.ts";
import type { ListName } from "../scene/objectLists.ts";
import { service } from "../scene/services.ts";
import { Frustum } from "./frustum.ts";
import { CameraInputsManager } from "./inputs/cameraInputsManager.ts";

/** Internal state, which is not enumerable. */
const inner = Symbol("inner");

interface CameraInner {
	inputs: CameraInputsManager;
	isAttached: boolean;
	frustum: Frustum;
	/** The values from which `frustum` was computed. */
	frustumSource: (number | null)[];
	/** The version of the world matrix of which observers were last notified. */
	notifiedVersion: number;
	/** How often it has come to another shot. */
	cuts: number;
	onViewMatrixChanged: Observable<Camera>;
}

/** Fields that are saved under their own names. */
const savedValues = ["fov", "minZ", "maxZ", "mode", "orthoLeft", "orthoRight", "orthoTop", "orthoBottom", "inertia", "layerMask"] as const;

export class Camera extends Node {
	static readonly PERSPECTIVE_CAMERA = 0;
	static readonly ORTHOGRAPHIC_CAMERA = 1;

	position: Vector3;
	/** Vertical field of view in radians. */
	fov = 0.8;
	minZ = 1;
	maxZ = 10000;
	mode: number = Camera.PERSPECTIVE_CAMERA;
	/** Null: half the width or height of the view, in pixels. */
	orthoLeft: number | null = null;
	orthoRight: number | null = null;
	orthoTop: number | null = null;
	orthoBottom: number | null = null;
	/** 0: stops immediately. Near 1: keeps moving for a long time. */
	inertia = 0.75;
	layerMask = 0x0fffffff;
	viewport = new Viewport(0, 0, 1, 1);
	/** Post-processes of this camera, in the order in which they are applied. */
	postProcesses: CameraEffect[] = [];

	[inner]: CameraInner;

	constructor(name: string, position: Vector3, scene: Scene, setActiveIfNone = true) {
		super(name, scene);
		this.position = position.clone();
		this[inner] = {
			inputs: new CameraInputsManager(this),
			isAttached: false,
			frustum: new Frustum(),
			frustumSource: [],
			notifiedVersion: 0,
			cuts: 0,
			onViewMatrixChanged: new Observable(),
		};
		if (setActiveIfNone && !scene.activeCamera && this[links].isListed) {
			scene.activeCamera = this;
		}
	}

	override get _listName(): ListName {
		return "cameras";
	}

	override getClassName(): string {
		return "Camera";
	}

	/** The next frame begins another shot: nothing is blurred or blended from the last one into it. */
	cut(): void {
		this[inner].cuts++;
	}

	get _cuts(): number {
		return this[inner].cuts;
	}

	// ── Transform ──

	protected override _composeLocal(result: Matrix): void {
		Matrix.Compose(Vector3.One(), this.getLocalRotation(), this.position, result);
	}

	protected getLocalRotation(): Quaternion {
		return Quaternion.Identity();
	}

	/** A parent's scaling affects the camera's position, but doesn't stretch or mirror its view. */
	protected override _composeWorld(result: Matrix, parentWorld: Matrix | null): void {
		super._composeWorld(result, parentWorld);
		if (!parentWorld) {
			return;
		}
		const eye = result.getTranslation();
		const forward = Vector3.TransformDirection(Vector3.Forward(), result);
		const up = Vector3.TransformDirection(Vector3.Up(), result);
		result.copyFrom(Matrix.LookAt(eye, eye.add(forward.normalize()), up).inverse());
	}

	get globalPosition(): Vector3 {
		return this.getWorldMatrix().getTranslation();
	}

	get absoluteRotation(): Quaternion {
		return Quaternion.FromRotationMatrix(this.getWorldMatrix());
	}

	/** The world direction of one of the camera's local axes; (0, 0, 1) is forward. */
	getDirection(localAxis: Vector3): Vector3 {
		return Vector3.TransformDirection(localAxis, this.getWorldMatrix());
	}

	getForwardRay(length = this.maxZ): Ray {
		return service("createRay")(this.globalPosition, this.getDirection(Vector3.Forward()), length);
	}

	// ── Projection ──

	getViewMatrix(_force?: boolean): Matrix {
		return this.getWorldMatrix().inverse();
	}

	getProjectionMatrix(_force?: boolean): Matrix {
		const engine = this.getEngine();
		if (this.mode === Camera.PERSPECTIVE_CAMERA) {
			return Matrix.Perspective(this.fov, engine.getAspectRatio(this), this.minZ, this.maxZ);
		}
		const [left, right, bottom, top] = this._getOrthographicBounds(
			engine.getRenderWidth(),
			engine.getRenderHeight(),
			engine.getAspectRatio(this),
		);
		return Matrix.Orthographic(left, right, bottom, top, this.minZ, this.maxZ);
	}

	/**
	 * Left, right, bottom and top for a view of this size and shape. Where the camera has all of them, its height counts, and the width is that of
	 * the view: otherwise, circles would be ellipses in each window that has another shape than the one in which they were set.
	 */
	_getOrthographicBounds(width: number, height: number, aspect: number): [left: number, right: number, bottom: number, top: number] {
		const { orthoLeft: left, orthoRight: right, orthoBottom: bottom, orthoTop: top } = this;
		if (left === null || right === null || bottom === null || top === null) {
			return [left ?? -width / 2, right ?? width / 2, bottom ?? -height / 2, top ?? height / 2];
		}
		const middle = (left + right) / 2;
		const half = (Math.sign(right - left) * Math.abs(top - bottom) * aspect) / 2;
		return [middle - half, middle + half, bottom, top];
	}

	/** View × projection. */
	getTransformationMatrix(): Matrix {
		return this.getViewMatrix().multiply(this.getProjectionMatrix());
	}

	isInFrustum(mesh: AbstractMesh): boolean {
		return this._getFrustum().touchesMesh(mesh);
	}

	/** Only computed again if one of its inputs has changed, because statistics and picking use it for every mesh. */
	_getFrustum(): Frustum {
		const own = this[inner];
		this.getWorldMatrix();
		const { fov, minZ, maxZ, mode, orthoLeft, orthoRight, orthoTop, orthoBottom } = this;
		const engine = this.getEngine();
		const size = [engine.getAspectRatio(this), engine.getRenderWidth()];
		const source = [this.worldVersion, fov, minZ, maxZ, mode, orthoLeft, orthoRight, orthoTop, orthoBottom, ...size];
		if (source.some((value, index) => value !== own.frustumSource[index])) {
			own.frustumSource = source;
			own.frustum.update(this.getTransformationMatrix());
		}
		return own.frustum;
	}

	/** Millimetres, as on a real lens; `sensorSize` is the height of the sensor. */
	setFocalLength(focalLength: number, sensorSize: number): void {
		this.fov = 2 * Math.atan(sensorSize / (2 * focalLength));
	}

	get onViewMatrixChangedObservable(): Observable<Camera> {
		return this[inner].onViewMatrixChanged;
	}

	/** Called by the scene in each frame. */
	notifyViewChange(): void {
		const own = this[inner];
		if (own.notifiedVersion !== this.worldVersion) {
			own.notifiedVersion = this.worldVersion;
			own.onViewMatrixChanged.notify(this);
		}
	}

	attachPostProcess(postProcess: CameraEffect, index = this.postProcesses.length): number {
		const present = this.postProcesses.indexOf(postProcess);
		if (present >= 0) {
			return present;
		}
		this.postProcesses.splice(index, 0, postProcess);
		return this.postProcesses.indexOf(postProcess);
	}

	detachPostProcess(postProcess: CameraEffect): void {
		const index = this.postProcesses.indexOf(postProcess);
		if (index >= 0) {
			this.postProcesses.splice(index, 1);
		}
	}

	// ── Controls ──

	get inputs(): CameraInputsManager {
		return this[inner].inputs;
	}

	get isAttached(): boolean {
		return this[inner].isAttached;
	}

	/** Lets the user control the camera. With `noPreventDefault`, the page also handles the same events. */
	attachControl(noPreventDefault = false): void {
		this[inner].isAttached = true;
		this.inputs.attachElement(noPreventDefault);
	}

	detachControl(): void {
		this[inner].isAttached = false;
		this.inputs.detachElement();
	}

	/** Called by the scene once a frame. */
	checkInputs(): void {
		this.inputs.checkInputs();
	}

	// ── Copies and files ──

	clone(name: string, parent: Node | null = null, doNotCloneChildren = false): Camera {
		const { id: _id, uniqueId: _uniqueId, parentId: _parentId, ...record } = this.serialize();
		const clone = Camera.Parse({ ...record, name }, this.getScene());
		if (!clone) {
			throw new Error(`A camera of type "${this.getClassName()}" can't be cloned: the type is not registered.`);
		}
		placeClone(this, clone, parent, doNotCloneChildren);
		return clone;
	}

	override serialize(record: PlainRecord = {}): PlainRecord {
		super.serialize(record);
		record.position = this.position.asArray();
		for (const name of savedValues) {
			record[name] = this[name];
		}
		const { x, y, width, height } = this.viewport;
		record.viewport = [x, y, width, height];
		return record;
	}

	/** Applies the values of a record. */
	protected readRecord(record: PlainRecord): void {
		readNodeRecord(this, record);
		if (record.position) {
			this.position = Vector3.FromArray(record.position);
		}
		for (const name of savedValues) {
			if (record[name] !== undefined) {
				this[name] = record[name];
			}
		}
		if (record.viewport) {
			const [x, y, width, height] = record.viewport;
			this.viewport = new Viewport(x, y, width, height);
		}
	}

	/** Creates a camera of the class with the record's `type`; null if it is unknown. */
	static Parse(record: PlainRecord, scene: Scene): Camera | null {
		const node = BuildNodeOfType(record.type, record.name ?? "", scene);
		if (!(node instanceof Camera)) {
			node?.dispose();
			return null;
		}
		node.readRecord(record);
		return node;
	}

	override dispose(doNotRecurse?: boolean, disposeMaterialAndTextures?: boolean): void {
		this.detachControl();
		this.inputs.clear();
		for (const effect of this.postProcesses.slice()) {
			this.detachPostProcess(effect);
			// Several cameras may share a post-process.
			if (!this.getScene().cameras.some(({ postProcesses }) => postProcesses.includes(effect))) {
				effect.dispose();
			}
		}
		super.dispose(doNotRecurse, disposeMaterialAndTextures);
		this[inner].onViewMatrixChanged.clear();
	}
}

RegisterClass("KORVALE.Camera", Camera);
