/*
 * Holds the inspector rows that different tables of particle systems can share, grouped into
 * sections and smaller lists that a table puts together in its own order. Most rows edit a
 * property of the system directly. The capacity is different: its field edits a separate object,
 * which changes the system only when the edit is complete. Some lists are built by helper
 * functions while the module loads, so their order here matters.
 */
import { BaseParticleSystem, type ObjectOf } from "korvale";
import { onParticleSystemModifiedObservable } from "../../../../tools/observables.ts";
import { on, type Row } from "../../../fields/row-kinds.ts";
import { lengthStep } from "../common-rows.ts";
import { ParticleActions } from "./actions.tsx";

// Sections that both kinds of particle systems have.

type System = ObjectOf<"particleSystems">;

/**
 * A system's name is also shown elsewhere in the editor, so a change of it is announced through
 * `follow`.
 */
export const commonSections: Row<System>[] = [
	{
		kind: "section",
		title: "Common",
		rows: [
			{ kind: "info", label: "Type", text: (system) => system.getClassName() },
			{ kind: "text", label: "Name", property: "name", follow: (system) => onParticleSystemModifiedObservable.notify(system) },
			{ kind: "switch", label: "Prevent Auto Start", property: "preventAutoStart" },
		],
	},
	{ kind: "section", title: "Actions", rows: [{ kind: "component", component: ParticleActions }] },
];

export const motionRows: Row<System>[] = [
	{ kind: "vector", label: "Offset", property: "worldOffset", step: lengthStep },
	{ kind: "vector", label: "Gravity", property: "gravity", step: lengthStep },
];

export const textureSection: Row<System> = {
	kind: "section",
	title: "Textures",
	rows: [
		{ kind: "texture", label: "Base Texture", property: "particleTexture", hideLevel: true, hideSize: true },
		{
			kind: "list",
			label: "Blend Mode",
			property: "blendMode",
			items: [
				{ text: "Add", value: BaseParticleSystem.BLENDMODE_ADD },
				{ text: "Multiply", value: BaseParticleSystem.BLENDMODE_MULTIPLY },
				{ text: "Multiply Add", value: BaseParticleSystem.BLENDMODE_MULTIPLYADD },
				{ text: "One-one", value: BaseParticleSystem.BLENDMODE_ONEONE },
				{ text: "Standard", value: BaseParticleSystem.BLENDMODE_STANDARD },
			],
		},
	],
};

/** The maximum number of particles. Changing it removes all present ones, so it only takes effect when the edit is complete. */
class Capacity {
	/**
	 * Begins with the system's present capacity. The field then changes only this copy, so the
	 * particles live on while a number is being typed or dragged.
	 */
	constructor(
		private readonly _system: System,
		public capacity = _system.getCapacity(),
	) {}

	apply() {
		const { _system: system } = this;
		// The field can yield fractions, but particles are counted in whole numbers. With 250.7
		// the capacity becomes 250, and if the system has 250 already, nothing is reset.
		const capacity = Math.trunc(this.capacity);
		if (capacity !== system.getCapacity()) {
			// The number is written before the two resets, so that both already run with the new
			// capacity.
			system._capacity = capacity;
			system.reset();
			system._reset();
		}
	}
}

/**
 * The limit and the step come from the calling table. The minimum of 1 keeps the field from asking
 * for a system without room for any particle. `settle` is what carries the number over to the
 * system.
 */
export const capacityRow = (max: number, step: number): Row<System> =>
	on(
		(system: System) => new Capacity(system),
		[{ kind: "number", label: "Capacity", property: "capacity", min: 1, max, step, settle: (capacity) => capacity.apply() }],
	);

/** A minimum and a maximum, between which each particle gets a random value. */
const rangeBlock = (title: string, low: keyof System & string, high: keyof System & string): Row<System> => ({
	kind: "block",
	title,
	rows: rangeRows(low, high),
});

/**
 * Gives the two fields side by side and without a title, for places that have a heading of their
 * own. Neither accepts a negative number.
 */
export const rangeRows = (low: keyof System & string, high: keyof System & string): Row<System>[] => [
	{
		kind: "pair",
		rows: [
			{ kind: "number", label: "Min", property: low, min: 0, grayLabel: true },
			{ kind: "number", label: "Max", property: high, min: 0, grayLabel: true },
		],
	},
];

/**
 * Not made with `rangeRows`, because these speeds are shown in degrees and have no lower limit: a
 * negative one turns the particle the other way.
 */
export const spinRows: Row<System>[] = [
	{
		kind: "pair",
		rows: [
			{ kind: "number", label: "Min", property: "minAngularSpeed", asDegrees: true, step: 0.1, grayLabel: true },
			{ kind: "number", label: "Max", property: "maxAngularSpeed", asDegrees: true, step: 0.1, grayLabel: true },
		],
	},
];

/**
 * `rangeBlock` is called while this list is being built and itself calls `rangeRows`. Both are
 * constants, so the list has to stay below them; further up, loading the module would throw an
 * error.
 */
export const emissionRows: Row<System>[] = [
	{ kind: "number", label: "Rate", property: "emitRate" },
	{ kind: "number", label: "Stop Duration", property: "targetStopDuration", min: 0, step: 0.01 },
	rangeBlock("Emit Power", "minEmitPower", "maxEmitPower"),
	rangeBlock("Lifetime", "minLifeTime", "maxLifeTime"),
];

export const colorRows: Row<System>[] = [
	{ kind: "color", label: "Color 1", property: "color1" },
	{ kind: "color", label: "Color 2", property: "color2" },
	{ kind: "color", label: "Dead", property: "colorDead" },
];

/**
 * While the sheet is off, its switch is the only row left in that section.
 */
const isSheet = (system: System) => system.isAnimationSheetEnabled;

export const lastSections: Row<System>[] = [
	{
		kind: "section",
		title: "Animation Sheet",
		rows: [
			{ kind: "switch", label: "Is Animation Sheet Enabled", property: "isAnimationSheetEnabled" },
			{ kind: "number", label: "Start Cell Id", property: "startSpriteCellID", min: 0, when: isSheet },
			{ kind: "number", label: "End Cell Id", property: "endSpriteCellID", min: 0, when: isSheet },
			{ kind: "number", label: "Cell Change Speed", property: "spriteCellChangeSpeed", min: 0, when: isSheet },
			{ kind: "number", label: "Cell Width", property: "spriteCellWidth", min: 0, when: isSheet },
			{ kind: "number", label: "Cell Height", property: "spriteCellHeight", min: 0, when: isSheet },
			{ kind: "switch", label: "Random Start Cell", property: "spriteRandomStartCell", when: isSheet },
		],
	},
	{ kind: "section", title: "Misc", rows: [{ kind: "switch", label: "Use Logarithmic Depth", property: "useLogarithmicDepth" }] },
];
