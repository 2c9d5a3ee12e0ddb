import { type Color3, type GraphBlock, GraphError, GraphRisk, Observable, type PlainRecord, readBlocks } from "korvale";
import { reasonOf } from "../../../tools/reason.ts";
import { runEdit } from "../../edits/edit.ts";
import { arrange, type BlockPosition, blockWidth, getBlockHeight } from "./arrange.ts";
import { toKindTitle } from "./titles.ts";

/** Something that can be added to a graph. */
export interface NewBlock<B> {
	/** Also the name of the block that it makes. */
	title: string;
	make(): B;
}

/** The differences between graphs of materials and of effects. */
export interface GraphKind<B extends GraphBlock> {
	/** That of its files. */
	readonly customType: string;
	/** By the titles of their groups. */
	readonly newBlocks: Readonly<Record<string, readonly NewBlock<B>[]>>;
	read(record: PlainRecord): B;
	/** A summary of a block's settings, if its name isn't enough. */
	describe(block: B): string;
	/** The explanation when a graph can be drawn, but still has a problem. */
	readonly risk: string;
	/** Why two matching plugs still can't be connected, considering all other wires. */
	refuse?(wire: Wire<B>, all: readonly Wire<B>[]): string | null;
	/** The last block of this kind can't be removed: without one, the graph couldn't be opened again. */
	readonly requiredName?: string;
	/** Of these kinds only the first block counts. */
	readonly singleNames?: readonly string[];
}

export interface Wire<B> {
	from: B;
	output: string;
	to: B;
	input: string;
}

/** A part of the plane on which the blocks lie. */
export interface Area {
	from: BlockPosition;
	to: BlockPosition;
}

/** A plug from which a wire leads to a block that is yet to be added. */
export interface LooseEnd<B> {
	block: B;
	plug: string;
	isInput: boolean;
}

interface Problem<B> {
	message: string;
	block: B | null;
	/** The preview still shows the graph. */
	isDrawn: boolean;
}

/** Each input has one wire at most. */
export const getWireKey = ({ to, input }: Pick<Wire<GraphBlock>, "to" | "input">): string => `${to.id} ${input}`;

/** Many types are compatible, but some belong together. */
const isExact = <B extends GraphBlock>({ from, output, to, input }: Wire<B>): boolean =>
	from.getOutputTypes(output)[0] === to.kind.types[input]?.[0];

/** Everything about blocks except for their values. */
export const describeForm = (blocks: readonly GraphBlock[]): string =>
	JSON.stringify(
		blocks.map((block) => {
			const { value: _value, name: _name, comments: _comments, ...record } = block.serialize();
			return record;
		}),
	);

const marker = "korvale-blocks";

const areSame = <T>(one: readonly T[], other: readonly T[]) => one.length === other.length && one.every((item) => other.includes(item));

/** The graph that a window edits, with the positions of its blocks and the selection. It knows no specific kinds of blocks. */
export class Graph<B extends GraphBlock> {
	blocks: B[] = [];
	selected: readonly B[] = [];
	/** By their keys. */
	selectedWires: readonly string[] = [];
	/** Why the graph can't be drawn now, or not everywhere. */
	problem: Problem<B> | null = null;
	/** Notified when blocks, wires, positions or the selection have changed. */
	readonly onChanged = new Observable<void>();
	/** Notified when a value has changed, even during a drag. */
	readonly onValueChanged = new Observable<void>();

	/** Everything in the file except for the blocks and, once somebody has moved one, their positions. */
	private _record: PlainRecord = {};
	private readonly _positions = new WeakMap<GraphBlock, BlockPosition>();
	/** Whether somebody has moved a block. Until then, the file keeps its present layout, or none. */
	private _isArranged = false;

	constructor(readonly kind: GraphKind<B>) {}

	// ── The file ──

