import type { PlainRecord } from "korvale";
import { markLists } from "./mark-lists.ts";
import type { SceneLoading } from "./scene-file-kind.ts";

/** Reads files one after another. A damaged one stays, and what was made of it is disposed. */
export async function readEach(
	names: readonly string[],
	words: string,
	loading: SceneLoading,
	read: (record: PlainRecord, name: string) => unknown,
): Promise<void> {
	for await (const { name, content } of loading.read(names)) {
		const disposeNewer = markLists(loading.lists);
		try {
			await read(loading.parse(name, content), name);
		} catch (error) {
			disposeNewer();
			loading.fail(words, name, error);
		}
		loading.step();
		await loading.yielder.yieldIfDue();
	}
}
