import { Tools } from "korvale";
import { UniqueNumber } from "./tools.ts";

/** Every object that the editor makes is known by an `id` and a number of its own. */
export function giveNewIds<T extends { id: string; uniqueId: number }>(object: T): T {
	object.id = Tools.RandomId();
	object.uniqueId = UniqueNumber.Get();
	return object;
}
