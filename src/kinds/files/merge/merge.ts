import type { PlainRecord } from "korvale";
import { isRecord, joinKeys, protect } from "../unread-values.ts";
import { alignLists, sortByFrame } from "./lists.ts";
import { type MergeRules, mergeRules } from "./rules.ts";

// Two people have changed one file. What only one of them has changed or removed is taken from that one, value by value.

/** `undefined` where a side has no such value. */
export interface Versions {
	before: unknown;
	theirs: unknown;
	ours: unknown;
}

export interface Merged {
	value: unknown;
	/**
	 * Paths of values that both sides have changed in different ways. The result has ours, unless the value depends on one that
	 * only they have changed. Also of elements of lists that both have edited, if they may be two.
	 */
	conflicts: string[][];
}

/** Doesn't change the versions, but the result may share values with them. */
export function merge(versions: Versions, rules: MergeRules = mergeRules): Merged {
	const merger = new Merger(rules);
	return { value: merger.merge(versions, []), conflicts: merger.conflicts };
}

/**
 * Merges what a file holds with what the object serializes to `now`. `before` is what it serialized to when the file was read: if
 * nothing has changed since, the file's value stays.
 */
export const keepUnread = (stored: unknown, before: unknown, now: unknown): unknown =>
	protect(merge({ before, theirs: stored, ours: now }, noRules).value);

/** Equals no value of a file. */
const unknown = Symbol("unknown");

/**
 * After two people have merged each other's work, there may be two common ancestors. Where these differ, it is unknown what was there
 * before, so both sides count as changed.
 */
export function joinAncestors(one: unknown, other: unknown): unknown {
	if (one === undefined || other === undefined || isSame(one, other)) {
		return one === undefined ? other : one;
	}
	if (isRecord(one) && isRecord(other)) {
		return Object.fromEntries(joinKeys(one, other).map((key) => [key, joinAncestors(get(one, key), get(other, key))]));
	}
	// A row for each element that one of them has.
	const rows = Array.isArray(one) && Array.isArray(other) ? alignLists([one, other, one], true) : null;
	return rows ? rows.map(({ before, theirs }) => joinAncestors(before, theirs)) : unknown;
}

const geometryKeys = /^(dataDigest|_(furtherB|b)inaryInfo|delayLoadingFile|geometry(Unique)?Id)$/;
const isNumber = (part: string) => /^(\d+|[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12})$/.test(part);

/** As messages tell of conflicts: "geometry", "instances". Nobody knows an instance by its id. */
export function nameValues(conflicts: string[][]): string {
	const names = conflicts.flatMap((path) => path.findLast((part) => !isNumber(part)) ?? []);
	const words = names.map((name) => name.replace(geometryKeys, "geometry").replace(/^(material|parent)(Unique)?Id$/, "$1"));
	return [...new Set(words)].join(", ");
}

const none: ReadonlySet<string> = new Set();

/** What scripts and users note there may be called like anything else, and no rule knows what it means. */
const freeKey = "metadata";
const noRules: MergeRules = { unordered: none, derived: none, fileNames: none, groups: [], places: [], computed: [] };

/** Files may have keys such as "constructor". */
const get = (value: unknown, key: string): unknown =>
	typeof value === "object" && value && Object.hasOwn(value, key) ? (value as PlainRecord)[key] : undefined;

/** Compares JSON values: no file holds what is undefined. Fast, since thousands of meshes may share a material. */
export function isSame(a: unknown, b: unknown, ignored = none): boolean {
	if (a === b || typeof a !== "object" || typeof b !== "object" || !a || !b) {
		return a === b;
	}
	return (
		Array.isArray(a) === Array.isArray(b) &&
		Object.entries(a).every(([key, value]) => ignored.has(key) || isSame(value, get(b, key), key === freeKey ? none : ignored)) &&
		Object.keys(b).every((key) => ignored.has(key) || Object.hasOwn(a, key) || get(b, key) === undefined)
	);
}

