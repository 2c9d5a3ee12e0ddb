import { type GraphBlock, GraphError, Observable, type PlainRecord } from "korvale";
import { runEdit } from "../../edits/edit.ts";
import { arrange, type Place } from "./arrange.ts";
import { toKindTitle } from "./kind-title.ts";

/** What differs between graphs of materials and of effects. */
export interface GraphKind<B extends GraphBlock> {
	/** Class names of all blocks that can be added. */
	readonly blockNames: readonly string[];
	make(className: string): B;
	read(record: PlainRecord): B;
	/** The last block of this kind stays: a graph without one couldn't be opened again. */
	readonly requiredName: string;
}

export interface Wire<B> {
	from: B;
	output: string;
	to: B;
	input: string;
}

/** What a file holds of a graph. */
export interface GraphContent<B> {
	blocks: B[];
	editorData: PlainRecord | null;
}

const marker = "korvale-blocks";

/** The graph that a window edits, where its blocks lie, and what is selected. It knows no block by name. */
export class Graph<B extends GraphBlock> {
	blocks: B[] = [];
	selected: readonly B[] = [];
	/** Why the graph can't be drawn as it is now. */
	problem: { message: string; block: GraphBlock | null } | null = null;
	/** Told when there are other blocks, wires, places or selected ones. */
	readonly onChanged = new Observable<void>();
	/** Told when a value has changed, also at each step of a drag. */
	readonly onValueChanged = new Observable<void>();

	private _editorData: PlainRecord | null = null;
	private readonly _places = new WeakMap<GraphBlock, Place>();
	/** Somebody has moved a block. Until then the file keeps the layout that it has, or none. */
	private _isArranged = false;

	constructor(readonly kind: GraphKind<B>) {}

	// ── The file ──

	/** Blocks without a place are arranged, which is no edit. */
	show({ blocks, editorData }: GraphContent<B>): void {
		this.blocks = blocks;
		this.selected = [];
		this._editorData = editorData;
		this._isArranged = false;
		const locations = (editorData?.locations ?? []) as PlainRecord[];
		const known = new Map(locations.map(({ blockId, x, y }) => [blockId, { x, y }]));
		const isPlaced = blocks.every(({ id }) => Number.isFinite(known.get(id)?.x) && Number.isFinite(known.get(id)?.y));
		const arranged = isPlaced ? null : arrange(blocks);
		for (const block of blocks) {
			this._places.set(block, arranged?.get(block) ?? known.get(block.id)!); // all of them have one
		}
		this.onChanged.notify();
	}

	get editorData(): PlainRecord | null {
		if (!this._isArranged) {
			return this._editorData;
		}
		const locations = this.blocks.map((block) => ({ blockId: block.id, ...this.getPlace(block) }));
		return { ...this._editorData, locations };
	}

	// ── What is there ──

	getPlace(block: B): Place {
		return this._places.get(block) ?? { x: 0, y: 0 };
	}

	getWires(): Wire<B>[] {
		return this.blocks.flatMap(
			(to) => [...to.connections].map(([input, { block, output }]) => ({ from: block as B, output, to, input })), // blocks of one graph are of one kind
		);
	}

	/** Why a wire can't be; null when it can. */
	findRefusal({ from, output, to, input }: Wire<B>): string | null {
		const taken = to.kind.types[input] ?? [];
		if (!from.getOutputTypes(output).some((type) => taken.includes(type))) {
			return `"${input}" of "${to.name}" doesn't take what "${from.name}" gives.`;
		}
		return this._leadsTo(to, from) ? "This wire would close a circle." : null;
	}

	/** Whether the wires that begin at a block still fit when it has other values. */
	allows(block: B, change: Partial<B>): boolean {
		const before = Object.fromEntries(Object.keys(change).map((name) => [name, block[name as keyof B]]));
		Object.assign(block, change);
		const fits = this.getWires().every((wire) => wire.from !== block || this.findRefusal(wire) === null);
		Object.assign(block, before);
		return fits;
	}

	/** Whether something of `from` reaches `to`, or they are one. */
	private _leadsTo(from: GraphBlock, to: GraphBlock): boolean {
		const seen = new Set<GraphBlock>();
		const search = (block: GraphBlock): boolean => {
			if (block === from) {
				return true;
			}
			if (seen.has(block)) {
				return false;
			}
			seen.add(block);
			return [...block.connections.values()].some(({ block: before }) => search(before));
		};
		return search(to);
	}

	select(blocks: readonly B[]): void {
		if (blocks.length !== this.selected.length || blocks.some((block) => !this.selected.includes(block))) {
			this.selected = blocks;
			this.onChanged.notify();
		}
	}

