import { Animation } from "../animations/animation.ts";
import { Color4 } from "../maths/color.ts";
import { Matrix } from "../maths/matrix.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { AbstractMesh } from "../meshes/index.ts";
import { ParseFields, SerializeFields } from "../misc/fieldSerializer.ts";
import { Observable } from "../misc/observable.ts";
import { CopyRecord, type PlainRecord } from "../misc/plainRecord.ts";
import { Tools } from "../misc/tools.ts";
import { NextUniqueId } from "../misc/uniqueId.ts";
import type { Scene } from "../scene/index.ts";
import { type BaseTexture, Texture } from "../textures/index.ts";
import { BoxParticleEmitter, type ParticleEmitter, parseEmitter } from "./emitters.ts";

/** A mesh, a point in world space, or null for the world's origin. */
export type EmitterSource = AbstractMesh | Vector3 | null;

const links = Symbol("links");

const origin = Matrix.Identity();

/** Units per second. An emitter that is faster at once was put elsewhere, and leaves no trail on its way. */
const leapSpeed = 5000;

/** Base class of both kinds of particle systems. Lengths are in units, times in seconds, angles in radians. */
export abstract class BaseParticleSystem {
	static readonly BLENDMODE_ONEONE = 0;
	static readonly BLENDMODE_STANDARD = 1;
	static readonly BLENDMODE_ADD = 2;
	static readonly BLENDMODE_MULTIPLY = 3;
	static readonly BLENDMODE_MULTIPLYADD = 4;

	static serializedFields: Record<string, "value" | "vector3" | "color4"> = {
		preventAutoStart: "value",
		emitRate: "value",
		targetStopDuration: "value",
		minEmitPower: "value",
		maxEmitPower: "value",
		minLifeTime: "value",
		maxLifeTime: "value",
		minAngularSpeed: "value",
		maxAngularSpeed: "value",
		minSize: "value",
		maxSize: "value",
		worldOffset: "vector3",
		gravity: "vector3",
		blendMode: "value",
		color1: "color4",
		color2: "color4",
		colorDead: "color4",
		isAnimationSheetEnabled: "value",
		startSpriteCellID: "value",
		endSpriteCellID: "value",
		spriteCellChangeSpeed: "value",
		spriteCellWidth: "value",
		spriteCellHeight: "value",
		spriteRandomStartCell: "value",
		useLogarithmicDepth: "value",
	};

	id = Tools.RandomId();
	uniqueId = NextUniqueId();
	name: string;
	metadata: PlainRecord | null = null;
	reservedDataStore: PlainRecord | null = null;
	doNotSerialize = false;
	animations: Animation[] = [];
	/** Created by a graph, which is saved instead of the system. */
	isNodeGenerated = false;

	/** Systems in files start automatically, except for these. */
	preventAutoStart = false;
	/** New particles a second. */
	emitRate = 10;
	/** Seconds after which no more particles are emitted; 0: never. */
	targetStopDuration = 0;
	minEmitPower = 1;
	maxEmitPower = 1;
	minLifeTime = 1;
	maxLifeTime = 1;
	minAngularSpeed = 0;
	maxAngularSpeed = 0;
	minSize = 1;
	maxSize = 1;
	worldOffset = new Vector3(0, 0, 0);
	gravity = new Vector3(0, 0, 0);

	blendMode: number = BaseParticleSystem.BLENDMODE_ONEONE;
	/** Particles start with a colour between the first two, and fade to the third. */
	color1 = new Color4(1, 1, 1, 1);
	color2 = new Color4(1, 1, 1, 1);
	colorDead = new Color4(0, 0, 0, 1);
	/** The texture is a sprite sheet, whose frames are shown during a particle's life. */
	isAnimationSheetEnabled = false;
	startSpriteCellID = 0;
	endSpriteCellID = 0;
	/** How often all frames are shown during a particle's life. */
	spriteCellChangeSpeed = 1;
	/** In pixels; 0: the whole texture. */
	spriteCellWidth = 0;
	spriteCellHeight = 0;
	spriteRandomStartCell = false;
	useLogarithmicDepth = false;

	_capacity: number;

	/** Off the enumerable fields, as all links are. */
	[links]: {
		scene: Scene;
		emitter: EmitterSource;
		type: ParticleEmitter;
		texture: BaseTexture | null;
		onStopped: Observable<BaseParticleSystem>;
		isStarted: boolean;
		/** Seconds since the start. */
		running: number;
		/** The fraction of a particle that remains to be emitted. */
		owed: number;
		/** Where the emitter was in the last frame in which it was on, and its velocity since then. */
		place: Vector3;
		drift: Vector3;
		wasSwitchedOff: boolean;
		isFresh: boolean;
		isDisposed: boolean;
	};