/**
 * Whether a value was edited. What doesn't count doesn't bring back what others have removed: derived values, the name of a folder, and
 * lists that only name other objects, such as those that cast a shadow in a light.
 */
export const isEdited = (before: unknown, now: unknown, { derived, fileNames, unordered } = mergeRules): boolean =>
	!isSame(before, now, new Set([...derived, ...fileNames, ...unordered]));

/** Lists whose order means nothing keep the one that they had: when two people each append an element, git can't merge their work. */
export function keepOrder(former: unknown, now: PlainRecord, rules = mergeRules): PlainRecord {
	const sort = (key: string, value: unknown): unknown => {
		if (key === freeKey) {
			return value;
		}
		const known = get(former, key);
		if (rules.unordered.has(key) && Array.isArray(value) && !isSame(known, value)) {
			const list = known ?? [];
			return new Merger(rules).mergeLists({ before: list, theirs: list, ours: value }, [], true) ?? value;
		}
		return isRecord(value) ? keepOrder(known, value, rules) : value;
	};
	return Object.fromEntries(Object.entries(now).map(([key, value]) => [key, sort(key, value)]));
}

const getAt = (value: unknown, path: string): unknown => path.split(".").reduce(get, value);

const withValue = (record: PlainRecord | undefined, [key, ...rest]: string[], value: unknown): PlainRecord =>
	Object.assign(Array.isArray(record) ? [...record] : { ...record }, {
		[key!]: rest.length > 0 ? withValue(record?.[key!], rest, value) : value,
	});

const getFileName = (path: unknown) => (typeof path === "string" ? path.slice(path.lastIndexOf("/") + 1) : path);

class Merger {
	constructor(
		private readonly _rules: MergeRules,
		readonly conflicts: string[][] = [],
	) {}

	/** `key`: under which a record has it; elements of lists have none. */
	merge(versions: Versions, path: string[], key = ""): unknown {
		if (key === freeKey && this._rules !== noRules) {
			return new Merger(noRules, this.conflicts).merge(versions, path);
		}
		const { before, theirs, ours } = versions;
		const { unordered, derived, fileNames } = this._rules;
		if (isSame(theirs, ours)) {
			return theirs;
		}
		if (unordered.has(key) && Array.isArray(theirs) && Array.isArray(ours)) {
			return this.mergeLists(versions, path, true) ?? this._choose(versions, path);
		}
		const areRecords = isRecord(theirs) && isRecord(ours);
		// Records keep the order of keys that they have in the file.
		if (!areRecords && isSame(before, theirs)) {
			return ours;
		}
		if (isSame(before, ours)) {
			return theirs;
		}
		if (derived.has(key)) {
			// The newest build of the editor that has saved the project.
			return key === "build" ? Math.max(Number(theirs), Number(ours)) : ours;
		}
		if (fileNames.has(key) && typeof ours === "string") {
			const [nameBefore, theirName, ownName] = [before, theirs, ours].map(getFileName);
			return ours.slice(0, ours.lastIndexOf("/") + 1) + this._choose({ before: nameBefore, theirs: theirName, ours: ownName }, path);
		}
		if (areRecords) {
			return this._mergeRecords(before, theirs, ours, path);
		}
		return this.mergeLists(versions, path, false) ?? this._choose(versions, path);
	}

	/** For values that are no sum of others. */
	private _choose(versions: Versions, path: string[]): unknown {
		this._noteConflict(versions, path);
		return isEdited(versions.before, versions.ours, this._rules) ? versions.ours : versions.theirs;
	}

	/** If both have edited a value, and not in the same way. */
	private _noteConflict({ before, theirs, ours }: Versions, path: string[]) {
		const differ = (a: unknown, b: unknown) => isEdited(a, b, this._rules);
		if (differ(before, ours) && differ(before, theirs) && differ(theirs, ours)) {
			this.conflicts.push(path);
		}
	}

