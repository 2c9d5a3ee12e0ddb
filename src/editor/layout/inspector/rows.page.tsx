/*
 * Mounts inspector rows in a page and edits them through DOM events, checking that each edit
 * reaches the object and can be undone and redone. `editEveryField` builds the objects and gives
 * each table those that it accepts; `editTable` runs a `TableTest` per object, which asks
 * `findSteps` for the edits of a field and collects faults as text. Sets of row objects record
 * what was edited, so rows that never showed can be reported at the end. The kite functions try
 * the same path on a small class of their own.
 */
import {
	Color3,
	NodeMaterialBlock,
	NodeMaterialBlockConnectionPointTypes,
	PBRMaterial,
	type Scene,
	Sprite,
	SpriteManager,
	Texture,
	Vector3,
} from "korvale";
import { AdvancedDynamicTexture } from "korvale-gui";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import "../../../ui/theme.css";
import { buildEveryKind } from "../../../../tests/support/every-kind.ts";
import { createSceneEditor } from "../../../../tests/support/scene-editor.ts";
import { addGroundMesh, addMeshCommands } from "../../../kinds/mesh/primitives.ts";
import { libraryMaterialCommands, materialCommands } from "../../../project/material-commands.ts";
import { isNodeMaterial } from "../../../tools/guards/material.ts";
import { isSpriteManagerNode, isSpriteMapNode } from "../../../tools/guards/sprites.ts";
import { createDecalMesh, setDecalRecord } from "../../../tools/mesh/decal.ts";
import { onTextureAddedObservable } from "../../../tools/observables.ts";
import { getInspectorPropertyValue } from "../../../tools/property.ts";
import { clearUndoRedo, redo, stack, undo } from "../../../tools/undoredo.ts";
import type { EditorWindow } from "../../editor-window.ts";
import { lengthUnits } from "../../fields/length.tsx";
import { type FieldRow, on, type Row, type RowsOf } from "../../fields/row-kinds.ts";
import { getFieldOptions, getShownRows, isFieldRow, Rows } from "../../fields/rows.tsx";
import { IsSearched, setInspectorSearch } from "../../fields/search.ts";
import { findInspectors, inspectorFiles } from "./object-inspector.ts";

// Edits every field of every table as a user would, each field on a page of its own.

const isSeen = () => new Promise((resolve) => setTimeout(resolve));

function fill(input: HTMLInputElement | HTMLTextAreaElement, text: string) {
	// The framework watches the property of the element itself.
	const { set } = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(input), "value")!;
	// React puts its own `value` property on the element to remember the last text. The
	// prototype's setter goes past it, so the event below counts as a change; after a plain
	// assignment React would see no difference.
	set!.call(input, text);
	input.dispatchEvent(new Event("input", { bubbles: true }));
}

/** Another value that the field takes, in the unit that it shows. */
function chooseNumber({ value }: HTMLInputElement, options: { min?: number; max?: number; asDegrees?: boolean }): string {
	// Bounds are in radians where the field shows degrees, so they are scaled before comparing: a
	// maximum of π becomes 180.
	const unit = options.asDegrees ? 180 / Math.PI : 1;
	const { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY } = options;
	const fits = (number: number) => number !== Number(value) && number >= min * unit && number <= max * unit;
	// The first candidate that differs and lies within the bounds wins. With 0 to 1 and a value of
	// 0.5, 1.5 and -0.5 fall outside, the middle equals the value, and 0 is taken. Without bounds
	// the middle is NaN, which fits nothing.
	const found = [Number(value) + 1, Number(value) - 1, (min + max) * 0.5 * unit, min * unit, max * unit].find(fits);
	return String(found);
}

/** Bounds of a colour's parts. */
const channel = { min: 0, max: 1 };

/**
 * One edit of a field. The caller awaits it, so steps that open a menu or load an image can finish
 * first.
 */
type Step = () => void | Promise<void>;

/**
 * Imitates a drag from elsewhere in the editor: the data is a JSON array with a single entry,
 * stored under the given type.
 */
function drop(target: Element, type: string, dropped: string) {
	const dataTransfer = new DataTransfer();
	dataTransfer.setData(type, JSON.stringify([dropped]));
	target.dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true }));
}

