/*
 * Times how long 200 inspector fields take to mount beside as many plain inputs, and counts
 * pointer moves, writes and long tasks while a number is dragged. A panel is a function from an
 * index to a row; mount draws it for 200 indexes into the root element, and the fields bind to
 * numbered properties of one shared object. The functions are put on window, where the benchmark
 * calls them. Mounting has to be measured first, since showDraggable leaves its own root in the
 * same element. After it, startWatching comes before the moves and readWatch after them, all on
 * one shared record.
 */
import "../../src/ui/theme.css";
import { Texture } from "korvale";
import type { ReactNode } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { EditorInspectorColorField } from "../../src/editor/fields/color.tsx";
import { EditorInspectorListField } from "../../src/editor/fields/list.tsx";
import { EditorInspectorNumberField } from "../../src/editor/fields/number.tsx";
import { EditorInspectorSliderField } from "../../src/editor/fields/slider.tsx";
import { EditorInspectorStringField } from "../../src/editor/fields/string.tsx";
import { EditorInspectorSwitchField } from "../../src/editor/fields/switch.tsx";
import { EditorInspectorTextureField } from "../../src/editor/fields/texture/texture.tsx";

const object: Record<string, unknown> = {};
for (let index = 0; index < 200; index++) {
	// Sevenths give long fractions, such as 0.142857… for index 1, so number fields have more than
	// round values to show.
	object[`number${index}`] = index / 7;
	object[`text${index}`] = `text ${index}`;
	object[`texture${index}`] = Object.assign(new Texture(null, null), { url: "assets/wood.png" });
	object[`color${index}`] = { r: 0, g: 0.5, b: 1, clone: () => ({ r: 0, g: 0.5, b: 1 }) };
}
const items = [
	{ text: "One", value: "text 1" },
	{ text: "Two", value: "text 2" },
];
const noop = () => {};

/**
 * React warns about an input that has a value but no change handler, hence the empty one.
 */
const drawPlain = (index: number) => <input key={index} value={`text ${index}`} onChange={noop} />;

/**
 * The texture entry gives false for three of four indexes, which React draws as nothing, so 200
 * indexes make 50 texture fields.
 */
const kinds: Record<string, (index: number) => ReactNode> = {
	number: (index) => <EditorInspectorNumberField key={index} object={object} property={`number${index}`} label="Intensity" />,
	text: (index) => <EditorInspectorStringField key={index} object={object} property={`text${index}`} label="Name" />,
	switch: (index) => <EditorInspectorSwitchField key={index} object={object} property={`number${index}`} label="Enabled" />,
	list: (index) => <EditorInspectorListField key={index} object={object} property={`text${index}`} label="Kind" items={items} />,
	slider: (index) => <EditorInspectorSliderField key={index} object={object} property={`number${index}`} label="Contrast" />,
	/** Each counts as four: two numbers, a switch and a button. */
	texture: (index) =>
		index % 4 === 0 && <EditorInspectorTextureField key={index} object={object} property={`texture${index}`} label="Albedo Texture" />,
	color: (index) => <EditorInspectorColorField key={index} object={object} property={`color${index}`} label="Colour" />,
};

function mount(draw: (index: number) => ReactNode): number {
	const container = document.getElementById("root")!;
	const root = createRoot(container);
	const start = performance.now();
	// Without flushSync, render would only schedule the work and the clock would stop before it
	// was done.
	flushSync(() => root.render(Array.from({ length: 200 }, (_, index) => draw(index))));
	// Asking for a box forces the layout of the new rows, so its cost falls within the measured
	// time.
	container.getBoundingClientRect();
	const time = performance.now() - start;
	flushSync(() => root.unmount());
	return time;
}

/** Twenty rows as inspectors of lights and materials have them. */
const usualRows =
	"number number switch color number list number text number switch number number slider number switch list number switch number list".split(
		" ",
	);
/**
 * The twenty kinds repeat ten times over 200 rows: index 23 takes the kind at 3, a colour, and
 * binds it to color23.
 */
const drawPanel = (index: number) => kinds[usualRows[index % usualRows.length]!]!(index);

function measureMounting(rounds: number): Record<string, number[]> {
	const panels = {
		plain: drawPlain,
		"as in an inspector": drawPanel,
		"numbers only": kinds.number!,
		"lists only": kinds.list!,
		"texture slots": kinds.texture!,
	};
	const times: Record<string, number[]> = Object.fromEntries(Object.keys(panels).map((panel) => [panel, []]));
	// The five rounds below zero warm the code up and aren't kept. A call with 40 mounts each
	// panel 45 times and returns 40 times for it.
	for (let round = -5; round < rounds; round++) {
		// Panels take turns within a round, so a slow spell of the machine doesn't fall on one of
		// them alone.
		for (const [kind, draw] of Object.entries(panels)) {
			const time = mount(draw);
			if (round >= 0) {
				times[kind]!.push(time);
			}
		}
	}
	return times;
}

const watch = { events: 0, writes: 0, longest: 0 };

function showDraggable() {
	const light = {
		value: 0,
		get intensity() {
			return this.value;
		},
		set intensity(value: number) {
			this.value = value;
			watch.writes++;
		},
	};
	createRoot(document.getElementById("root")!).render(
		<>
			<EditorInspectorNumberField object={light} property="intensity" label="Brightness" />
			{Array.from({ length: 199 }, (_, index) => drawPanel(index))}
		</>,
	);
	document.addEventListener("pointermove", () => watch.events++);
	// Browsers report only tasks of 50 ms and more as long ones, so `longest` stays 0 when there
	// was none.
	new PerformanceObserver((list) => {
		for (const { duration } of list.getEntries()) {
			watch.longest = Math.max(watch.longest, duration);
		}
	}).observe({ type: "longtask" });
}

/**
 * Writes aren't reset. The caller subtracts the count returned here: 1 before and 121 after make
 * 120 writes.
 */
function startWatching() {
	watch.events = 0;
	watch.longest = 0;
	return { ...watch };
}

Object.assign(window, { measureMounting, showDraggable, startWatching, readWatch: () => ({ ...watch }) });
