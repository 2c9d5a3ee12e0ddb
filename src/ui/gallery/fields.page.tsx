/*
 * Shows the inspector's fields at work on one object, `light`. Most get this object and the name
 * of a property rather than a value and a callback; the key field is given its value and reports a
 * new one. React doesn't notice changes to `light`, so undo and redo raise a counter. It is the
 * key of the outermost element, and thus all fields are mounted again and read the current values.
 */
import { Color3, Color4, Quaternion, Vector2, Vector3 } from "korvale";
import { Box, Camera, Lightbulb } from "lucide-react";
import { useEffect, useReducer } from "react";
import { EditorInspectorBlockField } from "../../editor/fields/block.tsx";
import { EditorInspectorColorField } from "../../editor/fields/color.tsx";
import { EditorInspectorCssColorField } from "../../editor/fields/css-color.tsx";
import { EditorInspectorDimensionsField } from "../../editor/fields/dimensions.tsx";
import { EditorInspectorKeyField } from "../../editor/fields/key.tsx";
import { EditorInspectorListField } from "../../editor/fields/list.tsx";
import { EditorInspectorNumberField } from "../../editor/fields/number.tsx";
import { EditorInspectorSectionField } from "../../editor/fields/section.tsx";
import { EditorInspectorSliderField } from "../../editor/fields/slider.tsx";
import { EditorInspectorStringField } from "../../editor/fields/string.tsx";
import { EditorInspectorSwitchField } from "../../editor/fields/switch.tsx";
import { EditorInspectorVectorField } from "../../editor/fields/vector.tsx";
import { listen } from "../../tools/listen.ts";
import { onRedoObservable, onUndoObservable } from "../../tools/undoredo.ts";
import { buttonVariants } from "../button.tsx";
import { PopoverButton } from "../popover-button.tsx";
import { SlotSamples } from "./slots.page.tsx";

/** The live object that the fields edit. */
export const light = {
	name: "Sun",
	description: "Two\nlines",
	ink: "white",
	intensity: 1,
	fraction: 0.25,
	angle: Math.PI / 4,
	enabled: true,
	locked: false,
	diffuse: new Color3(1, 0.6, 0.2),
	glow: new Color3(2, 0.5, 0),
	fog: new Color4(0.2, 0.4, 0.8, 0.5),
	position: new Vector3(0, 100, 0),
	offset: new Vector2(0.5, 0.5),
	rotationQuaternion: Quaternion.Identity(),
	size: { width: 512, height: 256 },
	contrast: 30,
	kind: 2,
	target: "Mesh 42",
	key: 87,
};

/**
 * `value` is what `light.kind` holds and `text` is what people read: the kind starts as 2, which
 * is Spot. The last entry does without an icon.
 */
const kinds = [
	{ text: "Point", value: 1, icon: <Lightbulb /> },
	{ text: "Spot", value: 2, icon: <Camera /> },
	{ text: "Directional", value: 3 },
];
/**
 * Made once, when the module loads, so that renders share one array instead of building 5000
 * entries each time. Here the values are strings, and the initial target, "Mesh 42", is the 43rd
 * entry.
 */
const targets = Array.from({ length: 5000 }, (_, index) => ({ text: `Mesh ${index}`, value: `Mesh ${index}`, icon: <Box /> }));

/**
 * Some properties have several fields: `intensity` is also in the block and in the popover, `fog`
 * has a second field without a picker, and `name` is repeated in the busy section. They share the
 * value in `light`, but the counter here moves only on undo and redo, not when one of them is
 * edited.
 */
export function FieldSamples() {
	// The reducer ignores what it is called with, so `show` can be the listener itself, whatever
	// an observable passes. React keeps `show` the same for all renders, which is why the effect
	// can do without dependencies.
	const [version, show] = useReducer((count: number) => count + 1, 0);
	useEffect(() => {
		// As the inspector does: its fields read their values when they are shown.
		const stops = [onUndoObservable, onRedoObservable].map((observable) => listen(observable, show));
		// Without this, both observables would go on calling `show` after the samples are gone,
		// and each new mounting would add two more listeners.
		return () => {
			for (const stop of stops) {
				stop();
			}
		};
	}, []);
	// A changed key makes React discard everything inside and build it anew, so state that the
	// fields keep for themselves is lost with each undo or redo. The angle is stored in radians:
	// π/4 is 45 degrees, and the limits 0 and π are 0 and 180 degrees. The offset has a single
	// minimum for both components but a maximum for each: 1 and 2.
	return (
		<div key={version} className="flex w-80 shrink-0 flex-col gap-2">
			<EditorInspectorSectionField title="Numbers" label="in centimetres">
				<EditorInspectorNumberField object={light} property="intensity" label="Intensity" tooltip="How bright it is" />
				<EditorInspectorNumberField object={light} property="fraction" label="Fraction" min={0} max={1} />
				<EditorInspectorNumberField object={light} property="angle" label="Angle" asDegrees step={0.1} min={0} max={Math.PI} grayLabel />
				<EditorInspectorVectorField object={light} property="position" label="Position" />
				<EditorInspectorVectorField object={light} property="offset" label="Offset" min={0} max={[1, 2]} />
				<EditorInspectorVectorField object={light} property="rotationQuaternion" label="Quaternion" />
				<EditorInspectorDimensionsField object={light} property="size" label="Size" step={1} min={1} />
				<EditorInspectorSliderField object={light} property="contrast" label="Contrast" min={-100} max={100} step={1} defaultValue={0} />
			</EditorInspectorSectionField>
			<EditorInspectorSectionField title="Colours">
				<EditorInspectorColorField object={light} property="diffuse" label="Diffuse" />
				<EditorInspectorColorField object={light} property="glow" label="Glow" />
				<EditorInspectorColorField object={light} property="fog" label="Fog" />
				<EditorInspectorCssColorField object={light} property="ink" label="Ink" />
				<EditorInspectorColorField object={light} property="fog" label="Channels" noColorPicker noClamp />
			</EditorInspectorSectionField>
			<EditorInspectorSectionField title="Texts and choices" tooltip="All that isn't a number">
				<EditorInspectorStringField object={light} property="name" label="Name" />
				<EditorInspectorStringField object={light} property="description" label="Description" multiline />
				<EditorInspectorSwitchField object={light} property="enabled" label="Enabled" tooltip={"First line\nsecond line"} />
				<EditorInspectorSwitchField object={light} property="locked" label="Locked" disabled />
				<EditorInspectorListField object={light} property="kind" label="Kind" items={kinds} />
				<EditorInspectorListField object={light} property="target" label="Target" items={targets} search hasNullSearchValue />
				<EditorInspectorKeyField
					label="Forward"
					value={String(light.key)}
					onChange={(code) => {
						// The field is given text, hence the `String` above, but reports a number,
						// as `light.key` holds one. The assignment renders nothing by itself:
						// `value` is read from `light` again at the next render of the samples.
						light.key = code;
					}}
				/>
				<EditorInspectorBlockField>
					<EditorInspectorNumberField object={light} property="intensity" label="In a block" />
				</EditorInspectorBlockField>
			</EditorInspectorSectionField>
			<PopoverButton
				className={buttonVariants({ variant: "outline" })}
				content={() => <EditorInspectorNumberField object={light} property="intensity" label="In a popover" />}
			>
				Fields in a popover
			</PopoverButton>
			<SlotSamples />
			<EditorInspectorSectionField title="Busy" isProcessing>
				<EditorInspectorStringField object={light} property="name" label="Name" />
			</EditorInspectorSectionField>
		</div>
	);
}