	/**
	 * Blocks without a position are arranged below the others. That doesn't count as an edit. Fails for files without such a graph.
	 * True: the blocks that were there only have other values.
	 */
	show(record: PlainRecord): boolean {
		const { customType, requiredName, read } = this.kind;
		if (record.customType !== customType) {
			const found = record.customType ? `something of the class "${record.customType}"` : "something without a class";
			throw new Error(`It holds no such graph, but ${found}.`);
		}
		const blocks = readBlocks(record, read);
		if (requiredName && !blocks.some((block) => block.getClassName() === requiredName)) {
			throw new Error(`Its graph has no block "${toKindTitle(requiredName)}".`);
		}
		const { editorData } = record;
		if (JSON.stringify(editorData) === JSON.stringify(this.collect().editorData) && describeForm(blocks) === describeForm(this.blocks)) {
			this._record = { ...record, editorData: this._record.editorData };
			this._takeValues(blocks);
			return true;
		}
		this._record = record;
		this.blocks = blocks;
		this.selected = [];
		this.selectedWires = [];
		this.problem = null;
		this._isArranged = false;
		const locations = Array.isArray(editorData?.locations) ? (editorData.locations as PlainRecord[]) : [];
		const known = new Map(locations.map((location) => [location?.blockId, { x: location?.x, y: location?.y }]));
		const hasPosition = ({ id }: B) => Number.isFinite(known.get(id)?.x) && Number.isFinite(known.get(id)?.y);
		for (const block of blocks.filter(hasPosition)) {
			this._positions.set(block, known.get(block.id)!); // just tested
		}
		const { x, y } = this.findPositionBelow(blocks.filter(hasPosition));
		const others = arrange(blocks.filter((block) => !hasPosition(block)));
		for (const [block, position] of others) {
			this._positions.set(block, { x: x + position.x, y: y + position.y });
		}
		this.onChanged.notify();
		return false;
	}

	/** From the same blocks. Undo steps know the objects that hold the present values. */
	private _takeValues(blocks: readonly B[]): void {
		for (const [index, { name, comments, value }] of blocks.entries()) {
			const block = this.blocks[index]!;
			Object.assign(block, { name, comments });
			if (typeof value === "number") {
				block.value = value;
			} else {
				(block.value as Color3).copyFrom(value as Color3); // of one type
			}
		}
		this.onChanged.notify();
	}

	readonly collect = (): PlainRecord => {
		const record = { ...this._record, blocks: this.blocks.map((block) => block.serialize()) };
		if (!this._isArranged) {
			return record;
		}
		const locations = this.blocks.map((block) => ({ blockId: block.id, ...this.getPosition(block) }));
		return { ...record, editorData: { ...this._record.editorData, locations } };
	};

	// ── What is there ──

	getPosition(block: B): BlockPosition {
		return this._positions.get(block) ?? { x: 0, y: 0 };
	}

	/** A position where a block of this size covers no other, as close as possible to the centre of this area. Null if there is none. */
	findRoom({ from, to }: Area, height: number, width = blockWidth): BlockPosition | null {
		const [gap, step] = [15, 40];
		const taken = this.blocks.map((block) => ({ ...this.getPosition(block), height: getBlockHeight(block) }));
		const isFree = ({ x, y }: BlockPosition) =>
			taken.every(
				(other) =>
					other.x >= x + width + gap || x >= other.x + blockWidth + gap || other.y >= y + height + gap || y >= other.y + other.height + gap,
			);
		const last = { x: to.x - width - gap, y: to.y - height - gap };
		const positions: (BlockPosition & { distance: number })[] = [];
		for (let x = from.x + gap; x <= last.x; x += step) {
			for (let y = from.y + gap; y <= last.y; y += step) {
				positions.push({ x, y, distance: Math.hypot(x - (from.x + last.x) / 2, y - (from.y + last.y) / 2) });
			}
		}
		return positions.sort((one, other) => one.distance - other.distance).find(isFree) ?? null;
	}

	/** Below these. */
	findPositionBelow(blocks: readonly B[]): BlockPosition {
		const positions = blocks.map((block) => ({ block, ...this.getPosition(block) }));
		return {
			x: positions.length > 0 ? Math.min(...positions.map(({ x }) => x)) : 0,
			y: positions.length > 0 ? Math.max(...positions.map(({ block, y }) => y + getBlockHeight(block))) + 25 : 0,
		};
	}

	getWires(): Wire<B>[] {
		return this.blocks.flatMap(
			(to) => [...to.connections].map(([input, { block, output }]) => ({ from: block as B, output, to, input })), // blocks of one graph are of one kind
		);
	}

