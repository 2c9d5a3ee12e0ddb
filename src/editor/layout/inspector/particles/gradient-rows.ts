import { Color4, ColorGradient, FactorGradient, type ParticleSystem } from "korvale";
import { Plus, Trash2 } from "lucide-react";
import { registerUndoRedo } from "../../../../tools/undoredo.ts";
import { on, type Row, type RowsOf } from "../../../fields/row-kinds.ts";
import { SwitchedOff } from "../../../fields/switched-off.ts";

type Point = FactorGradient | ColorGradient;

/** One of a system's gradients: how a value changes during the life of a particle. */
export interface Gradient {
	title?: string;
	switchLabel: string;
	/** Rows that are shown while there is no gradient. */
	plainRows: Row<ParticleSystem>[];
	/** The gradient's points in the system; null without a gradient. */
	list: "_angularSpeedGradients" | "_sizeGradients" | "_colorGradients";
	/** The initial point gets the values that applied until then. */
	addFirst(system: ParticleSystem): void;
}

function copy(point: Point, gradient: number): Point {
	return point instanceof FactorGradient
		? new FactorGradient(gradient, point.factor1, point.factor2)
		: new ColorGradient(gradient, point.color1.clone(), point.color2?.clone());
}

const copyAll = (points: readonly Point[]) => points.map((point) => copy(point, point.gradient));

/** All points of a gradient as a single value, which the switch sets and removes, so that undo restores the same points. */
export class GradientPoints {
	/** Rows and undo steps refer to this array: when undo removes it from the system, redo adds the same one. */
	private _list: Point[] = [];

	constructor(
		private readonly _system: ParticleSystem,
		private readonly _gradient: Gradient,
	) {}

	get points(): readonly Point[] | null {
		return this._system[this._gradient.list]?.slice() ?? null;
	}

	set points(points: readonly Point[] | null) {
		const { _system: system, _gradient: gradient } = this;
		this._list = system[gradient.list] ?? this._list;
		this._list.splice(0, Number.POSITIVE_INFINITY, ...(points ?? []));
		(system[gradient.list] as Point[] | null) = points && this._list; // of the kind that it has always held
	}

	/** A gradient starts with the present constant values. */
	makeFirst(): Point {
		this._gradient.addFirst(this._system);
		return this._system[this._gradient.list]!.pop()!; // added just now
	}
}

function addPoint(system: ParticleSystem, points: Point[]) {
	points.sort((a, b) => a.gradient - b.gradient);
	const point = copy(points.at(-1)!, 1); // the button shows only while there are points
	registerUndoRedo({
		objects: [system],
		executeRedo: true,
		redo: () => points.push(point),
		undo: () => points.splice(points.indexOf(point), 1),
	});
}

function removePoint(system: ParticleSystem, points: Point[], point: Point) {
	let index = 0;
	registerUndoRedo({
		objects: [system],
		executeRedo: true,
		redo: () => {
			index = points.indexOf(point);
			points.splice(index, 1);
		},
		undo: () => points.splice(index, 0, point),
	});
}

const secondColors = new WeakMap<ColorGradient, { color: Color4 }>();

/** A point can have a single colour, which is then used for both. The first edit of the second one separates them. */
export function getSecondColor(point: ColorGradient): { color: Color4 } {
	let second = secondColors.get(point);
	if (!second) {
		const color = new Color4();
		for (const channel of ["r", "g", "b", "a"] as const) {
			Object.defineProperty(color, channel, {
				enumerable: true,
				get: () => (point.color2 ?? point.color1)[channel],
				set(value: number) {
					point.color2 ??= point.color1.clone();
					point.color2[channel] = value;
				},
			});
		}
		second = { color };
		secondColors.set(point, second);
	}
	return second;
}

const valueRows: Row<never>[] = [
	{
		kind: "pair",
		when: isFactor,
		rows: [
			{ kind: "number", property: "factor1" as never, step: 0.01 },
			{ kind: "number", property: "factor2" as never, step: 0.01 },
		],
	},
	{ kind: "color", label: "Color 1", property: "color1" as never, when: isColor },
	{ ...on(getSecondColor, [{ kind: "color", label: "Color 2", property: "color" }]), when: isColor },
	{ kind: "slider", label: "Position", property: "gradient" as never, min: 0, max: 1, step: 0.01 },
];

function isFactor(point: unknown): boolean {
	return point instanceof FactorGradient;
}

function isColor(point: unknown): boolean {
	return point instanceof ColorGradient;
}

/** The same row object for as long as the point exists, so that a field isn't remounted while it is being edited. */
const pointRows = new WeakMap<Point, Row<ParticleSystem>>();

function getPointRow(point: Point, points: Point[]): Row<ParticleSystem> {
	const row: Row<ParticleSystem> = pointRows.get(point) ?? {
		kind: "block",
		rows: [
			on(() => point, valueRows as RowsOf<Point>),
			{ kind: "buttons", buttons: [{ title: "Remove", icon: Trash2, run: (system) => removePoint(system, points, point) }] },
		],
	};
	pointRows.set(point, row);
	return row;
}

const getAddRow = (points: Point[]): Row<ParticleSystem> => ({
	kind: "buttons",
	buttons: [{ title: "Add", icon: Plus, run: (system) => addPoint(system, points) }],
});

export function gradientBlock(gradient: Gradient): Row<ParticleSystem> {
	const lists = new WeakMap<ParticleSystem, GradientPoints>();
	const switchedOff = new SwitchedOff<readonly Point[]>();
	const getList = (system: ParticleSystem) => {
		const list = lists.get(system) ?? new GradientPoints(system, gradient);
		lists.set(system, list);
		return list;
	};
	const useRow = on(getList, [
		{
			kind: "switch",
			label: gradient.switchLabel,
			property: "points",
			convert: (list) => ({
				...switchedOff.convert<readonly Point[]>({
					owner: list,
					find: () => list.points,
					read: copyAll,
					make: (last) => (last ? copyAll(last) : [list.makeFirst()]),
				}),
				show: (points: readonly Point[] | null) => (points?.length ?? 0) > 0, // each point can be removed, too
			}),
		},
	]);
	const rows: RowsOf<ParticleSystem> = (system) => {
		const points = (system[gradient.list] ?? []) as Point[];
		return points.length === 0
			? [useRow, ...gradient.plainRows]
			: [useRow, ...points.map((point) => getPointRow(point, points)), getAddRow(points)];
	};
	return { kind: "block", ...(gradient.title ? { title: gradient.title } : {}), rows };
}
