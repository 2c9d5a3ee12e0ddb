import type { PlainRecord } from "korvale";
import { dataDigestKey, layoutKeys } from "./rules.ts";

/** Records of meshes and morph targets in a file of a scene folder that leave their numbers to data files. */
export const listDataOwners = (file: PlainRecord): PlainRecord[] =>
	[...(file.meshes ?? []), ...(file.targets ?? [])].filter((record) => typeof record.delayLoadingFile === "string");

/** Its name in the scene folder, such as "geometries/box.korvalebinarymeshdata". */
export const getDataNameOf = ({ delayLoadingFile }: PlainRecord): string => delayLoadingFile.split("/").slice(-2).join("/");

export const listDataNames = (file: PlainRecord): string[] => listDataOwners(file).map(getDataNameOf);

/** Notes in a version of a file what the data files hold that it names: records only fit with their own version of the data. */
export function addDataDigests(file: PlainRecord, getDigest: (name: string) => number | null | undefined): PlainRecord {
	for (const record of listDataOwners(file)) {
		record[dataDigestKey] = getDigest(getDataNameOf(record));
	}
	return file;
}

export function removeDataDigests(file: PlainRecord): PlainRecord {
	for (const record of listDataOwners(file)) {
		delete record[dataDigestKey];
	}
	return file;
}

/**
 * Several meshes may share a data file. Records that describe an old version of it are updated from `others`, which describe the
 * present one.
 */
export function followData(
	file: PlainRecord,
	isGone: (name: string, digest: number) => boolean,
	others: ReadonlyMap<string, PlainRecord | null>,
): void {
	for (const record of listDataOwners(file)) {
		const name = getDataNameOf(record);
		if (!isGone(name, record[dataDigestKey])) {
			continue;
		}
		const candidates = [...others.values()].flatMap((other) => (other ? listDataOwners(other) : []));
		for (const present of candidates.filter((candidate) => getDataNameOf(candidate) === name)) {
			const layout = Object.entries(present).filter(([key]) => layoutKeys.test(key));
			Object.assign(record, Object.fromEntries(layout));
		}
	}
}