	/** Why two plugs can't be connected; null if they can. */
	findRefusal({ from, output, to, input }: Wire<B>): string | null {
		const taken = to.kind.types[input] ?? [];
		if (!from.getOutputTypes(output).some((type) => taken.includes(type))) {
			return `"${input}" of "${to.name}" doesn't take what "${from.name}" gives.`;
		}
		if (this._leadsTo(to, from)) {
			return "This wire would close a circle.";
		}
		return this.kind.refuse?.({ from, output, to, input }, this.getWires()) ?? null;
	}

	/** The best wire between a loose end and a new block, if there is one. */
	findWire({ block: held, plug, isInput }: LooseEnd<B>, block: B): Wire<B> | null {
		const wires = isInput
			? block.kind.outputs.map((output) => ({ from: block, output, to: held, input: plug }))
			: block.kind.inputs.map((input) => ({ from: held, output: plug, to: block, input }));
		const fitting = wires.filter((wire) => this.findRefusal(wire) === null);
		return fitting.find(isExact) ?? fitting[0] ?? null;
	}

	/** The blocks that can be added, by group. For a loose end, only matching ones, with exact matches of the type first. */
	listNewBlocks(end: LooseEnd<B> | null): { group: string; block: NewBlock<B> }[] {
		const all = Object.entries(this.kind.newBlocks).flatMap(([group, blocks]) => blocks.map((block) => ({ group, block })));
		if (!end) {
			return all;
		}
		const fitting = all.flatMap((found) => {
			const wire = this.findWire(end, found.block.make());
			return wire ? [{ found, isExact: isExact(wire) }] : [];
		});
		return fitting.sort((one, other) => Number(other.isExact) - Number(one.isExact)).map(({ found }) => found);
	}

	/** Whether the wires at a block are still valid when it has other values. */
	allows(block: B, change: Partial<B>): boolean {
		const before = Object.fromEntries(Object.keys(change).map((name) => [name, block[name as keyof B]]));
		Object.assign(block, change);
		const fits = this.getWires().every((wire) => wire.from !== block || this.findRefusal(wire) === null);
		Object.assign(block, before);
		return fits;
	}

	/** Whether `from` leads to `to`, directly or through others, or is the same block. */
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

	select(blocks: readonly B[], wires: readonly string[] = []): void {
		if (!areSame(blocks, this.selected) || !areSame(wires, this.selectedWires)) {
			this.selected = blocks;
			this.selectedWires = wires;
			this.onChanged.notify();
		}
	}

	/** After an undo or redo, or an edit of a field. */
	refresh(): void {
		this.selected = this.selected.filter((block) => this.blocks.includes(block));
		const wires = new Set(this.getWires().map(getWireKey));
		this.selectedWires = this.selectedWires.filter((key) => wires.has(key));
		this.onChanged.notify();
	}

	/** Gets the result of building the graph elsewhere, from copies of the blocks with the same ids. */
	tell(error: unknown): void {
		const id = error instanceof GraphError ? error.block?.id : undefined;
		const problem = error
			? { message: reasonOf(error), block: this.blocks.find((block) => block.id === id) ?? null, isDrawn: error instanceof GraphRisk }
			: null;
		if (problem?.message !== this.problem?.message || problem?.block !== this.problem?.block) {
			this.problem = problem;
			this.onChanged.notify();
		}
	}

	// ── Edits, each a step of the window's history ──

	/** All changes that `change` makes to blocks, wires and positions become one undo step. */
	private _edit(change: () => void): void {
		const before = this._capture();
		// Paths in removed blocks must follow moved files, too: an undo brings them back.
		const objects: GraphBlock[] = [...this.blocks];
		let after: (() => void) | null = null;
		runEdit({
			objects,
			redo: () => {
				if (after) {
					after();
				} else {
					change();
					objects.push(...this.blocks);
					after = this._capture();
				}
			},
			undo: before,
		});
	}

	private _capture(): () => void {
		const blocks = [...this.blocks];
		const states = blocks.map((block) => ({ block, connections: [...block.connections], position: this.getPosition(block) }));
		const { _isArranged: isArranged } = this;
		return () => {
			this.blocks.splice(0, this.blocks.length, ...blocks);
			for (const { block, connections, position } of states) {
				block.connections.clear();
				for (const [input, output] of connections) {
					block.connections.set(input, output);
				}
				this._positions.set(block, position);
			}
			this._isArranged = isArranged;
		};
	}