	constructor(name: string, capacity: number, scene: Scene) {
		this.name = name;
		this._capacity = capacity;
		this[links] = {
			scene,
			emitter: null,
			type: new BoxParticleEmitter(),
			texture: null,
			onStopped: new Observable(),
			isStarted: false,
			running: 0,
			owed: 0,
			place: new Vector3(),
			drift: new Vector3(),
			wasSwitchedOff: false,
			isFresh: true,
			isDisposed: false,
		};
		scene.addParticleSystem(this);
	}

	abstract getClassName(): string;
	/** Removes all particles. Doesn't stop the emission. */
	abstract reset(): void;
	/** Allocates memory for `_capacity` particles. */
	abstract _reset(): void;
	abstract getActiveCount(): number;
	/** Updates all living particles. */
	protected abstract _move(seconds: number): void;
	/**
	 * Emits new particles, up to the capacity. They are born one after the other during the frame: the last one `age` seconds before its
	 * end, each of the others `gap` seconds earlier. Otherwise, fast ones would fly in clumps.
	 */
	protected abstract _emit(count: number, age: number, gap: number): void;

	getScene(): Scene {
		return this[links].scene;
	}

	getCapacity(): number {
		return this._capacity;
	}

	get isDisposed(): boolean {
		return this[links].isDisposed;
	}

	/** New particles are being emitted. */
	get isStarted(): boolean {
		return this[links].isStarted;
	}

	start(): void {
		const own = this[links];
		own.isStarted = true;
		own.running = own.owed = 0;
		own.isFresh = true;
	}

	stop(): void {
		if (this[links].isStarted) {
			this[links].isStarted = false;
			this.onStoppedObservable.notify(this);
		}
	}

	/** As nodes are switched, for instance by films: whether it emits. */
	isEnabled(): boolean {
		return this.isStarted;
	}

	setEnabled(isEnabled: boolean): void {
		if (isEnabled !== this.isStarted) {
			isEnabled ? this.start() : this.stop();
		}
	}

	/** Its mesh is disabled, so its particles are paused and hidden. */
	get _isSwitchedOff(): boolean {
		const { emitter } = this;
		return emitter !== null && !(emitter instanceof Vector3) && !emitter.isEnabled();
	}

	private _followEmitter(seconds: number): void {
		const own = this[links];
		const place = this._getEmitterMatrix().getTranslation();
		const way = place.subtract(own.place);
		// A rocket that was hidden and is shot again from elsewhere doesn't bring back the smoke of its last flight.
		if (own.wasSwitchedOff && way.lengthSquared() > 0 && !(this as { isLocal?: boolean }).isLocal) {
			this.reset();
		}
		const leap = Math.max(leapSpeed, 10 * own.drift.length()) * seconds;
		const isKnown = !own.isFresh && !own.wasSwitchedOff && way.length() < leap;
		own.drift.copyFrom(isKnown ? way.scale(1 / seconds) : Vector3.Zero());
		own.place = place;
		own.isFresh = own.wasSwitchedOff = false;
	}

	/** The velocity of the emitter, in the world. */
	get _emitterDrift(): Vector3 {
		return this[links].drift;
	}

	/** Advances the system. */
	_advance(seconds: number): void {
		const own = this[links];
		if (this._isSwitchedOff) {
			own.wasSwitchedOff = true;
			return;
		}
		this._followEmitter(seconds);
		this._move(seconds);
		if (!own.isStarted) {
			return;
		}
		// Bursts are shorter than a frame. In whole sixtieths of a second, they have as many particles at any frame rate.
		const left = this.targetStopDuration > 0 ? Math.ceil(this.targetStopDuration * 60 - 1e-6) / 60 - own.running : Number.POSITIVE_INFINITY;
		own.running += seconds;
		own.owed += this.emitRate * Math.min(seconds, Math.max(0, left));
		const due = Math.floor(own.owed + 1e-6);
		own.owed -= due;
		if (due > 0) {
			const age = Math.max(0, own.owed) / this.emitRate + Math.max(0, seconds - left);
			this._emit(due, age, 1 / this.emitRate);
		}
		if (seconds >= left - 1e-6) {
			this.stop();
		}
	}

	get emitter(): EmitterSource {
		return this[links].emitter;
	}

	set emitter(emitter: EmitterSource) {
		this[links].emitter = emitter ?? null;
	}

	/** The space in which particles are emitted. Only to be read. */
	_getEmitterMatrix(): Matrix {
		const { emitter } = this;
		if (emitter instanceof Vector3) {
			return Matrix.Identity().setTranslation(emitter);
		}
		return emitter ? emitter.getWorldMatrix() : origin;
	}

