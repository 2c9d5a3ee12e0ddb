import type { PlainRecord } from "korvale";
import { isSame, merge, nameValues } from "../../kinds/files/merge/merge.ts";
import type { AssetCopies } from "../../kinds/files/scene-file-kind.ts";
import type { Yielder } from "../../tools/yielder.ts";
import type { SceneFiles } from "../scene-files.ts";
import type { MergedFile } from "./others-versions.ts";

// The file of each mesh has a copy of its material, and whoever edits a material changes it in all files that have it. So a copy in a
// file that only now got the material tells of no edit, as long as another file has kept it. It may be outdated, or git has mixed it
// with the former material of that mesh. `material-history.ts` follows the same rule when a scene is opened.

/** The materials in files that others have changed, and how a save merges them. All maps are by `uniqueId`. */
export class OthersMaterials {
	/** Those in files that had them before. */
	private readonly _kept = new Map<number, PlainRecord>();
	/** Those in files that only now got them. */
	private readonly _given = new Map<number, PlainRecord>();
	/** What to tell of merged materials. Each is told once, and not for each file that contains it. */
	private readonly _news = new Map<number, Pick<MergedFile, "contested" | "isShown">>();
	readonly merged: AssetCopies = new Map();

	constructor(private readonly _files: SceneFiles) {}

	/** Returns the same records for each file that has them: there may be thousands. */
	read(name: string, materials: PlainRecord[]): PlainRecord[] {
		const former = this._listFormer(name);
		return materials.map((material) => this._note(material, former.includes(material.uniqueId) ? this._kept : this._given));
	}

	private _note(record: PlainRecord, copies: Map<number, PlainRecord>): PlainRecord {
		const { uniqueId } = record;
		const stored = this._files.assetCopies.get(uniqueId)?.stored;
		const other = copies.get(uniqueId);
		const known = [stored, other].find((known) => isSame(known, record));
		if (!other) {
			copies.set(uniqueId, record);
		} else if (!known) {
			copies.set(uniqueId, merge({ before: stored, theirs: other, ours: record }).value as PlainRecord); // merging records gives a record
		}
		return known ?? record;
	}

	/** The materials that a mesh's file had when this window last read or wrote it. */
	private _listFormer(name: string): number[] {
		const uniqueId = this._files.getFormer(name)?.meshes?.[0]?.materialUniqueId;
		return [uniqueId, ...(this._files.assetCopies.get(uniqueId)?.stored.materialsUniqueIds ?? [])];
	}

	/** To be called once all changed files are read. Often the others have kept a material. */
	async dropGiven(yielder: Yielder): Promise<void> {
		const { own, theirs, assetCopies } = this._files;
		for (const [uniqueId, record] of this._given) {
			const known = assetCopies.get(uniqueId);
			if (!known || isSame(known.stored, record) || this._kept.has(uniqueId)) {
				this._given.delete(uniqueId);
			}
		}
		for (const name of own) {
			if (this._given.size === 0) {
				return;
			}
			for (const uniqueId of name.startsWith("meshes/") && !theirs.has(name) ? this._listFormer(name) : []) {
				this._given.delete(uniqueId);
			}
			await yielder.yieldIfDue();
		}
	}

	/** Merges the copies of a material, once for all of them. */
	merge(ours: PlainRecord): PlainRecord {
		const { uniqueId } = ours;
		if (uniqueId === undefined) {
			return ours; // an unknown kind of material, which is written back unchanged
		}
		const known = this._files.assetCopies.get(uniqueId);
		const theirs = this._kept.get(uniqueId) ?? this._given.get(uniqueId) ?? known?.stored ?? ours;
		const { value, conflicts } = merge({ before: known?.ours, theirs, ours });
		const stored = value as PlainRecord; // merging records gives a record
		this.merged.set(uniqueId, { ours, stored });
		this._news.set(uniqueId, {
			contested: conflicts.length > 0 ? nameValues(conflicts) : null,
			isShown: isSame(ours, stored),
		});
		return stored;
	}

	takeNews(materials: PlainRecord[]): Pick<MergedFile, "contested" | "isShown">[] {
		return materials.flatMap(({ uniqueId }) => {
			const news = this._news.get(uniqueId);
			this._news.delete(uniqueId);
			return news ?? [];
		});
	}
}
