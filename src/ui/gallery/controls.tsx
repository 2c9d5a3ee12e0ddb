/*
 * Gallery samples of single controls in their variants and states: buttons, text fields, choices
 * and parts that only display something. There is no state or handler here. Controls with a
 * default value look after themselves from then on and can be tried out, while those with a given
 * `checked` keep showing it. Two constant lists supply the samples that repeat one component.
 */
import { AlignCenter, AlignLeft, AlignRight, Bold, MousePointer2, Move3d, Plus, Rotate3d, Scale3d, Trash2 } from "lucide-react";
import { Badge } from "../badge.tsx";
import { Button } from "../button.tsx";
import { Checkbox } from "../checkbox.tsx";
import { EXRIcon, ScalingIcon } from "../icons.tsx";
import { Input } from "../input.tsx";
import { Label } from "../label.tsx";
import { Progress } from "../progress.tsx";
import { RadioGroup, RadioGroupItem } from "../radio-group.tsx";
import { Separator } from "../separator.tsx";
import { Slider } from "../slider.tsx";
import { GridSpinner, SpinnerUIComponent } from "../spinner.tsx";
import { Switch } from "../switch.tsx";
import { Textarea } from "../textarea.tsx";
import { Toggle } from "../toggle.tsx";
import { ToggleGroup, ToggleGroupItem } from "../toggle-group.tsx";
import { ToolbarRadioGroup, ToolbarRadioGroupItem } from "../toolbar-radio-group.tsx";
import { Sample } from "./sample.tsx";

/**
 * `as const` keeps the exact names as types, so that each fits a `variant` prop that accepts only
 * certain names, for which a plain string would be too wide. Each name is also the key and the
 * button's text, so it may occur only once.
 */
const variants = ["default", "secondary", "outline", "ghost", "destructive", "link"] as const;
/**
 * Pairs of a value and its icon. Without `as const`, they would be arrays of strings or
 * components, and taking them apart would give `value` and `Icon` that mixed type.
 */
const gizmos = [
	["select", MousePointer2],
	["position", Move3d],
	["rotation", Rotate3d],
	["scaling", Scale3d],
] as const;

/**
 * The default of a group has to equal the value of one of its items, or none starts as chosen:
 * here "a", "left" and "position", the second gizmo. `Icon` needs its capital letter, since JSX
 * takes a lowercase name for an HTML element.
 */
export function ControlSamples() {
	// Controls that show no text have an `aria-label` as their name for screen readers. The
	// textarea's default is in braces because `\n` is a line break only in a JavaScript string,
	// not in a plain JSX attribute. A slider's value is an array with a number for each thumb, so
	// `[40]` gives one thumb.
	return (
		<>
			<Sample title="Buttons">
				{variants.map((variant) => (
					<Button key={variant} variant={variant}>
						{variant}
					</Button>
				))}
				<Button disabled>disabled</Button>
				<Button size="sm">
					<Plus /> small
				</Button>
				<Button size="lg">large</Button>
				<Button size="icon" variant="outline" aria-label="Remove">
					<Trash2 />
				</Button>
			</Sample>
			<Sample title="Texts">
				<Input placeholder="Search..." />
				<Input defaultValue="Crane" />
				<Input defaultValue="disabled" disabled />
				<Input defaultValue="refused" aria-invalid />
				<Textarea defaultValue={"Several\nlines"} />
			</Sample>
			<Sample title="Choices">
				<Label className="flex items-center gap-2">
					<Checkbox defaultChecked /> on
				</Label>
				<Label className="flex items-center gap-2">
					<Checkbox /> off
				</Label>
				<Checkbox aria-label="some" checked="indeterminate" />
				<Checkbox aria-label="disabled" checked disabled />
				<Switch aria-label="on" defaultChecked />
				<Switch aria-label="off" />
				<Switch aria-label="disabled" disabled />
				<RadioGroup defaultValue="a" className="flex">
					<RadioGroupItem value="a" aria-label="a" />
					<RadioGroupItem value="b" aria-label="b" />
					<RadioGroupItem value="c" aria-label="c" disabled />
				</RadioGroup>
				<Toggle aria-label="bold" defaultPressed>
					<Bold />
				</Toggle>
				<Toggle aria-label="bold off" variant="outline">
					<Bold />
				</Toggle>
				<ToggleGroup type="single" defaultValue="left">
					<ToggleGroupItem value="left" aria-label="left">
						<AlignLeft />
					</ToggleGroupItem>
					<ToggleGroupItem value="center" aria-label="center">
						<AlignCenter />
					</ToggleGroupItem>
					<ToggleGroupItem value="right" aria-label="right">
						<AlignRight />
					</ToggleGroupItem>
				</ToggleGroup>
				<ToolbarRadioGroup defaultValue="position">
					{gizmos.map(([value, Icon]) => (
						<ToolbarRadioGroupItem key={value} value={value} aria-label={value} tooltip={`The ${value} gizmo`}>
							<Icon />
						</ToolbarRadioGroupItem>
					))}
				</ToolbarRadioGroup>
				<Slider aria-label="slider" defaultValue={[40]} />
				<Slider aria-label="disabled slider" defaultValue={[40]} disabled />
			</Sample>
			<Sample title="Display">
				<Badge>default</Badge>
				<Badge variant="secondary">secondary</Badge>
				<Badge variant="outline">outline</Badge>
				<Badge variant="warning">Runtime object</Badge>
				<Badge variant="destructive">failed</Badge>
				<Separator />
				<Progress value={65} />
				<SpinnerUIComponent />
				<SpinnerUIComponent width={16} color="var(--ring)" secondaryColor="var(--input)" />
				<GridSpinner />
				<EXRIcon size={40} />
				<ScalingIcon size={24} />
			</Sample>
		</>
	);
}
