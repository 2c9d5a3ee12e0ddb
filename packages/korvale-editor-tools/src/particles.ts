import { type AbstractMesh, type NodeParticleSystemSet, ParticleSystem, type ParticleSystemSet } from "korvale";

/** Effects are made in metres, scenes in centimetres. */
const unitsPerMeter = 100;

/** Creates the effect that a graph describes, with the mesh as emitter. It isn't started yet. Disposing it doesn't dispose the mesh. */
export async function buildParticleSet(graph: NodeParticleSystemSet, mesh: AbstractMesh, rootUrl: string): Promise<ParticleSystemSet> {
	const set = await graph.buildAsync(mesh.getScene(), false, rootUrl);
	set.emitterNode = mesh;
	set.ownsEmitter = false;
	for (const system of set.systems) {
		const sizeAtCreation = system instanceof ParticleSystem && system.onSizeAtCreation;
		if (sizeAtCreation) {
			system.onSizeAtCreation = (scale) => {
				sizeAtCreation(scale);
				scale.x *= unitsPerMeter;
				scale.y *= unitsPerMeter;
			};
		}
	}
	return set;
}
