import { GetReason, listenFrom, type PlainRecord } from "korvale";
import { loadNodeSound } from "../../sounds.ts";
import { type ExportedScene, findNew } from "./exported-scene.ts";

/** Sounds for scripts to play. The listener is at the active camera. */
export async function readSounds(exported: ExportedScene): Promise<void> {
	const { scene, record, rootUrl, former } = exported;
	const engine = scene.getEngine();
	// Scripts may change the active camera at any time.
	if (!former) {
		scene.onBeforeRenderObservable.add(() => listenFrom(engine, scene.activeCamera));
	}

	const holders = ((record.transformNodes ?? []) as PlainRecord[]).filter((node) => node.isSoundNode && node.soundRelativePath);
	await Promise.all(
		holders.map(async (stored) => {
			const node = findNew(scene.transformNodes, stored.id, exported);
			try {
				await (node && loadNodeSound(node, stored, rootUrl));
			} catch (error) {
				console.error(`The sound of "${stored.name}" can't be loaded: ${GetReason(error)}`);
			}
		}),
	);
}
