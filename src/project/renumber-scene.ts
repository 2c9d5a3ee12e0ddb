import { chooseFirstVersion } from "desktop-shell/json";
import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { isRecord, toTextAsRead } from "../kinds/files/unread-values.ts";
import { UniqueNumber } from "../tools/tools.ts";
import { decodeText, parseRecord, readFiles } from "./load/read-files.ts";

// Scenes know materials, effects and menus by their numbers. A copy of a scene must not share those of materials that only it holds:
// once the first scene gives one a file, the copy would take its look.

/** By their old numbers. */
export type Numbers = ReadonlyMap<unknown, unknown>;

const isMaterial = (place: string) => /^(m|multiM)aterials\.uniqueId$|\.materials?UniqueIds?$/.test(place);
const isEffect = (place: string) => place === "nodeParticleSystemSet.id";

/** `key`: under which the value stands, and that of the record around it. */
function replace(value: unknown, getNumber: (number: unknown, place: string) => unknown, key = "", place = ""): unknown {
	if (Array.isArray(value)) {
		return value.map((part) => replace(part, getNumber, key, place));
	}
	if (isRecord(value)) {
		return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, replace(part, getNumber, name, `${key}.${name}`)]));
	}
	return isMaterial(place) || isEffect(place) ? getNumber(value, place) : value;
}

/** The record of a scene's file, with other numbers for what its objects wear. */
export const renumber = (record: PlainRecord, numbers: Numbers): PlainRecord =>
	replace(record, (number) => numbers.get(number) ?? number) as PlainRecord; // of the same form

/**
 * Makes a copied scene follow what was copied along. With `shared`, the numbers of materials that have a file, all of its other
 * materials get new ones.
 */
export async function renumberScene(scenePath: string, copied: Numbers, shared?: ReadonlySet<unknown>): Promise<void> {
	const numbers = new Map(copied);
	const getNumber = (number: unknown, place: string) => {
		if (shared && isMaterial(place) && typeof number === "number" && !numbers.has(number) && !shared.has(number)) {
			numbers.set(number, UniqueNumber.Get());
		}
		return numbers.get(number) ?? number;
	};
	const names = await files.glob("*/*.json", { cwd: scenePath, nodir: true });
	for await (const { name, content } of readFiles(scenePath, names)) {
		const text = content instanceof Error ? "" : decodeText(content);
		// Damaged files stay as they are, and so do those in which git has left two versions.
		const record = chooseFirstVersion(text) === text ? parseRecord(text) : null;
		let isChanged = false;
		const renumbered = replace(record, (number, place) => {
			const own = getNumber(number, place);
			isChanged ||= own !== number;
			return own;
		});
		if (isChanged) {
			const indent = /^([ \t]+)"/m.exec(text)?.[1];
			await files.write(paths.join(scenePath, name), toTextAsRead(renumbered as PlainRecord, indent));
		}
		const menu = /^gui\/(\d+)\.json$/.exec(name)?.[1];
		if (menu && numbers.has(Number(menu))) {
			await files.rename(paths.join(scenePath, name), paths.join(scenePath, `gui/${numbers.get(Number(menu))}.json`));
		}
	}
}
