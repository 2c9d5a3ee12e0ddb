import { type PlainRecord, Tools } from "korvale";
import { UniqueNumber } from "./tools.ts";

/** Every object that the editor creates gets an `id` and a `uniqueId` of its own. */
export function giveNewIds<T extends { id: string; uniqueId: number }>(object: T): T {
	object.id = Tools.RandomId();
	object.uniqueId = UniqueNumber.Get();
	return object;
}

/** The record of a copy that is an asset of its own, with ids that nothing refers to yet. */
export const withNewIds = (record: PlainRecord): PlainRecord => ({
	...record,
	...(record.id !== undefined && { id: Tools.RandomId() }),
	uniqueId: UniqueNumber.Get(),
});
