/*
 * Lays out the viewport's controls in one row and connects them to the preview. Values are read
 * from the preview, its scene and its gizmo on each render; handlers write there and force a
 * render where React wouldn't notice the change. The row also passes the keyboard on after use:
 * buttons do so through one click handler on the container, the camera and coordinate lists when
 * they close.
 */
import { GizmoCoordinatesMode } from "korvale";
import { Axis3d, Globe, MousePointer2, Move, RotateCw, Scale3d } from "lucide-react";
import { findOwn, listOwn } from "../../../../tools/scene/contents.ts";
import { WireframeIcon } from "../../../../ui/icons.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../../../../ui/select.tsx";
import { Separator } from "../../../../ui/separator.tsx";
import { Toggle } from "../../../../ui/toggle.tsx";
import { ToolbarRadioGroup, ToolbarRadioGroupItem } from "../../../../ui/toolbar-radio-group.tsx";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../../../ui/tooltip.tsx";
import type { Editor } from "../../../main.tsx";
import type { GizmoType } from "../gizmo/gizmo.ts";
import { EditorPreviewGizmoSettings } from "../gizmo/settings.tsx";
import { OptionsMenu } from "./options-menu.tsx";
import { StatisticsMenu } from "./statistics-menu.tsx";

/**
 * "select" stands for the preview's "none"; the other values are handed to setActiveGizmo
 * unchanged.
 */
const gizmos = [
	{ value: "select", tooltip: "Select mode", icon: MousePointer2 },
	{ value: "position", tooltip: "Toggle position gizmo", icon: Move },
	{ value: "rotation", tooltip: "Toggle rotation gizmo", icon: RotateCw },
	{ value: "scaling", tooltip: "Toggle scaling gizmo", icon: Scale3d },
];

/**
 * The value serves as the item's text and as the name of a member of GizmoCoordinatesMode, so it
 * can't be reworded for display alone.
 */
const spaces = [
	{ value: "World", icon: Globe },
	{ value: "Local", icon: Axis3d },
];

/** The viewport's own controls. They keep no state: each render shows what scene, engine and gizmo say. */
export function EditorPreviewToolbar({ editor }: { editor: Editor }) {
	// One handler serves the gizmo buttons and the toggles, as their clicks bubble up to this
	// element. The target is often the icon inside a button, so closest searches upwards for the
	// button itself. A click on a list or menu button doesn't match: taking the keyboard there
	// would pull the focus away from what has just opened.
	return (
		<div
			className="flex min-w-0 items-center gap-1.5 overflow-x-auto [scrollbar-width:none]"
			onClick={({ detail, target }) => {
				// Only for clicks: with the keyboard, the focus stays on the toolbar.
				if (detail > 0 && (target as Element).closest('[role="radio"], [aria-pressed]')) {
					editor.layout.preview.takeKeyboard();
				}
			}}
		>
			<CameraList editor={editor} />
			<Divider />
			<GizmoList editor={editor} />
			<Divider />
			<EditorPreviewGizmoSettings editor={editor} />
			<Divider />
			<WireframeToggle editor={editor} />
			<Divider />
			<CoordinatesList editor={editor} />
			<Divider />
			<div className="flex items-center">
				<OptionsMenu editor={editor} />
				<StatisticsMenu editor={editor} />
			</div>
		</div>
	);
}

function Divider() {
	return <Separator orientation="vertical" className="h-5!" />;
}

/**
 * Opening the list forces a render, because the scene's cameras can change without React being
 * told.
 */
function CameraList({ editor }: { editor: Editor }) {
	const { preview } = editor.layout;
	const scene = preview.scene;
	return (
		<Select
			value={scene?.activeCamera?.id ?? ""}
			onOpenChange={(open: boolean) => open && preview.forceUpdate()}
			onValueChange={(id: string) => {
				// Searches with findOwn as the items come from listOwn. An id that no longer leads
				// to a camera is ignored, and the active camera stays.
				const camera = scene && findOwn(scene, "cameras", "id", id);
				if (camera) {
					preview.switchToCamera(camera);
				}
			}}
		>
			<SelectTrigger aria-label="Camera" className="h-7 w-32 min-w-16 shrink bg-transparent">
				<SelectValue placeholder="Select Value..." />
			</SelectTrigger>
			<SelectContent onCloseAutoFocus={preview.takeKeyboard}>
				{(scene ? listOwn(scene, "cameras") : []).map((camera) => (
					<SelectItem key={camera.id} value={camera.id}>
						{camera.name}
					</SelectItem>
				))}
			</SelectContent>
		</Select>
	);
}

function GizmoList({ editor }: { editor: Editor }) {
	const { preview } = editor.layout;
	// The preview knows "none" where the row has a "select" button. The handler below makes the
	// reverse step, so "select" is never passed to the preview. A choice equal to the active one
	// is dropped.
	const active = preview.state.activeGizmo === "none" ? "select" : preview.state.activeGizmo;
	return (
		<ToolbarRadioGroup
			aria-label="Gizmo"
			value={active}
			onValueChange={(value: string) => value !== active && preview.setActiveGizmo(value === "select" ? "none" : (value as GizmoType))}
		>
			{gizmos.map(({ value, tooltip, icon: Icon }) => (
				<ToolbarRadioGroupItem key={value} value={value} tooltip={tooltip} aria-label={tooltip}>
					<Icon />
				</ToolbarRadioGroupItem>
			))}
		</ToolbarRadioGroup>
	);
}

function WireframeToggle({ editor }: { editor: Editor }) {
	const { preview } = editor.layout;
	return (
		<Tooltip>
			{/* A span of its own: the tooltip's state would take the place of the toggle's. */}
			<TooltipTrigger asChild>
				<span className="inline-flex">
					<Toggle
						aria-label="Toggle wireframe"
						pressed={preview.scene?.forceWireframe ?? false}
						onPressedChange={(pressed: boolean) => {
							// Before there is a scene, a click has no effect and the toggle stays
							// unpressed.
							if (preview.scene) {
								preview.scene.forceWireframe = pressed;
								// The toggle shows the scene's value and keeps none itself, so it
								// changes its look only with this render.
								preview.forceUpdate();
							}
						}}
					>
						<WireframeIcon />
					</Toggle>
				</span>
			</TooltipTrigger>
			<TooltipContent>Toggle wireframe</TooltipContent>
		</Tooltip>
	);
}

/**
 * In a narrow container the icon takes the place of the text, and the trigger shrinks along with
 * it.
 */
function CoordinatesList({ editor }: { editor: Editor }) {
	const { preview } = editor.layout;
	return (
		<Select
			value={preview.gizmo?.getCoordinatesModeString() ?? "Local"}
			onValueChange={(mode: "World" | "Local") => {
				// Looks the enum member up by its name: "World" gives GizmoCoordinatesMode.World.
				// Without a gizmo nothing is stored, and the render below shows "Local" again.
				preview.gizmo?.setCoordinatesMode(GizmoCoordinatesMode[mode]);
				preview.forceUpdate();
			}}
		>
			<SelectTrigger aria-label="Coordinate space" className="w-20 shrink-0 bg-transparent @max-xl:w-12">
				<SelectValue placeholder="Select Value..." />
			</SelectTrigger>
			<SelectContent onCloseAutoFocus={preview.takeKeyboard}>
				{spaces.map(({ value, icon: Icon }) => (
					<SelectItem key={value} value={value}>
						<Icon className="hidden @max-xl:block" />
						<span className="@max-xl:hidden">{value}</span>
					</SelectItem>
				))}
			</SelectContent>
		</Select>
	);
}