/** The edits that a field offers: one for each of its inputs, or of its items. */
function findSteps(kind: FieldRow<never>["kind"], field: HTMLElement, options: object): Step[] {
	const find = <E extends HTMLElement>(selector: string) => [...field.querySelectorAll<E>(selector)];
	// React listens to `focusout` for its blur handlers, because `blur` itself doesn't bubble.
	const leave = (element: HTMLElement) => element.dispatchEvent(new FocusEvent("focusout", { bubbles: true }));
	// Goes to the upper end, or to the lower one if the slider is already there, so the value
	// moves wherever it starts. The `change` event is what a browser sends when the handle is
	// released.
	const slide = (input: HTMLInputElement) => () => {
		fill(input, String(input.valueAsNumber === Number(input.max) ? input.min : input.max));
		input.dispatchEvent(new Event("change", { bubbles: true }));
	};
	// Takes an index instead of an element because the options are looked up only after the menu
	// was opened. The search covers the whole document, as a menu may be rendered outside its
	// field.
	const choose = (index: number) => async () => {
		field.querySelector<HTMLElement>("[role=combobox], button")!.click();
		await isSeen();
		const options = [...document.querySelectorAll<HTMLElement>("[role=option]")];
		options[index]!.focus();
		options[index]!.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
		options[index]!.click();
	};
	// A field of kind "length" has no items of its own; its menu offers the units.
	const items = "items" in options ? (options.items as unknown[]) : kind === "length" ? lengthUnits : [];
	const slots: Partial<Record<typeof kind, [type: string, dropped: string]>> = {
		asset: ["assets", `/project/assets/${"assetType" in options && options.assetType === "image" ? "iron.png" : "thing.json"}`],
		entity: ["graph/node", "lamp"],
		texture: ["assets", "/project/assets/iron.png"],
	};
	// Fields that take a drop get just this one step; switches, inputs and menus inside them are
	// left alone.
	const slot = slots[kind];
	if (slot) {
		return [
			async () => {
				// A slot takes a texture once its image is read.
				const taken = kind === "texture" && new Promise((resolve) => onTextureAddedObservable.addOnce(resolve));
				// The observer was added above, before this drop, so a texture that arrives at
				// once isn't missed. For other kinds `taken` is false and the await passes.
				drop(field.querySelector("fieldset, output")!, ...slot);
				await taken;
			},
		];
	}
	return [
		// Twice: other rows may show in either state.
		...find("[role=switch]").flatMap((element) => [() => element.click(), () => element.click()]),
		...find<HTMLInputElement>("input[type=range]").map(slide),
		...items.map((_, index) => choose(index)),
		...find<HTMLInputElement>("input:not([type=range]), textarea").map((input) => () => {
			// Text gets an exclamation mark, so "Kite" becomes "Kite!". Kinds that aren't listed
			// here are treated as numbers, and each part of a colour as a number from 0 to 1.
			const texts: Partial<Record<typeof kind, string>> = { text: `${input.value}!`, "css-color": "rebeccapurple" };
			fill(input, texts[kind] ?? chooseNumber(input as HTMLInputElement, kind === "color" ? channel : options));
			leave(input);
		}),
	];
}

/**
 * Tries one table on one object. `run` and `_edit` call each other: after every successful step
 * the remaining rows are edited while that step's value is still in place, which reaches rows that
 * show only in this state. The set of edited rows belongs to the caller and is shared between
 * objects, so a row is tried once, on the first object that shows it.
 */
class TableTest {
	readonly faults: string[] = [];

	constructor(
		private readonly _table: RowsOf<never>,
		private readonly _object: object,
		private readonly _editor: EditorWindow,
		private readonly _edited: Set<object>,
	) {}

	/** Edits what shows and wasn't edited yet; each edit may bring other rows. */
	async run(): Promise<void> {
		// The search starts anew after each field, since edits add and remove rows. A row is
		// marked before it is edited; otherwise the nested run inside `_edit` would pick it again
		// without end.
		for (let row = this._findRow(); row; row = this._findRow()) {
			this._edited.add(row.row);
			await this._edit(row.row, row.key);
		}
	}

	/**
	 * Flattens the visible rows, parents before children, each with the object that it edits and a
	 * key that spells its path. It is worked out on every access, because an edit can change all
	 * three.
	 */
	private get _shown() {
		const list = (rows: RowsOf<never>, object: object, key: string): { row: Row<never>; object: object; key: string }[] =>
			getShownRows(rows, object, this._editor, key).flatMap((shown) => [
				shown,
				...("rows" in shown.row && shown.row.rows ? list(shown.row.rows as RowsOf<never>, shown.object, `${shown.key}/`) : []),
			]);
		return list(this._table, this._object, "");
	}

