import {
	type PlainRecord,
	RegisterNodeType,
	readTransformRecord,
	type Scene,
	Sound,
	type SoundPlayOptions,
	type SoundTime,
	TransformNode,
} from "korvale";
import { tellAssetFailure } from "../../tools/failed-assets.ts";
import { giveNewIds } from "../../tools/new-ids.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-root.ts";
import { cloneFromRecord } from "../clone-from-record.ts";

declare module "../../tools/guards/own-kinds.ts" {
	interface OwnKinds {
		SoundNode: SoundNode;
	}
}

const savedFields = [
	"soundRelativePath",
	"autoUpdateSpatial",
	"volume",
	"isSpatial",
	"maxDistance",
	"panningModel",
	"distanceModel",
] as const;

const loads = Symbol("loads");

/** A position from which a sound file of the project is heard, or a sound that is equally loud everywhere. */
export class SoundNode extends TransformNode {
	soundRelativePath: string | null = null;
	autoUpdateSpatial = true;
	private _volume = 1;
	private _spatial = true;
	private _maxDistance = 1000;
	private _panningModel: PanningModelType = "equalpower";
	private _distanceModel: DistanceModelType = "linear";

	/** Kept out of the enumerable fields, like all references. `count` tells outdated loads from the latest one. */
	[loads]: { sound: Sound | null; count: number } = { sound: null, count: 0 };

	constructor(name: string, scene: Scene) {
		super(name, scene);
		giveNewIds(this);
	}

	override getClassName(): string {
		return "SoundNode";
	}

	/** Null until a file is there. */
	get sound(): Sound | null {
		return this[loads].sound;
	}

	get volume(): number {
		return this._volume;
	}

	set volume(volume: number) {
		this._volume = volume;
		this._apply();
	}

	get isSpatial(): boolean {
		return this._spatial;
	}

	set isSpatial(isSpatial: boolean) {
		this._spatial = isSpatial;
		this._apply();
	}

	get maxDistance(): number {
		return this._maxDistance;
	}

	set maxDistance(distance: number) {
		this._maxDistance = distance;
		this._apply();
	}

	get panningModel(): PanningModelType {
		return this._panningModel;
	}

	set panningModel(model: PanningModelType) {
		this._panningModel = model;
		this._apply();
	}

	get distanceModel(): DistanceModelType {
		return this._distanceModel;
	}

	set distanceModel(model: DistanceModelType) {
		this._distanceModel = model;
		this._apply();
	}

	/** Gives the sound what the node holds. */
	private _apply(): void {
		const { sound } = this;
		if (!sound) {
			return;
		}
		sound.volume = this._volume;
		sound.isSpatial = this._spatial;
		if (sound.spatial) {
			sound.spatial.attach(this);
			sound.spatial.maxDistance = this._maxDistance;
			sound.spatial.panningModel = this._panningModel;
			sound.spatial.distanceModel = this._distanceModel;
		}
	}

	/** Takes another file of the open project. Of several in quick succession the last one counts. */
	async setSoundAbsolutePath(absolutePath: string, rootUrl = getProjectAssetsRootUrl()): Promise<void> {
		if (!rootUrl) {
			return;
		}
		this.disposeSound();
		const own = this[loads];
		const load = own.count;
		this.soundRelativePath = absolutePath.replace(rootUrl, () => "");
		const sound = await Sound.CreateAsync(this.soundRelativePath, absolutePath, this.getScene());
		if (own.count !== load || this.isDisposed()) {
			sound.dispose();
			return;
		}
		own.sound = sound;
		this._apply();
	}

	play(options?: SoundPlayOptions): void {
		this.sound?.play(options);
	}

	keepInStep(scene: Scene, getTime: () => SoundTime): void {
		this.sound?.keepInStep(scene, getTime);
	}

	stop(): void {
		this.sound?.stop();
	}

	disposeSound(): void {
		const own = this[loads];
		own.count++;
		own.sound?.dispose();
		own.sound = null;
		this.soundRelativePath = null;
	}

	override dispose(doNotRecurse = false, disposeMaterialAndTextures = false): void {
		this.disposeSound();
		super.dispose(doNotRecurse, disposeMaterialAndTextures);
	}

	override clone(name: string, parent = this.parent, doNotCloneChildren = false): SoundNode {
		return cloneFromRecord(this, { ...this.serialize(), name }, SoundNode.Parse, parent, doNotCloneChildren);
	}

	override serialize(record: PlainRecord = {}): PlainRecord {
		super.serialize(record);
		for (const field of savedFields) {
			record[field] = this[field];
		}
		record.isSoundNode = true;
		return record;
	}

	/** The sound itself arrives later. A file that can't be read leaves the node silent. */
	override _readRecord(record: PlainRecord, rootUrl = getProjectAssetsRootUrl() ?? ""): void {
		for (const field of savedFields) {
			(this as PlainRecord)[field] = record[field] ?? this[field];
		}
		const path = this.soundRelativePath;
		if (path) {
			this.setSoundAbsolutePath(rootUrl + path, rootUrl).catch((error) => tellAssetFailure(`The sound of "${this.name}"`, error));
		}
	}

	static override Parse(record: PlainRecord, scene: Scene, rootUrl = ""): SoundNode {
		const node = new SoundNode(record.name ?? "", scene);
		readTransformRecord(node, record);
		node._readRecord(record, rootUrl);
		return node;
	}
}

RegisterNodeType("SoundNode", (name, scene) => new SoundNode(name, scene));
