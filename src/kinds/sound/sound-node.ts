import { type PlainRecord, RegisterNodeType, type Scene, Sound, type SoundPlayOptions, type SoundTime } from "korvale";
import { placeSound } from "korvale-editor-tools";
import { tellAssetFailure } from "../../tools/failed-assets.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-root.ts";
import { onEditedObservable } from "../../tools/undoredo.ts";
import { AssetNode } from "../asset-node.ts";

declare module "../../tools/guards/own-kinds.ts" {
	interface OwnKinds {
		SoundNode: SoundNode;
	}
}

const state = Symbol("state");

/** A position from which a sound file of the project is heard, or a sound that is equally loud everywhere. */
export class SoundNode extends AssetNode {
	static serializedFields = {
		soundRelativePath: "value",
		autoUpdateSpatial: "value",
		volume: "value",
		isSpatial: "value",
		maxDistance: "value",
		panningModel: "value",
		distanceModel: "value",
	} as const;

	soundRelativePath: string | null = null;
	autoUpdateSpatial = true;
	volume = 1;
	isSpatial = true;
	maxDistance = 1000;
	panningModel: PanningModelType = "equalpower";
	distanceModel: DistanceModelType = "linear";

	/** Kept out of the enumerable fields, like all references. */
	private readonly [state]: { sound: Sound | null } = { sound: null };

	override getClassName(): string {
		return "SoundNode";
	}

	/** Null until a file is there. */
	get sound(): Sound | null {
		return this[state].sound;
	}

	protected override _follow(): void {
		if (this.sound) {
			placeSound(this.sound, this, this); // the node has its values under the same names as its record
		}
	}

	/** Takes another file of the open project. If that can't be played, the node keeps what it has. */
	async setSoundAbsolutePath(absolutePath: string, rootUrl = getProjectAssetsRootUrl()): Promise<void> {
		if (!rootUrl) {
			return;
		}
		const isWanted = this._startLoad();
		const path = absolutePath.replace(rootUrl, () => "");
		const sound = await Sound.CreateAsync(path, absolutePath, this.getScene());
		if (!isWanted()) {
			sound.dispose();
			return;
		}
		this.disposeSound();
		this.soundRelativePath = path;
		this[state].sound = sound;
		this._follow();
		onEditedObservable.notify({ isShown: false, isFromElsewhere: true }); // fields depend on the file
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
		this._startLoad(); // one that is still under way isn't wanted any more
		this.sound?.dispose();
		this[state].sound = null;
		this.soundRelativePath = null;
	}

	override dispose(doNotRecurse = false, disposeMaterialAndTextures = false): void {
		this.disposeSound();
		super.dispose(doNotRecurse, disposeMaterialAndTextures);
	}

	override serialize(record: PlainRecord = {}): PlainRecord {
		super.serialize(record);
		record.isSoundNode = true;
		return record;
	}

	/** The sound itself arrives later. A file that can't be read leaves the node silent. */
	override _readRecord(): void {
		if (this.soundRelativePath) {
			const path = (getProjectAssetsRootUrl() ?? "") + this.soundRelativePath;
			this.setSoundAbsolutePath(path).catch((error) => tellAssetFailure(`The sound of "${this.name}"`, error));
		}
	}
}

RegisterNodeType("SoundNode", (name, scene) => new SoundNode(name, scene));
