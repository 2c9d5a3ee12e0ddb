import {
	Mesh,
	type Node,
	NodeParticleSystemSet,
	type ParticleSystemSet,
	type PlainRecord,
	ReadMeshRecord,
	RegisterNodeType,
	type Scene,
} from "korvale";
import { buildParticleSet } from "korvale-editor-tools";
import { giveNewIds } from "../../tools/new-ids.ts";
import { setNodeVisibleInGraph } from "../../tools/node/metadata.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-root.ts";
import { joinWith } from "../late-parts.ts";

declare module "../../tools/guards/own-kinds.ts" {
	interface OwnKinds {
		NodeParticleSystemSetMesh: NodeParticleSystemSetMesh;
	}
}

const state = Symbol("state");

/** All 28 layers that cameras look at. */
const allLayers = 2 ** 28 - 1;

/** The node of an effect that a graph describes: its particle systems fly from here, and go where the mesh goes. */
export class NodeParticleSystemSetMesh extends Mesh {
	/**
	 * Kept out of the enumerable fields, like all references. `count` is the number of builds that were started, `shown` the one
	 * that is visible.
	 */
	[state]: { graph: NodeParticleSystemSet | null; set: ParticleSystemSet | null; count: number; shown: number } = {
		graph: null,
		set: null,
		count: 0,
		shown: 0,
	};

	constructor(
		name: string,
		scene: Scene,
		parent?: Node | null,
		source?: Mesh | null,
		doNotCloneChildren?: boolean,
		clonePhysicsImpostor?: boolean,
	) {
		super(name, scene, parent, source, doNotCloneChildren, clonePhysicsImpostor);
		if (!source) {
			// Effects are made in metres.
			this.scaling.set(100, 100, 100);
		}
	}

	override getClassName(): string {
		return "NodeParticleSystemSetMesh";
	}

	/** Null until it is given one. */
	get nodeParticleSystemSet(): NodeParticleSystemSet | null {
		return this[state].graph;
	}

	/** The systems built from the graph; null while it is being built. */
	get particleSystemSet(): ParticleSystemSet | null {
		return this[state].set;
	}

	/** Uses another effect, from the record in a ".npss" file. If that can't be built, this fails and the present one stays. */
	async buildNodeParticleSystemSet(record: PlainRecord): Promise<void> {
		const links = this[state];
		const graph = NodeParticleSystemSet.Parse(record);
		graph.id = record.id ?? graph.id;
		graph.uniqueId = record.uniqueId ?? graph.uniqueId;
		const build = ++links.count;
		// The record is kept here: a save while the systems are still being built, or after a failure, must not lose the only
		// copy of the graph.
		links.graph ??= graph;
		const set = await buildParticleSet(graph, this, getProjectAssetsRootUrl() ?? "");
		if (links.shown > build || this.isDisposed()) {
			set.dispose();
			return;
		}
		if (links.graph !== graph) {
			this._endSet();
		}
		Object.assign(links, { graph, set, shown: build });
		for (const system of set.systems) {
			giveNewIds(system);
			setNodeVisibleInGraph(system, false);
		}
		set.start();
		const scene = this.getScene();
		joinWith(this, {
			leave: () => set.systems.map((system) => scene.removeParticleSystem(system)),
			join: () => links.set === set && set.systems.map((system) => scene.addParticleSystem(system)),
		});
	}

	private _buildLater(record: PlainRecord): void {
		this.buildNodeParticleSystemSet(record).catch((error: Error) => {
			console.error(`The particles of "${this.name}" can't be built: ${error.message}.`);
		});
	}

	private _endSet(): void {
		const { set, graph } = this[state];
		set?.dispose();
		graph?.dispose();
		this[state].set = this[state].graph = null;
	}

	override dispose(doNotRecurse = false, _disposeMaterialAndTextures = true): void {
		this._endSet();
		super.dispose(doNotRecurse, true);
	}

	override clone(
		name = this.name,
		parent: Node | null = null,
		doNotCloneChildren = false,
		clonePhysicsImpostor = true,
	): NodeParticleSystemSetMesh {
		const clone = super.clone(name, parent, doNotCloneChildren, clonePhysicsImpostor) as NodeParticleSystemSetMesh; // of the same class
		const record = this._serializeGraph();
		if (record) {
			clone._buildLater(record);
		}
		return clone;
	}

	private _serializeGraph(): PlainRecord | null {
		const { graph } = this[state];
		return graph && { ...graph.serialize(), id: graph.id, uniqueId: graph.uniqueId };
	}

	override serialize(record: PlainRecord = {}): PlainRecord {
		super.serialize(record);
		record.isNodeParticleSystemMesh = true;
		const graph = this._serializeGraph();
		if (graph) {
			record.nodeParticleSystemSet = graph;
		}
		return record;
	}

	/** The systems come when they are built. */
	override _readRecord(record: PlainRecord): void {
		if (record.nodeParticleSystemSet) {
			this._buildLater(record.nodeParticleSystemSet);
		}
	}

	/** Fails for a broken graph. */
	static override Parse(record: PlainRecord, scene: Scene, rootUrl = ""): NodeParticleSystemSetMesh {
		if (record.nodeParticleSystemSet) {
			// Checked right away, so that the load of the file fails, not a later frame.
			NodeParticleSystemSet.Parse(record.nodeParticleSystemSet);
		}
		const mesh = new NodeParticleSystemSetMesh(record.name ?? "", scene);
		ReadMeshRecord(mesh, record, rootUrl);
		mesh.layerMask = Math.abs(Math.trunc(Number(record.layerMask) || 0)) || allLayers;
		return mesh;
	}
}

RegisterNodeType("NodeParticleSystemSetMesh", (name, scene) => new NodeParticleSystemSetMesh(name, scene));
