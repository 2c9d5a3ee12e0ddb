import { Color4 } from "../maths/color.ts";
import { Vector3 } from "../maths/vector3.ts";
import { CopyRecord, type PlainRecord } from "../misc/plainRecord.ts";
import { Tools } from "../misc/tools.ts";
import { NextUniqueId } from "../misc/uniqueId.ts";
import type { Scene } from "../scene/index.ts";
import type { SpriteManager } from "./spriteManager.ts";

const links = Symbol("links");

/** The present animation through some cells of the sheet. */
interface Running {
	from: number;
	to: number;
	loop: boolean;
	/** Milliseconds for each cell. */
	delay: number;
	passed: number;
	onEnd?: () => void;
}

const plainFields = ["width", "height", "angle", "invertU", "invertV", "isVisible", "cellIndex", "cellRef"] as const;

/** An image that always faces the camera: one cell of its manager's sheet. */
export class Sprite {
	id = Tools.RandomId();
	uniqueId = NextUniqueId();
	name: string;
	metadata: PlainRecord | null = null;
	position = new Vector3(0, 0, 0);
	width = 1;
	height = 1;
	/** Radians about the camera's view direction. */
	angle = 0;
	invertU = false;
	invertV = false;
	isVisible = true;
	color = new Color4(1, 1, 1, 1);
	/** A second factor of the colour, with which the editor highlights a sprite. */
	overrideColor: Color4 | null = null;
	/** Counts all cells of the sheet row by row. */
	cellIndex = 0;
	/** Name of the frame, on sheets with an atlas. */
	cellRef = "";

	/** Off the enumerable fields, as all links are. */
	[links]: { manager: SpriteManager; running: Running | null; isDisposed: boolean };

	constructor(name: string, manager: SpriteManager) {
		this.name = name;
		this[links] = { manager, running: null, isDisposed: false };
		manager.sprites.push(this);
	}

	getClassName(): string {
		return "Sprite";
	}

	get isDisposed(): boolean {
		return this[links].isDisposed;
	}

	get manager(): SpriteManager {
		return this[links].manager;
	}

	getScene(): Scene {
		return this.manager.getScene();
	}

	/** In the world. */
	getAbsolutePosition(): Vector3 {
		const { parent } = this.manager;
		return parent ? Vector3.TransformPoint(this.position, parent.getWorldMatrix()) : this.position.clone();
	}

	get size(): number {
		return this.width;
	}

	set size(size: number) {
		this.width = this.height = size;
	}

	// ── Animation ──

	get animationStarted(): boolean {
		return this[links].running !== null;
	}

	/** Shows the cells one after the other, both ends included; the frames of an atlas in their order. */
	playAnimation(from: number, to: number, loop: boolean, delay: number, onEnd?: () => void): void {
		this[links].running = { from, to, loop, delay: Math.max(1, delay), passed: 0, onEnd };
		this._showCell(from);
	}

	stopAnimation(): void {
		this[links].running = null;
	}

	_advance(milliseconds: number): void {
		const { running } = this[links];
		if (!running) {
			return;
		}
		running.passed += milliseconds;
		const count = Math.abs(running.to - running.from) + 1;
		const step = Math.floor(running.passed / running.delay);
		const direction = running.to < running.from ? -1 : 1;
		if (!running.loop && step >= count) {
			this._showCell(running.to);
			this.stopAnimation();
			running.onEnd?.();
			return;
		}
		this._showCell(running.from + direction * (step % count));
	}

	private _showCell(cell: number): void {
		const names = this.manager.frameNames;
		if (names) {
			this.cellRef = names[cell] ?? this.cellRef;
		} else {
			this.cellIndex = cell;
		}
	}

	// ── Copies, files and the end ──

	serialize(): PlainRecord {
		const record: PlainRecord = { id: this.id, uniqueId: this.uniqueId, name: this.name };
		for (const field of plainFields) {
			record[field] = this[field];
		}
		record.position = this.position.asArray();
		record.color = this.color.asArray();
		if (this.metadata) {
			record.metadata = CopyRecord(this.metadata);
		}
		return record;
	}

	/** The loader restores `uniqueId` and metadata itself. */
	static Parse(record: PlainRecord, manager: SpriteManager): Sprite {
		const sprite = new Sprite(record.name ?? "", manager);
		sprite.id = record.id ?? sprite.id;
		for (const field of plainFields) {
			sprite[field] = (record[field] ?? sprite[field]) as never; // of the type that the same key was written with
		}
		sprite.position = record.position ? Vector3.FromArray(record.position) : sprite.position;
		sprite.color = record.color ? Color4.FromArray(record.color) : sprite.color;
		return sprite;
	}

	dispose(): void {
		this[links].isDisposed = true;
		this.stopAnimation();
		const { sprites } = this.manager;
		const index = sprites.indexOf(this);
		if (index >= 0) {
			sprites.splice(index, 1);
		}
	}
}
