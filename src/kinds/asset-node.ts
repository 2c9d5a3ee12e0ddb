import { type Node, type Scene, TransformNode } from "korvale";
import { listen } from "../tools/listen.ts";
import { giveNewIds } from "../tools/new-ids.ts";
import { isNodeVisibleInGraph } from "../tools/node/metadata.ts";

type Cloneable = Node & { clone?(name: string, parent: Node): Node | null };

const state = Symbol("state");

/** A node that shows a file of the project. */
export abstract class AssetNode extends TransformNode {
	/** Kept out of the enumerable fields, which can be animated and saved. */
	private readonly [state]: { loads: number; stopFollowing: () => void };

	constructor(name: string, scene: Scene) {
		super(name, scene);
		giveNewIds(this);
		this[state] = { loads: 0, stopFollowing: listen(scene.onBeforeRenderObservable, () => this._follow()) };
	}

	/** Before each frame: lets what is shown follow the node. */
	protected _follow(): void {}

	/** Of several loads in quick succession the last one counts. Returns whether this one still does. */
	protected _startLoad(): () => boolean {
		const load = ++this[state].loads;
		return () => this[state].loads === load && !this.isDisposed();
	}

	/** Made from what a save of the source would write. It loads the same file itself. */
	override clone(name: string, parent = this.parent, doNotCloneChildren = false): this {
		const { id: _id, uniqueId: _uniqueId, ...record } = this.serialize();
		const clone = TransformNode.Parse({ ...record, name }, this.getScene()) as this; // the record names the class
		clone.parent = parent;
		// Children that the editor has added to the source itself are added to the clone in the same way.
		const children = doNotCloneChildren ? [] : (this.getChildren(isNodeVisibleInGraph) as Cloneable[]);
		for (const child of children) {
			child.clone?.(`${clone.name}.${child.name}`, clone); // nodes of plug-ins may have none
		}
		return clone;
	}

	override dispose(doNotRecurse = false, disposeMaterialAndTextures = false): void {
		this[state].stopFollowing();
		super.dispose(doNotRecurse, disposeMaterialAndTextures);
	}
}
