import { NodeParticleSystemSet, type PlainRecord } from "korvale";
import { reasonOf } from "../../tools/reason.ts";
import { createScratch } from "../files/file-for-each.ts";
import type { SceneLoading } from "../files/scene-file-kind.ts";

/** Throws why nothing can be made of an effect. Nobody sees this one, so its pictures needn't be loaded. */
async function tryOut(effect: PlainRecord): Promise<void> {
	const graph = NodeParticleSystemSet.Parse(effect);
	for (const block of graph.attachedBlocks) {
		block.url = block.textureDataUrl = null;
	}
	const set = await graph.buildAsync(createScratch().scene);
	set.dispose();
}

/**
 * Scenes hold a copy of each effect, and its file may have been edited while they were closed: what that says counts. Where it
 * can't be told which file it is, or nothing can be made of it, the copy does.
 */
export async function findNewestEffects(loading: SceneLoading): Promise<(record: PlainRecord) => Promise<PlainRecord>> {
	const assets = [...(await loading.readAssets(".npss"))];
	const find = async (id: string): Promise<PlainRecord | null> => {
		const found = assets.filter(([, effect]) => !(effect instanceof Error) && effect.id === id);
		const names = found.map(([place]) => `"assets/${place}"`).join(" and ");
		if (found.length > 1) {
			loading.warn(`${names} hold the same effect, as copies do. The scene keeps its own version; give one of them another "id".`);
		}
		const [, newest] = found.length === 1 ? found[0]! : [];
		try {
			await (newest && tryOut(newest));
			return newest ?? null;
		} catch (error) {
			loading.warn(`${names} holds no effect that can be shown. The scene keeps its own version: ${reasonOf(error)}`);
			return null;
		}
	};
	const known = new Map<string, Promise<PlainRecord | null>>();
	return async (record) => {
		const copy: PlainRecord | undefined = record.nodeParticleSystemSet;
		if (!copy?.id) {
			return record;
		}
		known.set(copy.id, known.get(copy.id) ?? find(copy.id));
		const newest = await known.get(copy.id);
		return newest ? { ...record, nodeParticleSystemSet: { uniqueId: copy.uniqueId, ...newest } } : record;
	};
}