	/**
	 * Rows are told apart by identity. A table that computes its rows must return the same objects
	 * each time, or they would count as new and `run` would not finish.
	 */
	private _findRow() {
		return this._shown.find(
			(shown): shown is typeof shown & { row: FieldRow<never> } => isFieldRow(shown.row) && !this._edited.has(shown.row),
		);
	}

	/**
	 * Looks the object up by key instead of keeping it, since an edit may put another object in
	 * its place. The key must still be shown. Values are compared as JSON, thus by content, and
	 * undefined counts as null.
	 */
	private _read({ property }: FieldRow<never>, key: string): string {
		const { object } = this._shown.find((shown) => shown.key === key)!;
		return JSON.stringify(getInspectorPropertyValue(object, property) ?? null);
	}

	/**
	 * Mounts a single row in a container of its own and carries out its steps. Each step is
	 * compared before and after, then undone and redone, and the object is left with the new
	 * value.
	 */
	private async _edit(row: FieldRow<never>, key: string) {
		const { object } = this._shown.find((shown) => shown.key === key)!;
		const options = getFieldOptions(row, object, this._editor);
		const name = `${options.label ?? row.property} (${row.kind}, ${row.property})`;
		const container = document.body.appendChild(document.createElement("div"));
		const root = createRoot(container);
		// Rendering is flushed, so the inputs exist when `findSteps` looks for them right after.
		flushSync(() => root.render(<Rows rows={[row] as never} object={object as never} editor={this._editor} />));
		const read = () => this._read(row, key);
		let changes = 0;
		for (const step of findSteps(row.kind, container, options)) {
			// With an empty stack, its length after the step is the number of entries that this
			// step made.
			clearUndoRedo();
			const before = read();
			await step();
			await isSeen();
			const after = read();
			// Not a fault by itself: choosing the list item that is already chosen changes
			// nothing. Only a field without a single change is reported below.
			if (after === before) {
				continue;
			}
			changes++;
			// One edit must be one undo entry: two would take the user two undos, and none would
			// leave nothing to undo.
			if (!options.noUndoRedo && stack.length !== 1) {
				this.faults.push(`${name}: an edit made ${stack.length} undo entries`);
			}
			if (stack.length > 0) {
				undo();
				if (read() !== before) {
					this.faults.push(`${name}: undo left ${read()} in place of ${before}`);
				}
				redo();
				if (read() !== after) {
					this.faults.push(`${name}: redo left ${read()} in place of ${after}`);
				}
			}
			// Comes after redo, so the new value holds. When "Windy" is switched on, wind goes
			// from null to 1 and the "Wind" slider shows; it is edited here, before the second
			// click sets null again.
			await this.run();
		}
		// A disabled field may stay unchanged.
		if (changes === 0 && !("disabled" in options && options.disabled)) {
			this.faults.push(`${name}: no edit reached the object, which holds ${read()}`);
		}
		root.unmount();
		container.remove();
	}
}

/** Rows that stand in the table whatever the object is. */
const listRows = (rows: RowsOf<never>): Row<never>[] =>
	typeof rows === "function"
		? []
		: rows.flatMap((row: Row<never>) => [
				...(isFieldRow(row) ? [row] : []),
				...("rows" in row && row.rows ? listRows(row.rows as RowsOf<never>) : []),
			]);

/**
 * What went wrong. Later objects serve for the rows that earlier ones don't show. Tables share rows, and what one kind of
 * object doesn't show may be there for another: `shown` collects what was seen.
 */
export async function editTable(rows: RowsOf<never>, objects: object[], editor: EditorWindow, shown?: Set<object>): Promise<string[]> {
	const edited = new Set<object>();
	// Having no object is a fault only for a table with fields that are listed outright; a table
	// that is a function, or has no field, passes.
	const faults =
		objects.length > 0 || !listRows(rows).some(isFieldRow) ? [] : ["no object to try it on: add one to buildEveryKind or to this test"];
	for (const object of objects) {
		const test = new TableTest(rows, object, editor, edited);
		await test.run();
		faults.push(...test.faults);
	}
	for (const row of edited) {
		shown?.add(row);
	}
	// With `shown` the caller looks for missed rows itself, once all tables have run; without it
	// this table is judged alone.
	return shown ? faults : [...faults, ...listMissed(rows, edited)];
}

/**
 * Rows that a function computes aren't listed, so one that never shows goes unreported.
 */
const listMissed = (rows: RowsOf<never>, shown: ReadonlySet<object>): string[] =>
	listRows(rows)
		.filter((row) => isFieldRow(row) && !shown.has(row))
		.map((row) => `${(row as FieldRow<never>).property}: never showed`);