	private _mergeRecords(before: unknown, theirs: PlainRecord, ours: PlainRecord, path: string[]): PlainRecord {
		const sides = { theirs, ours };
		for (const { leaders, followers } of this._rules.groups) {
			const differ = (a: unknown, b: unknown) => leaders.some((leader) => !isSame(getAt(a, leader), getAt(b, leader)));
			if (differ(theirs, ours)) {
				const [leading, following] = differ(before, ours) ? (["ours", "theirs"] as const) : (["theirs", "ours"] as const);
				sides[following] = this._follow(before, sides[leading], sides[following], followers, path);
			}
		}
		for (const { leader, values } of this._rules.places) {
			if (!isSame(getAt(theirs, leader), getAt(ours, leader))) {
				sides.theirs = this._keepPlace(before, sides.theirs, ours, [[leader], ...values], path);
			}
		}
		const entries = joinKeys(sides.theirs, sides.ours).map((key): [string, unknown] => {
			const versions = { before: get(before, key), theirs: get(sides.theirs, key), ours: get(sides.ours, key) };
			return [key, this.merge(versions, [...path, key], key)];
		});
		const merged = Object.fromEntries(entries.filter(([, value]) => value !== undefined));
		for (const { sources, results } of this._rules.computed) {
			const isFrom = (side: PlainRecord) => [...sources, ...results].every((path) => isSame(getAt(side, path), getAt(merged, path)));
			if (results.some((key) => key in merged) && !isFrom(ours) && !isFrom(theirs)) {
				for (const key of results) {
					delete merged[key];
				}
			}
		}
		return merged;
	}

	/** Gives their version all of ours if both have changed the same part of a place: its other parts would mean something else with it. */
	private _keepPlace(before: unknown, theirs: PlainRecord, ours: PlainRecord, parts: string[][], path: string[]): PlainRecord {
		const isChanged = (side: unknown) => (key: string) => !isSame(getAt(side, key), getAt(before, key));
		const haveBoth = parts.some((keys) => keys.some(isChanged(theirs)) && keys.some(isChanged(ours)));
		const differing = [...new Set(parts.flat())].filter((key) => haveBoth && !isSame(getAt(theirs, key), getAt(ours, key)));
		this.conflicts.push(...differing.filter(isChanged(theirs)).map((key) => [...path, ...key.split(".")]));
		return differing.reduce((side, key) => withValue(side, key.split("."), getAt(ours, key)), theirs);
	}

	/** Takes dependent values from the side that has changed their leading value. */
	private _follow(before: unknown, leading: PlainRecord, following: PlainRecord, followers: RegExp, path: string[]): PlainRecord {
		const isSameFile = (key: string) =>
			this._rules.fileNames.has(key) && getFileName(get(following, key)) === getFileName(get(leading, key));
		const keys = Object.keys({ ...following, ...leading }).filter((key) => followers.test(key) && !isSameFile(key));
		for (const key of keys.filter((key) => !this._rules.derived.has(key))) {
			const value = get(following, key);
			if (!isSame(value, get(before, key)) && !isSame(value, get(leading, key))) {
				this.conflicts.push([...path, key]);
			}
		}
		return { ...following, ...Object.fromEntries(keys.map((key) => [key, get(leading, key)])) };
	}

	/** Undefined if the elements of the lists can't be identified. */
	mergeLists({ before, theirs, ours }: Versions, path: string[], isUnordered: boolean): unknown[] | undefined {
		if (!Array.isArray(theirs) || !Array.isArray(ours)) {
			return undefined;
		}
		const rows = alignLists([Array.isArray(before) ? before : [], theirs, ours], isUnordered);
		const merged = rows?.flatMap(({ label, isGuess, before, theirs, ours }) => {
			const inside = label ? [...path, label] : path;
			if (isGuess && theirs && ours) {
				this._noteConflict({ before, theirs, ours }, inside);
			}
			// What we have removed may not be what they have made. Without rules, `theirs` may be the file of this window itself.
			const kept = isGuess && this._rules !== noRules ? theirs : undefined;
			return this.merge({ before, theirs, ours }, inside) ?? kept ?? [];
		});
		return merged && sortByFrame(merged, theirs, ours);
	}
}
