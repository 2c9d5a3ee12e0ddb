/*
 * Draws the row of controls that belongs to the viewport: camera, gizmo, wireframe, coordinate
 * space, options and statistics. The controls get only the editor, read the current values from
 * its preview while rendering, and write a change straight to the scene, engine or gizmo. React
 * doesn't notice such a write, so those handlers ask the preview to render again afterwards.
 * Choices held in the preview's own state, such as the active gizmo, go through its methods or
 * setState instead. Opening the statistics sets a flag in that state, and the figures come back
 * through the same state.
 */
import { GizmoCoordinatesMode, type Scene } from "korvale";
import { Activity, Grid3x3, MousePointer2, Move3d, Rotate3d, Scale3d, Settings2 } from "lucide-react";
import { Button } from "../../../ui/button.tsx";
import {
	DropdownMenu,
	DropdownMenuCheckboxItem,
	DropdownMenuContent,
	DropdownMenuLabel,
	DropdownMenuSeparator,
	DropdownMenuTrigger,
} from "../../../ui/dropdown-menu.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../../../ui/select.tsx";
import { Separator } from "../../../ui/separator.tsx";
import { Toggle } from "../../../ui/toggle.tsx";
import { ToolbarRadioGroup, ToolbarRadioGroupItem } from "../../../ui/toolbar-radio-group.tsx";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../../ui/tooltip.tsx";
import type { Editor } from "../../main.tsx";
import { switchToCamera } from "./cameras.ts";
import type { GizmoType } from "./gizmo/gizmo.ts";
import { EditorPreviewGizmoSettings } from "./gizmo/settings.tsx";
import type { FixedDimensions } from "./preview.tsx";

/**
 * The value "select" is no gizmo: it stands for the preview's "none". The other values are passed
 * on as they are and cast to GizmoType, so the compiler won't catch a wrong one here.
 */
const gizmos = [
	{ value: "select", tooltip: "Select mode", icon: MousePointer2 },
	{ value: "position", tooltip: "Toggle position gizmo", icon: Move3d },
	{ value: "rotation", tooltip: "Toggle rotation gizmo", icon: Rotate3d },
	{ value: "scaling", tooltip: "Toggle scaling gizmo", icon: Scale3d },
];

/**
 * Limits toggleSceneSwitch to properties of the scene that hold a boolean, since it negates what
 * it finds.
 */
type SceneSwitch = "postProcessesEnabled" | "texturesEnabled" | "lightsEnabled" | "shadowsEnabled" | "particlesEnabled";

/**
 * The text is also the React key of the menu item, so it has to be unique within this list.
 */
const sceneSwitches: [text: string, property: SceneSwitch][] = [
	["Post-processes enabled", "postProcessesEnabled"],
	["Textures enabled", "texturesEnabled"],
	["Lights enabled", "lightsEnabled"],
	["Shadows enabled", "shadowsEnabled"],
	["Particles enabled", "particlesEnabled"],
];

/**
 * The value is what the preview stores and what the check mark is compared with; the text is only
 * shown.
 */
const dimensions: [text: string, value: FixedDimensions][] = [
	["720p", "720p"],
	["1080p", "1080p"],
	["4K (UHD)", "4k"],
	["Fit", "fit"],
];

/**
 * Each inner list is a group with a separator above it. A group needs at least one row, because
 * the text of its first row serves as its React key. The second entry of a row has to match a name
 * that Stats writes: it is typed as a plain string, so a misspelt one compiles and leaves the
 * number blank.
 */
const statistics: [text: string, key: string][][] = [
	[
		["Average FPS", "averageFPS"],
		["Instantaneous FPS", "instantaneousFPS"],
		["Draw Calls", "drawCalls"],
	],
	[
		["Active Faces", "activeFaces"],
		["Active Meshes", "activeMeshes"],
		["Active Indices", "activeIndices"],
		["Active Bones", "activeBones"],
		["Active Particles", "activeParticles"],
	],
	[
		["Total Meshes", "totalMeshes"],
		["Total Vertices", "totalVertices"],
		["Total Materials", "totalMaterials"],
		["Total Textures", "totalTextures"],
		["Total Lights", "totalLights"],
	],
];

/** The viewport's own controls. It keeps no state: each render shows what scene, engine and gizmo say. */
export function EditorPreviewToolbar({ editor }: { editor: Editor }) {
	return (
		<div className="flex items-center gap-1.5">
			<CameraList editor={editor} />
			<Divider />
			<GizmoList editor={editor} />
			<Divider />
			<EditorPreviewGizmoSettings editor={editor} />
			<Divider />
			<WireframeToggle editor={editor} />
			<Divider />
			<CoordinatesList editor={editor} />
			<OptionsMenu editor={editor} />
			<StatisticsMenu editor={editor} />
		</div>
	);
}

