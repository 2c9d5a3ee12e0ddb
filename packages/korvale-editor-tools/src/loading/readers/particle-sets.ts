import { GetReason, NodeParticleSystemSet, type PlainRecord } from "korvale";
import { buildParticleSet } from "../../particles.ts";
import { type ExportedScene, findNew } from "./exported-scene.ts";

/** Particle effects whose graph is in the record of the mesh that emits them. Effects that can't be created are left out. */
export async function readParticleSets(exported: ExportedScene): Promise<void> {
	const { scene, record, rootUrl } = exported;
	const holders = ((record.meshes ?? []) as PlainRecord[]).filter(({ nodeParticleSystemSet }) => nodeParticleSystemSet);
	for (const stored of holders) {
		const mesh = findNew(scene.meshes, stored.id, exported);
		try {
			const set = mesh && (await buildParticleSet(NodeParticleSystemSet.Parse(stored.nodeParticleSystemSet), mesh, rootUrl));
			if (set && mesh.isDisposed()) {
				set.dispose();
			} else if (set) {
				mesh.onDisposeObservable.add(() => set.dispose());
				set.start();
			}
		} catch (error) {
			console.error(`The particles of "${stored.name}" can't be shown: ${GetReason(error)}.`);
		}
	}
}
