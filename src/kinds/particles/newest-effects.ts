import { NodeParticleSystemSet, type PlainRecord } from "korvale";
import { reasonOf } from "../../tools/reason.ts";
import { createScratch } from "../files/file-for-each.ts";
import type { SceneLoading } from "../files/scene-file-kind.ts";

/** Throws if an effect can't be built. It is never shown, so its textures aren't loaded. */
async function tryOut(effect: PlainRecord): Promise<void> {
	const graph = NodeParticleSystemSet.Parse(effect);
	for (const block of graph.attachedBlocks) {
		block.url = block.textureDataUrl = null;
	}
	const set = await graph.buildAsync(createScratch().scene);
	set.dispose();
}

/**
 * Scenes hold a copy of each effect, and the original file may have been edited while they were closed: then the file wins. If
 * the file is ambiguous or can't be built, the copy is used.
 */
export async function findNewestEffects(loading: SceneLoading): Promise<(record: PlainRecord) => Promise<PlainRecord>> {
	const assets = [...(await loading.readAssets(".npss"))].filter((asset): asset is [string, PlainRecord] => !(asset[1] instanceof Error));
	const choose = async (found: [place: string, effect: PlainRecord][]): Promise<PlainRecord | null> => {
		const names = found.map(([place]) => `"assets/${place}"`).join(" and ");
		if (found.length > 1) {
			loading.warn(`${names} hold the same effect, as copies do. The scene keeps its own version; give one of them another "id".`);
			return null;
		}
		const [, newest] = found[0]!;
		try {
			await tryOut(newest);
			return newest;
		} catch (error) {
			loading.warn(`${names} holds no effect that can be shown. The scene keeps its own version: ${reasonOf(error)}`);
			return null;
		}
	};
	const chosen = new Map<string, Promise<PlainRecord | null>>();
	return async (record) => {
		const copy: PlainRecord | undefined = record.nodeParticleSystemSet;
		const sources = copy?.id ? assets.filter(([, { id }]) => id === copy.id) : [];
		const blocks = JSON.stringify(copy?.blocks);
		// Usually nothing has changed, and building a heavy effect just to test it takes as long as showing it.
		if (!copy || sources.every(([, effect]) => JSON.stringify(effect.blocks) === blocks)) {
			return record;
		}
		chosen.set(copy.id, chosen.get(copy.id) ?? choose(sources));
		const newest = await chosen.get(copy.id);
		return newest ? { ...record, nodeParticleSystemSet: { uniqueId: copy.uniqueId, ...newest } } : record;
	};
}