function Divider() {
	// The exclamation mark makes this height important in Tailwind, so it wins over another height
	// class on the separator.
	return <Separator orientation="vertical" className="h-6!" />;
}

/**
 * The cameras are read from the scene while rendering. Opening the list therefore forces a render,
 * so that cameras added, renamed or removed since the last one are shown correctly.
 */
function CameraList({ editor }: { editor: Editor }) {
	const { preview } = editor.layout;
	const scene = preview.scene;
	return (
		<Select
			value={scene?.activeCamera?.id ?? ""}
			onOpenChange={(open: boolean) => open && preview.forceUpdate()}
			onValueChange={(id: string) => {
				// The select reports only an id, so the camera is looked up again. If it is gone
				// by now, the active camera stays as it is.
				const camera = scene?.getCameraById(id);
				if (camera) {
					switchToCamera(editor, camera);
				}
			}}
		>
			<SelectTrigger size="sm" aria-label="Camera" className="w-36">
				<SelectValue placeholder="Select Value..." />
			</SelectTrigger>
			<SelectContent>
				{scene?.cameras.map((camera) => (
					<SelectItem key={camera.id} value={camera.id}>
						{camera.name}
					</SelectItem>
				))}
			</SelectContent>
		</Select>
	);
}

/**
 * Translates in both directions between the preview's "none" and the "select" button. With
 * "rotation" active, a click on "select" calls setActiveGizmo("none"), and the next render turns
 * "none" back into a pressed "select". Choosing the active entry again does nothing.
 */
function GizmoList({ editor }: { editor: Editor }) {
	const { preview } = editor.layout;
	const active = preview.state.activeGizmo === "none" ? "select" : preview.state.activeGizmo;
	return (
		<ToolbarRadioGroup
			value={active}
			onValueChange={(value: string) => value !== active && preview.setActiveGizmo(value === "select" ? "none" : (value as GizmoType))}
		>
			{gizmos.map(({ value, tooltip, icon: Icon }) => (
				<ToolbarRadioGroupItem key={value} value={value} tooltip={tooltip}>
					<Icon className="size-4" />
				</ToolbarRadioGroupItem>
			))}
		</ToolbarRadioGroup>
	);
}

function WireframeToggle({ editor }: { editor: Editor }) {
	const { preview } = editor.layout;
	// The tooltip's trigger is the span and not the toggle. With asChild, the trigger puts its
	// attributes on its child, and its open or closed state would replace the pressed state that
	// the toggle shows.
	return (
		<Tooltip>
			<TooltipTrigger asChild>
				<span>
					<Toggle
						size="sm"
						aria-label="Toggle wireframe"
						pressed={preview.scene?.forceWireframe ?? false}
						onPressedChange={(pressed: boolean) => {
							if (preview.scene) {
								preview.scene.forceWireframe = pressed;
								// The pressed state is read from the scene, so without a new
								// render the button would keep its old look.
								preview.forceUpdate();
							}
						}}
					>
						<Grid3x3 className="size-4" />
					</Toggle>
				</span>
			</TooltipTrigger>
			<TooltipContent>Toggle wireframe</TooltipContent>
		</Tooltip>
	);
}

/**
 * Without a gizmo the list shows "Local", and a choice changes nothing.
 */
function CoordinatesList({ editor }: { editor: Editor }) {
	const { preview } = editor.layout;
	return (
		<Select
			value={preview.gizmo?.getCoordinatesModeString() ?? "Local"}
			onValueChange={(mode: "World" | "Local") => {
				// The mode is used as the name of an enum member, so the item values below must be
				// spelt exactly like those members.
				preview.gizmo?.setCoordinatesMode(GizmoCoordinatesMode[mode]);
				preview.forceUpdate();
			}}
		>
			<SelectTrigger size="sm" aria-label="Coordinate space" className="w-24">
				<SelectValue placeholder="Select Value..." />
			</SelectTrigger>
			<SelectContent>
				<SelectItem value="World">World</SelectItem>
				<SelectItem value="Local">Local</SelectItem>
			</SelectContent>
		</Select>
	);
}

function toggleSceneSwitch(scene: Scene, property: SceneSwitch) {
	scene[property] = !scene[property];
	if (property === "shadowsEnabled") {
		// Copied from the new value and not toggled separately, so the two agree after a click
		// even if they differed before: shadows going from false to true leave both true.
		scene.renderTargetsEnabled = scene.shadowsEnabled;
	}
}

