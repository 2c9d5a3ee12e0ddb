import { paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { isSame, merge, nameValues } from "../../kinds/files/merge/merge.ts";
import type { AssetCopies, MaterialVersion } from "../../kinds/files/scene-file-kind.ts";
import type { Yielder } from "../../tools/yielder.ts";
import { mergeMaterials } from "../git/material-history.ts";
import type { SceneFiles } from "../scene-files.ts";
import type { MergedFile } from "./others-versions.ts";

interface Version extends MaterialVersion {
	/** Whether it is in a file that had the material before. Without git's history, such a version counts. */
	isKept: boolean;
}

/** The materials in files that others have changed, and how a save merges them. All maps are by `uniqueId`. */
export class OthersMaterials {
	private readonly _versions = new Map<number, Version[]>();
	/** What the files say of those that others have edited. */
	private readonly _theirs = new Map<number, PlainRecord>();
	/** What to tell of merged materials. Each is told once, and not for each file that contains it. */
	private readonly _news = new Map<number, Pick<MergedFile, "contested" | "isShown">>();
	readonly merged: AssetCopies = new Map();

	constructor(private readonly _files: SceneFiles) {}

	/** Returns the same records for each file that has them: there may be thousands. */
	read(name: string, materials: PlainRecord[]): PlainRecord[] {
		const former = this._listFormer(name);
		return materials.map((material) => this._add(material, name, former.includes(material.uniqueId)));
	}

	private _add(copy: PlainRecord, name: string, isKept: boolean): PlainRecord {
		const stored = this._files.assetCopies.get(copy.uniqueId)?.stored;
		const versions = this._versions.get(copy.uniqueId) ?? [];
		const known = versions.find(({ record }) => isSame(record, copy));
		const version = known ?? { record: isSame(stored, copy) ? stored! : copy, meshes: [], isKept };
		version.meshes.push(paths.basename(name, ".json"));
		version.isKept ||= isKept;
		this._versions.set(copy.uniqueId, known ? versions : [...versions, version]);
		return version.record;
	}

	/** The materials that a mesh's file had when this window last read or wrote it. */
	private _listFormer(name: string): number[] {
		const uniqueId = this._files.getFormer(name)?.meshes?.[0]?.materialUniqueId;
		return [uniqueId, ...(this._files.assetCopies.get(uniqueId)?.stored.materialsUniqueIds ?? [])];
	}

	/** To be called once all changed files are read. After a merge by git, there may be several versions of a material. */
	async agree(projectFolder: string, scene: string, yielder: Yielder): Promise<void> {
		const edited = this._listEdited();
		if (edited.length > 0) {
			await this._readUnchanged(edited, yielder);
		}
		const materials = edited.map((uniqueId) => this._versions.get(uniqueId)!.toSorted((a, b) => Number(b.isKept) - Number(a.isKept)));
		const differing = materials.filter(({ length }) => length > 1);
		const agreed = differing.length > 0 ? await mergeMaterials(projectFolder, scene, differing).catch(() => []) : []; // git can't tell
		for (const { record } of [...materials.map(([first]) => first!), ...agreed]) {
			this._theirs.set(record.uniqueId, record);
		}
	}

	/** The materials of this scene that some changed file has in another version than this window has stored. */
	private _listEdited(): number[] {
		const { assetCopies } = this._files;
		return [...this._versions].flatMap(([uniqueId, versions]) => {
			const known = assetCopies.get(uniqueId);
			return known && versions.some(({ record }) => record !== known.stored) ? uniqueId : [];
		});
	}

	private async _readUnchanged(materials: number[], yielder: Yielder): Promise<void> {
		const { own, theirs, assetCopies } = this._files;
		for (const name of [...own].filter((name) => name.startsWith("meshes/") && !theirs.has(name))) {
			for (const uniqueId of this._listFormer(name).filter((uniqueId) => materials.includes(uniqueId))) {
				this._add(assetCopies.get(uniqueId)!.stored, name, true);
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
		const theirs = this._theirs.get(uniqueId) ?? known?.stored ?? ours;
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
