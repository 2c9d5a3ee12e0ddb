import type { PlainRecord } from "korvale";
import type { SceneLoading } from "./scene-file-kind.ts";
import { SceneMark } from "./scene-mark.ts";

/** Reads files one after another. A damaged one stays, and what was made of it is disposed. */
export async function readEach(
	names: readonly string[],
	words: string,
	loading: SceneLoading,
	read: (record: PlainRecord, name: string) => unknown,
): Promise<void> {
	for await (const { name, content } of loading.read(names)) {
		const mark = new SceneMark(loading.lists);
		try {
			await read(loading.parse(name, content), name);
		} catch (error) {
			mark.disposeNewer();
			loading.fail(words, name, error);
		}
		loading.step();
		await loading.yielder.yieldIfDue();
	}
}