/** One on a sheet with cells, and one on a sheet with an atlas. */
function listSprites(scene: Scene): Sprite[] {
	const { spriteManager } = scene.transformNodes.find(isSpriteManagerNode)!;
	const [crow] = spriteManager!.sprites;
	// Cells are counted from the size of the texture, so a fixed size stands in for the image's
	// own.
	spriteManager!.texture!.getSize = () => ({ width: 192, height: 192 }); // nothing loads here
	const frame = { x: 0, y: 0, w: 8, h: 8 };
	const packed = new SpriteManager("Packed", null, 10, { width: 8, height: 8 }, scene, { frames: { owl: { frame }, gull: { frame } } });
	return [crow!, new Sprite("Owl", packed)];
}

/** Its options show once it has an atlas. */
async function showMap(scene: Scene): Promise<void> {
	const frame = { x: 0, y: 0, w: 8, h: 8 };
	const atlas = { frames: { grass: { frame }, stone: { frame } }, meta: { image: "map.png" } };
	const map = scene.transformNodes.find(isSpriteMapNode)!;
	await map.buildFromAbsolutePath("/project/assets/map.json", atlas, new Texture(null, scene), undefined, "/project/");
}

/** At least one object for each table. */
async function buildObjects(): Promise<{ editor: EditorWindow; objects: object[] }> {
	const { editor, scene } = createSceneEditor();
	const container = editor.layout.preview.clusteredLightContainer!;
	await buildEveryKind(scene, container);
	for (const { make } of addMeshCommands) {
		make(editor);
	}
	await showMap(scene);
	const hills = addGroundMesh(editor);
	hills.metadata!["heightMapTexturePath"] = "assets/hills.png";
	// The decal needs a mesh to lie on, and its record repeats the size of 9 and the id of that
	// mesh.
	const wall = scene.meshes[0]!;
	const sticker = createDecalMesh(wall, { size: new Vector3(9, 9, 9) });
	setDecalRecord(sticker, { angle: 0, sizeX: 9, sizeY: 9, sizeZ: 9, meshId: wall.id, position: [0, 0, 0] }, wall);
	for (const { make } of [...materialCommands, ...libraryMaterialCommands]) {
		make(scene);
	}
	const graph = scene.materials.find(isNodeMaterial)!;
	// Some graphs say "from 0 to 0" of what has no bounds.
	for (const [type, max] of [
		[NodeMaterialBlockConnectionPointTypes.Float, 0],
		[NodeMaterialBlockConnectionPointTypes.Int, 10],
	] as const) {
		// Two inputs cover both cases: the float has equal bounds, 0 and 0, while the integer has
		// a true range from 0 to 10.
		graph.attachedBlocks.push(Object.assign(new NodeMaterialBlock("InputBlock"), { type, min: 0, max, visibleInInspector: true }));
	}
	// Others get a metallic texture, which hides what belongs to this one.
	new PBRMaterial("Plaster", scene).reflectivityTexture = new Texture(null, scene);
	// The scene's lists are read last, after the decal, the materials and all other objects were
	// added.
	const { transformNodes, meshes, lights, cameras, skeletons, particleSystems, materials, multiMaterials } = scene;
	// What no scene holds joins here.
	const objects: object[] = [
		scene,
		container,
		AdvancedDynamicTexture.CreateFullscreenUI("Menu", true, scene),
		...transformNodes,
		...meshes,
		...lights,
		...cameras,
		...skeletons,
		...particleSystems,
		...materials,
		...multiMaterials,
		...listSprites(scene),
	];
	return { editor, objects };
}

/** Faults by the path of their table; a table without a fault isn't in it. */
export async function editEveryField(): Promise<Record<string, string[]>> {
	const { editor, objects } = await buildObjects();
	const faults: Record<string, string[]> = {};
	const shown = new Set<object>();
	const report = (name: string, found: string[]) => {
		if (found.length > 0) {
			// A table can be reported twice, for its edits and for its missed rows, so the second
			// report is appended to the first.
			(faults[name] ??= []).push(...found);
		}
	};
	for (const [name, inspector] of Object.entries(inspectorFiles)) {
		const accepted = objects.filter((object) => inspector.accepts(object));
		report(name, await editTable(inspector.rows, accepted, editor, shown));
	}
	// A second pass, because a shared row that one table misses may be shown by a table that comes
	// later in the first pass.
	for (const [name, inspector] of Object.entries(inspectorFiles)) {
		report(name, listMissed(inspector.rows, shown));
	}
	return faults;
}

