import { chooseFirstVersion, parseJson } from "desktop-shell/json";
import type { PlainRecord } from "korvale";
import { addDataDigests, followData, listDataNames, removeDataDigests } from "../../kinds/files/merge/data-digests.ts";
import { isEdited, isSame, keepOrder, merge, nameValues } from "../../kinds/files/merge/merge.ts";
import { mergeRules } from "../../kinds/files/merge/rules.ts";
import { getMaterials } from "../../kinds/files/records.ts";
import type { CompleteFile, FileText } from "../../kinds/files/scene-file-kind.ts";
import { isRecord, toTextAsRead } from "../../kinds/files/unread-values.ts";
import type { Yielder } from "../../tools/yielder.ts";
import { decodeText, readFiles } from "../load/read-files.ts";
import type { SceneFiles } from "../scene-files.ts";
import { holdsObject } from "./orphaned-files.ts";
import { OthersMaterials } from "./others-materials.ts";
import { settingsName } from "./settings.ts";

export interface MergedFile {
	/** Null if the file on the disk stays as it is, or missing. */
	text: FileText | null;
	/**
	 * Names of values that were changed in different ways on both sides; null if there are none. Empty if the other version can't
	 * be read.
	 */
	contested: string | null;
	/** Whether the window shows everything in the merged file. */
	isShown: boolean;
	/** The data files to which the merged file refers. */
	data: string[];
}

export const toText = (text: FileText): string => (typeof text === "string" ? text : text[0] + new TextDecoder().decode(text[1]));

const toStart = (text: FileText): string => (typeof text === "string" ? text : text[0]);