	/** After an undo or redo, or an edit of a field. */
	refresh(): void {
		this.selected = this.selected.filter((block) => this.blocks.includes(block));
		this.onChanged.notify();
	}

	/** Hears whether the graph can be drawn. */
	tell(error: unknown): void {
		const problem = error
			? { message: error instanceof Error ? error.message : String(error), block: error instanceof GraphError ? error.block : null }
			: null;
		if (problem?.message !== this.problem?.message) {
			this.problem = problem;
			this.onChanged.notify();
		}
	}

	// ── Edits, each a step of the window's history ──

	/** Whatever `change` does to blocks, wires and places is taken back as a whole. */
	private _edit(change: () => void): void {
		const before = this._capture();
		let after: (() => void) | null = null;
		runEdit({
			objects: this.blocks,
			redo: () => {
				if (after) {
					after();
				} else {
					change();
					after = this._capture();
				}
			},
			undo: before,
		});
	}

	private _capture(): () => void {
		const blocks = [...this.blocks];
		const states = blocks.map((block) => ({ block, connections: [...block.connections], place: this.getPlace(block) }));
		const { _isArranged: isArranged } = this;
		return () => {
			this.blocks.splice(0, this.blocks.length, ...blocks);
			for (const { block, connections, place } of states) {
				block.connections.clear();
				for (const [input, output] of connections) {
					block.connections.set(input, output);
				}
				this._places.set(block, place);
			}
			this._isArranged = isArranged;
		};
	}

	private _place(block: B, place: Place): void {
		this._places.set(block, { x: Math.round(place.x), y: Math.round(place.y) });
		this._isArranged = true;
	}

	add(className: string, place: Place): void {
		const block = this.kind.make(className);
		block.name = toKindTitle(className);
		this._edit(() => {
			this.blocks.push(block);
			this._place(block, place);
		});
		this.select([block]);
	}

	/** In place of the one that the input has had. */
	connect(wire: Wire<B>): void {
		if (!this.findRefusal(wire)) {
			this._edit(() => wire.to.connect(wire.input, wire.from, wire.output));
		}
	}

	disconnect(wires: readonly Wire<B>[]): void {
		if (wires.length > 0) {
			this._edit(() => {
				for (const { to, input } of wires) {
					to.connections.delete(input);
				}
			});
		}
	}

	move(places: ReadonlyMap<B, Place>): void {
		this._edit(() => {
			for (const [block, place] of places) {
				this._place(block, place);
			}
		});
	}

	arrange(): void {
		this.move(arrange(this.blocks));
	}

	get removable(): readonly B[] {
		const isRequired = (block: B) => block.getClassName() === this.kind.requiredName;
		const isLeft = this.blocks.some((block) => isRequired(block) && !this.selected.includes(block));
		const [kept] = isLeft ? [] : this.selected.filter(isRequired);
		return this.selected.filter((block) => block !== kept);
	}

	/** With their wires. */
	removeSelected(): void {
		const removed = new Set<GraphBlock>(this.removable);
		if (removed.size === 0) {
			return;
		}
		this._edit(() => {
			this.blocks.splice(0, this.blocks.length, ...this.blocks.filter((block) => !removed.has(block)));
			for (const block of this.blocks) {
				for (const [input, { block: from }] of [...block.connections]) {
					if (removed.has(from)) {
						block.connections.delete(input);
					}
				}
			}
		});
		this.select([]);
	}

	/** The selected blocks as a text, with the wires between them. */
	copySelected(): string {
		const blocks = this.selected.map((block) => ({ record: block.serialize(), place: this.getPlace(block) }));
		return JSON.stringify({ [marker]: blocks });
	}

	/** False when the text holds no blocks of such a graph. */
	paste(text: string): boolean {
		let records: { record: PlainRecord; place: Place }[];
		try {
			records = JSON.parse(text)[marker];
			if (!Array.isArray(records) || records.length === 0) {
				return false;
			}
		} catch {
			return false;
		}
		const made = new Map<unknown, B>();
		try {
			for (const { record } of records) {
				const { id, ...rest } = record;
				made.set(id, this.kind.read(rest));
			}
		} catch {
			return false; // of the other kind of graph
		}
		this._edit(() => {
			for (const { record, place } of records) {
				const block = made.get(record.id)!; // just made
				for (const { name, blockId, output } of (record.inputs ?? []) as PlainRecord[]) {
					const from = made.get(blockId);
					if (from) {
						block.connect(name, from, output);
					}
				}
				this.blocks.push(block);
				this._place(block, { x: place.x + 30, y: place.y + 30 });
			}
		});
		this.select([...made.values()]);
		return true;
	}
}