function OptionsMenu({ editor }: { editor: Editor }) {
	const { preview } = editor.layout;
	const { scene, engine, axis, icons } = preview;
	const ratio = window.devicePixelRatio;
	// The level is the inverse of the percentage: at 2, a canvas 1000 CSS pixels wide is drawn
	// with 500 pixels, at 0.5 with 2000. A device pixel ratio of 1.5 gives "Default (150%)" with
	// level 1 / 1.5, about 0.67. At a ratio of 2 the default is 0.5, the same as "200%", so both
	// items are checked.
	const levels: [text: string, level: number][] = [
		["50%", 2],
		["100%", 1],
		["200%", 0.5],
		[`Default (${(ratio * 100).toFixed(0)}%)`, 1 / ratio],
	];
	// Builds one checkable entry. Preventing the default of the select event keeps the menu open
	// after a click. The new checked value that the menu reports is ignored: the action works out
	// the change from the current state.
	const item = (text: string, checked: boolean | undefined, action: () => void) => (
		<DropdownMenuCheckboxItem
			key={text}
			checked={checked ?? false}
			onSelect={(event: Event) => event.preventDefault()}
			onCheckedChange={() => {
				action();
				// Comes after the action, because the render reads the check marks from what the
				// action has just changed.
				preview.forceUpdate();
			}}
		>
			{text}
		</DropdownMenuCheckboxItem>
	);
	return (
		<DropdownMenu>
			<DropdownMenuTrigger asChild>
				<Button variant="ghost" size="icon" aria-label="Viewport options">
					<Settings2 className="size-4" />
				</Button>
			</DropdownMenuTrigger>
			<DropdownMenuContent>
				<DropdownMenuLabel>Options</DropdownMenuLabel>
				<DropdownMenuSeparator />
				{item("Axis Helper", axis?.enabled, () => (axis?.enabled ? axis.stop() : void axis?.start()))}
				{item("Icons Helper", icons?.enabled, () => (icons?.enabled ? icons.stop() : icons?.start()))}
				<DropdownMenuSeparator />
				{sceneSwitches.map(([text, property]) => item(text, scene?.[property], () => scene && toggleSceneSwitch(scene, property)))}
				<DropdownMenuSeparator />
				<DropdownMenuLabel>Dimensions</DropdownMenuLabel>
				<DropdownMenuSeparator />
				{dimensions.map(([text, value]) => item(text, preview.state.fixedDimensions === value, () => preview.setFixedDimensions(value)))}
				<DropdownMenuSeparator />
				<DropdownMenuLabel>Scaling</DropdownMenuLabel>
				<DropdownMenuSeparator />
				{levels.map(([text, level]) =>
					item(text, engine?.hardwareScalingLevel === level, () => {
						if (engine) {
							engine.hardwareScalingLevel = level;
							// Follows the assignment, so that the resize already works with the
							// new level.
							preview.resize();
						}
					}),
				)}
			</DropdownMenuContent>
		</DropdownMenu>
	);
}

/**
 * Opening the menu sets showStatsValues, which the timer in Stats reads at its next tick, so fresh
 * figures can take up to about 150 ms to be measured. Closing it clears the flag and ends that
 * work.
 */
function StatisticsMenu({ editor }: { editor: Editor }) {
	const { preview } = editor.layout;
	const values = preview.state.statsValues;
	return (
		<DropdownMenu onOpenChange={(open: boolean) => preview.setState({ showStatsValues: open })}>
			<DropdownMenuTrigger asChild>
				<Button variant="ghost" size="icon" aria-label="Statistics">
					<Activity className="size-4" />
				</Button>
			</DropdownMenuTrigger>
			<DropdownMenuContent className="w-56">
				<DropdownMenuLabel>Statistics</DropdownMenuLabel>
				{statistics.map((rows) => (
					<div key={rows[0]![0]}>
						<DropdownMenuSeparator />
						{rows.map(([text, key]) => (
							<StatRow key={key} label={text} value={values?.[key]} />
						))}
					</div>
				))}
			</DropdownMenuContent>
		</DropdownMenu>
	);
}

/**
 * Rounds to a whole number, so 59.6 is shown as 60. An undefined value leaves the place blank, so
 * it can't be mistaken for a measured 0.
 */
export function StatRow({ label, value }: { label: string; value: number | undefined }) {
	return (
		<div className="flex justify-between px-2 py-1">
			<span>{label}</span>
			<span className="tabular-nums">{value?.toFixed(0)}</span>
		</div>
	);
}