const dataNames = /[^"/]+\/[^"/]+\.korvalebinary\w+(?=")/g;

/** Differences in these lists aren't reported, because they only refer to added objects, which are reported themselves. */
const untold = new Set([...mergeRules.derived, ...mergeRules.unordered].filter((key) => key !== "rendering"));

/** Older versions have left out settings that are null, or written effects that are off. */
const withoutNulls = (settings: PlainRecord): PlainRecord => JSON.parse(JSON.stringify(settings, (_, value) => value ?? undefined));

/** Older versions have left out whole sections of the settings. Nobody has removed those: what is set in them now is new. */
const withoutUnwritten = (before: PlainRecord, theirs: PlainRecord, ours: PlainRecord): PlainRecord =>
	Object.fromEntries(Object.entries(before).filter(([key, value]) => Object.hasOwn(theirs, key) || isSame(value, ours[key])));

/** Materials are merged separately, once for all files that contain them. */
export const withoutMaterials = ({ materials, multiMaterials, ...file }: PlainRecord): PlainRecord => file;

/** The files of a scene that others have changed since this window last read or wrote them, and how a save merges them. */
export class OthersVersions {
	/** Null for files that can't be read. */
	private readonly _records = new Map<string, PlainRecord | null>();
	/** Files that must be written again even if their record is unchanged: they contain old paths of moved assets, or two versions. */
	private readonly _outdated = new Set<string>();
	private _isDataChanged = false;
	readonly materials: OthersMaterials;
	/** Digests of the data files that this save wants to write. */
	readonly ownData = new Map<string, number>();
	/** config.json can't be read, or only a part of it. */
	areSettingsDamaged = false;

	constructor(private readonly _files: SceneFiles) {
		this.materials = new OthersMaterials(_files);
	}

	/** Only files that others have changed are read. */
	async read(scenePath: string, isPresent: (name: string) => boolean, yielder: Yielder): Promise<void> {
		const names = new Set([settingsName, ...this._files.theirs.keys()]);
		this._isDataChanged = [...names].some((name) => !name.endsWith(".json"));
		const changed = [...names].filter((name) => name.endsWith(".json") && isPresent(name));
		for await (const { name, content } of readFiles(scenePath, changed)) {
			const record = this._parse(name, content);
			this._records.set(name, record);
			for (const key of ["materials", "multiMaterials"].filter((key) => record?.[key])) {
				record![key] = this.materials.read(name, record![key]);
			}
			await yielder.yieldIfDue();
		}
	}

	/** Null where nobody else has changed the file, or it can't be read. */
	getRecord(name: string): PlainRecord | null {
		return this._files.theirs.has(name) ? (this._records.get(name) ?? null) : null;
	}

	/** Whether others have placed instances of a mesh that this window doesn't show. */
	hasMoreInstances(name: string): boolean {
		const list = (file?: PlainRecord | null): PlainRecord[] => file?.meshes?.[0]?.instances ?? [];
		const known = new Set(list(this._files.getFormer(name)).map(({ id }) => id));
		return list(this.getRecord(name)).some(({ id }) => !known.has(id));
	}

	private _parse(name: string, content: Uint8Array | Error): PlainRecord | null {
		const isSettings = name === settingsName;
		try {
			const text = decodeText(content);
			const whole = isSettings ? chooseFirstVersion(text) : text;
			const present = this._files.nameByPresentPaths(whole);
			const record = parseJson(present);
			this.areSettingsDamaged ||= whole !== text;
			if (isRecord(record) && (isSettings || holdsObject(record))) {
				if (chooseFirstVersion(present) !== text) {
					this._outdated.add(name);
				}
				return addDataDigests(record, (data) => this._getTheirDigest(data));
			}
		} catch {
			// `merge` handles files that can't be read.
		}
		this.areSettingsDamaged ||= isSettings;
		return null;
	}

	private _getTheirDigest(data: string): number | null | undefined {
		const { theirs, digests } = this._files;
		return theirs.has(data) ? theirs.get(data) : digests.get(data);
	}

	/**
	 * Whether a file must be merged, because others have changed it or its data. Settings are always merged, since the file
	 * contains more than the scene.
	 */
	isConcerned(name: string, text: FileText): boolean {
		const { theirs } = this._files;
		const namesTheirs = () => [...toStart(text).matchAll(dataNames)].some(([data]) => theirs.has(data));
		return name === settingsName || theirs.has(name) || (this._isDataChanged && namesTheirs());
	}

	/** Whether others have edited an object itself, and not only its material, of which other files have copies. */
	hasEdited(name: string): boolean {
		if (!this._files.theirs.has(name)) {
			return Number.isNaN(this._files.digests.get(name)); // git could not merge it, so it also holds their version
		}
		const [record, former] = [this._records.get(name), this._files.getFormer(name)];
		const before = former && addDataDigests(former, (data) => this._files.digests.get(data));
		return !record || isEdited(before, withoutMaterials(record));
	}

	/** `text` is this window's version. */
	merge(name: string, text: FileText, digest: number, complete?: CompleteFile): MergedFile {
		const { theirs, digests } = this._files;
		const same = theirs.get(name) === digest && this._records.get(name);
		if (same) {
			return { ...this._tell(name, withoutMaterials(same), same, []), data: listDataNames(same), text: null };
		}
		const isSettings = name === settingsName;
		const former = this._files.getFormer(name);
		const before = former && addDataDigests(former, (data) => digests.get(data));
		const ours = withoutMaterials(JSON.parse(toText(text)));
		addDataDigests(ours, (data) => this.ownData.get(data) ?? digests.get(data));
		const others =
			theirs.has(name) || isSettings
				? this._records.get(name)
				: before && addDataDigests(structuredClone(before), (data) => this._getTheirDigest(data));
		if (others === null || (isSettings && !others)) {
			const isOurs = isSettings || isEdited(before, ours);
			return { text: isOurs ? text : null, contested: isOurs ? "" : null, isShown: isOurs, data: [] };
		}
		const known = isSettings && before && others ? withoutUnwritten(before, others, ours) : before;
		const { value, conflicts } = merge({ before: known, theirs: others && withoutMaterials(others), ours });
		if (!isRecord(value)) {
			return { text: null, contested: null, isShown: false, data: [] };
		}
		const isGone = (data: string, digest: number) => digest === digests.get(data) && typeof theirs.get(data) === "number";
		followData(value, isGone, this._records);
		const { record, contested } = others && complete ? complete(value, others) : { record: value, contested: [] };
		const isAsTheirs = others && isSame(record, others, mergeRules.derived) && !this._outdated.has(name);
		const isAsOurs = isSame(ours, withoutMaterials(record));
		const outcome = { ...this._tell(name, ours, record, [...conflicts, ...contested]), data: listDataNames(record) };
		if (isAsTheirs || isAsOurs) {
			return { ...outcome, text: isAsTheirs ? null : text };
		}
		const indent = toStart(text).includes("\n") ? 4 : undefined; // some kinds of records stand on one line
		return { ...outcome, text: toTextAsRead(removeDataDigests(record), indent) };
	}

	private _tell(name: string, ours: PlainRecord, merged: PlainRecord, conflicts: string[][]): Pick<MergedFile, "contested" | "isShown"> {
		const isChanged = this._files.theirs.has(name);
		if (name === settingsName) {
			const shown = Object.fromEntries(Object.keys(ours).map((key) => [key, merged[key]]));
			const names = isChanged && conflicts.length > 0 ? nameValues(conflicts) : null;
			return {
				contested: this.areSettingsDamaged ? "" : names,
				isShown: !isChanged || isSame(withoutNulls(ours), withoutNulls(keepOrder(ours, shown)), untold),
			};
		}
		const materials = this.materials.takeNews(getMaterials(merged));
		const values = [...(conflicts.length > 0 ? [nameValues(conflicts)] : []), ...materials.flatMap(({ contested }) => contested ?? [])];
		return {
			contested: isChanged && values.length > 0 ? values.join(", ") : null,
			isShown: materials.every(({ isShown }) => isShown) && isSame(ours, withoutMaterials(merged), untold),
		};
	}
}