	get particleEmitterType(): ParticleEmitter {
		return this[links].type;
	}

	set particleEmitterType(type: ParticleEmitter) {
		this[links].type = type;
	}

	/** None: plain quads. */
	get particleTexture(): BaseTexture | null {
		return this[links].texture;
	}

	set particleTexture(texture: BaseTexture | null) {
		this[links].texture = texture ?? null;
	}

	/** Notified when no more particles are emitted. */
	get onStoppedObservable(): Observable<BaseParticleSystem> {
		return this[links].onStopped;
	}

	// ── The vectors of the box in which systems begin ──

	private get _box(): BoxParticleEmitter | null {
		const { type } = this[links];
		return type instanceof BoxParticleEmitter ? type : null;
	}

	get direction1(): Vector3 {
		return this._box?.direction1 ?? Vector3.Zero();
	}

	set direction1(vector: Vector3) {
		this._box?.direction1.copyFrom(vector);
	}

	get direction2(): Vector3 {
		return this._box?.direction2 ?? Vector3.Zero();
	}

	set direction2(vector: Vector3) {
		this._box?.direction2.copyFrom(vector);
	}

	get minEmitBox(): Vector3 {
		return this._box?.minEmitBox ?? Vector3.Zero();
	}

	set minEmitBox(vector: Vector3) {
		this._box?.minEmitBox.copyFrom(vector);
	}

	get maxEmitBox(): Vector3 {
		return this._box?.maxEmitBox ?? Vector3.Zero();
	}

	set maxEmitBox(vector: Vector3) {
		this._box?.maxEmitBox.copyFrom(vector);
	}

	// ── Copies, files and the end ──

	serialize(includeTextures = true): PlainRecord {
		const record = SerializeFields(this, { className: this.getClassName(), id: this.id, uniqueId: this.uniqueId, name: this.name });
		record.capacity = this.getCapacity();
		record.particleEmitterType = this.particleEmitterType.serialize();
		const { emitter, particleTexture } = this;
		if (emitter instanceof Vector3) {
			record.emitter = emitter.asArray();
		} else if (emitter) {
			record.emitterId = emitter.id;
		}
		if (includeTextures && particleTexture) {
			record.texture = particleTexture.serialize();
		}
		if (this.metadata) {
			record.metadata = CopyRecord(this.metadata);
		}
		if (this.animations.length > 0) {
			record.animations = this.animations.map((animation) => animation.serialize());
		}
		return record;
	}

	/** Applies the values of a record. Finds the emitter in the scene. */
	protected _readRecord(record: PlainRecord, rootUrl: string): void {
		const scene = this.getScene();
		ParseFields(this, record, scene, rootUrl);
		this.id = record.id ?? this.id;
		this.uniqueId = record.uniqueId ?? this.uniqueId;
		this.particleEmitterType = parseEmitter(record.particleEmitterType, scene);
		this.emitter = record.emitter ? Vector3.FromArray(record.emitter) : record.emitterId ? scene.getMeshById(record.emitterId) : null;
		this.particleTexture = record.texture ? Texture.Parse(record.texture, scene, rootUrl) : null;
		this.metadata = record.metadata ? CopyRecord(record.metadata) : null;
		this.animations = (record.animations ?? []).map(Animation.Parse);
	}

	/** A clone with the same texture, or one of its own with the same image. It is started if this system is. */
	clone(name: string, emitter: EmitterSource, sharesTexture = false): this {
		const type = this.constructor as unknown as { Parse(record: PlainRecord, scene: Scene): BaseParticleSystem };
		const { id: _id, uniqueId: _uniqueId, emitterId: _emitterId, emitter: _emitter, ...record } = this.serialize(false);
		const clone = type.Parse({ ...record, name, preventAutoStart: true }, this.getScene()) as this;
		clone.preventAutoStart = this.preventAutoStart;
		clone.emitter = emitter;
		clone.particleTexture = sharesTexture ? this.particleTexture : (this.particleTexture?.clone() ?? null);
		if (this.isStarted) {
			clone.start();
		}
		return clone;
	}

	dispose(disposeTexture = true): void {
		const own = this[links];
		if (own.isDisposed) {
			return;
		}
		own.isDisposed = true;
		this.stop();
		own.scene.stopAnimation(this);
		own.scene.removeParticleSystem(this);
		// Other systems may use the same one.
		if (disposeTexture && !own.scene.particleSystems.some(({ particleTexture }) => particleTexture === own.texture)) {
			own.texture?.dispose();
		}
		own.onStopped.clear();
	}
}