	private _setPosition(block: B, position: BlockPosition): void {
		this._positions.set(block, { x: Math.round(position.x), y: Math.round(position.y) });
		this._isArranged = true;
	}

	/** The block of this kind that is there, if only one counts. */
	private _findSingle(name: string, others: Iterable<B> = []): B | undefined {
		return this.kind.singleNames?.includes(name) ? [...this.blocks, ...others].find((block) => block.getClassName() === name) : undefined;
	}

	/** With a wire to the loose end, if there is one. Of a kind of which only one block counts, the one that is there gets it. */
	add({ title, make }: NewBlock<B>, position: BlockPosition, end: LooseEnd<B> | null = null): void {
		const block = make();
		block.name = title;
		const single = this._findSingle(block.getClassName());
		const wire = end && this.findWire(end, single ?? block);
		if (single) {
			wire && this.connect(wire);
			this.select([single]);
			return;
		}
		this._edit(() => {
			this.blocks.push(block);
			this._setPosition(block, position);
			wire?.to.connect(wire.input, wire.from, wire.output);
		});
		this.select([block]);
	}

	/** Replaces the previous wire of the input. */
	connect(wire: Wire<B>): void {
		if (!this.findRefusal(wire)) {
			this._edit(() => wire.to.connect(wire.input, wire.from, wire.output));
		}
	}

	move(positions: ReadonlyMap<B, BlockPosition>): void {
		this._edit(() => {
			for (const [block, position] of positions) {
				this._setPosition(block, position);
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

	get canRemove(): boolean {
		return this.removable.length > 0 || this.selectedWires.length > 0;
	}

	/** The selected wires, and selected blocks with their wires. */
	removeSelected(): void {
		if (!this.canRemove) {
			return;
		}
		const removed = new Set<GraphBlock>(this.removable);
		const wires = new Set(this.selectedWires);
		this._edit(() => {
			this.blocks.splice(0, this.blocks.length, ...this.blocks.filter((block) => !removed.has(block)));
			for (const to of this.blocks) {
				for (const [input, { block: from }] of [...to.connections]) {
					if (removed.has(from) || wires.has(getWireKey({ to, input }))) {
						to.connections.delete(input);
					}
				}
			}
		});
		this.select([]);
	}

	/** The selected blocks as a text, with the wires between them. */
	copySelected(): string {
		const blocks = this.selected.map((block) => ({ record: block.serialize(), place: this.getPosition(block) }));
		return JSON.stringify({ [marker]: blocks });
	}

	/**
	 * Adds copied blocks where there is room in this area, or else below all others. Instead of a second block of a kind of which only
	 * one counts, the one that is there gets the wires. False when the text holds no blocks of such a graph.
	 */
	paste(text: string, area: Area | null = null): boolean {
		let records: { record: PlainRecord; place: BlockPosition }[]; // another window may be of an older version
		try {
			// Copies get their own ids.
			records = JSON.parse(text, (name, value) => (name === "uniqueId" ? undefined : value))[marker];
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
				const block = this.kind.read(rest);
				made.set(id, this._findSingle(block.getClassName(), made.values()) ?? block);
			}
		} catch {
			return false; // of the other kind of graph
		}
		const added = records.filter(({ record }) => !this.blocks.includes(made.get(record.id)!));
		if (added.length === 0) {
			this.select([...new Set(made.values())]);
			return true;
		}
		const [left, top] = [Math.min(...added.map(({ place }) => place.x)), Math.min(...added.map(({ place }) => place.y))];
		const right = Math.max(...added.map(({ place }) => place.x)) + blockWidth;
		const bottom = Math.max(...added.map(({ record, place }) => place.y + getBlockHeight(made.get(record.id)!)));
		const corner = (area && this.findRoom(area, bottom - top, right - left)) ?? this.findPositionBelow(this.blocks);
		this._edit(() => {
			for (const { record, place } of records) {
				const block = made.get(record.id)!; // just made
				for (const { name, blockId, output } of (record.inputs ?? []) as PlainRecord[]) {
					const from = made.get(blockId);
					if (from) {
						block.connect(name, from, output);
					}
				}
				if (!this.blocks.includes(block)) {
					this.blocks.push(block);
					this._setPosition(block, { x: corner.x + place.x - left, y: corner.y + place.y - top });
				}
			}
		});
		this.select([...new Set(made.values())]);
		return true;
	}
}