/** What tables still show while nothing in them has the name that is searched. */
export async function searchInVain(): Promise<string[]> {
	const { editor, objects } = await buildObjects();
	const container = document.body.appendChild(document.createElement("div"));
	const root = createRoot(container);
	// Set before the first render, so no table is drawn without the search.
	setInspectorSearch("no such name");
	const left = new Set<string>();
	for (const object of objects) {
		for (const { rows } of findInspectors(object)) {
			const table = <Rows rows={rows} object={object as never} editor={editor} />;
			flushSync(() => root.render(<IsSearched value>{table}</IsSearched>));
			// The text of an element includes that of its descendants, so a label that is left
			// also shows up through its visible ancestors. The set keeps equal texts once.
			const shown = [...container.querySelectorAll("*")].filter((element) => element.checkVisibility() && element.textContent !== "");
			for (const element of shown) {
				left.add(element.textContent);
			}
		}
	}
	// The search outlives this call, and the page is used again afterwards, so the term is
	// cleared.
	setInspectorSearch("");
	root.unmount();
	container.remove();
	return [...left];
}

/**
 * Sample values for the rows below. `turn` is in radians, null in `wind` means that there is none,
 * and `lift` has no field that edits it.
 */
class Kite {
	name = "Kite";
	tail = 3;
	turn = 0.5;
	wind: number | null = null;
	cloth = "paper";
	colour = new Color3(1, 0, 0);
	place = new Vector3(0, 50, 0);
	sheet = { width: 40, height: 60 };
	string = { length: 30 };
	lift = 0;
}

const kiteRows: Row<Kite>[] = [
	{
		kind: "section",
		title: "Kite",
		rows: [
			{ kind: "text", label: "Name", property: "name" },
			{
				kind: "number",
				label: "Tail",
				property: "tail",
				// A bound can depend on the object: with y at 50 the tail goes up to 50.
				max: (kite) => kite.place.y,
				// Keeps a derived value in step with the field: a tail of 4 gives a lift of 8.
				follow: (kite) => {
					kite.lift = kite.tail * 2;
				},
			},
			{ kind: "number", label: "Turn", property: "turn", asDegrees: true, max: Math.PI },
			{
				kind: "switch",
				label: "Windy",
				property: "wind",
				convert: { show: (wind: number | null) => wind !== null, store: (isOn: boolean) => (isOn ? 1 : null) },
			},
			{ kind: "slider", label: "Wind", property: "wind", max: 12, when: (kite) => kite.wind !== null },
			{ kind: "divider" },
			{ kind: "info", label: "Lift", text: (kite) => kite.lift },
			{ kind: "list", label: "Cloth", property: "cloth", items: ["paper", "silk"].map((text) => ({ text, value: text })) },
			{
				kind: "block",
				title: "Silk",
				// The paper kite hides this block, so "Colour" is reached only by the run that
				// follows the choice of silk.
				when: (kite) => kite.cloth === "silk",
				rows: [{ kind: "color", label: "Colour", property: "colour" }],
			},
			{ kind: "vector", label: "Place", property: "place" },
			{ kind: "dimensions", label: "Sheet", property: "sheet", min: 1 },
			on((kite) => kite.string, [{ kind: "number", label: "String", property: "length" }]),
		],
	},
];

/** A kind of object that nobody else knows, with a row of each kind of field. */
export async function editKite(): Promise<{ faults: string[]; kite: object }> {
	// The kite is returned as the edits left it, so the caller can check the final values as well
	// as the faults.
	const kite = new Kite();
	const faults = await editTable(kiteRows, [kite], createSceneEditor().editor);
	return { faults, kite };
}

/** An object that takes no values. */
export const editFrozenKite = (): Promise<string[]> => {
	const kite = new Kite();
	// The empty setter matters: with a getter alone, an assignment in a module would throw,
	// whereas here the write is silently lost and must be noticed by comparison.
	Object.defineProperty(kite, "tail", { get: () => 3, set() {} });
	return editTable(kiteRows, [kite], createSceneEditor().editor);
};

/**
 * Leaves the table mounted, so the caller can work it with real keys and clicks. Rendering isn't
 * flushed, so the caller has to wait for the fields.
 */
export function showKite(): void {
	createRoot(document.body).render(<Rows rows={kiteRows} object={new Kite()} editor={createSceneEditor().editor} />);
}
