import type { CinematicTrack } from "korvale-editor-tools";
import {
	Aperture,
	Box,
	BoxDashed,
	Camera,
	CircleHelp,
	Film,
	Lightbulb,
	type LucideIcon,
	Plus,
	Rocket,
	Sparkle,
	Sparkles,
	Trash2,
	Volume2,
} from "lucide-react";
import { Fragment, memo, type ReactElement } from "react";
import { isAbstractMesh, isCamera, isLight, isTransformNode } from "../../../tools/guards/nodes.ts";
import { isGPUParticleSystem, isParticleSystem } from "../../../tools/guards/particles.ts";
import { isSoundNode } from "../../../tools/guards/sound.ts";
import { getDefaultRenderingPipeline } from "../../../tools/rendering/default-pipeline.ts";
import { getVLSPostProcess } from "../../../tools/rendering/light-scattering.ts";
import { Button } from "../../../ui/button.tsx";
import { cn } from "../../../ui/class-names.ts";
import { showAlert } from "../../../ui/dialog.tsx";
import {
	DropdownMenu,
	DropdownMenuContent,
	DropdownMenuItem,
	DropdownMenuSeparator,
	DropdownMenuSub,
	DropdownMenuSubContent,
	DropdownMenuSubTrigger,
	DropdownMenuTrigger,
} from "../../../ui/dropdown-menu.tsx";
import { getObjectKey } from "../../../ui/object-key.ts";
import { SearchField } from "../../../ui/search-field.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../../../ui/select.tsx";
import { graphNodeDragType, useDropZone } from "../../dragged.ts";
import { showAddTrackPrompt } from "../../timeline/add-track-prompt.tsx";
import { readAnimatedValue } from "../../timeline/animated-value.ts";
import {
	addPropertyTrack,
	addTrack,
	editTrack,
	type PropertyTrackOptions,
	removeTrack,
	setTrackProperty,
	setTrackTarget,
} from "./edits.ts";
import { isTrackInFilter } from "./filter.ts";
import type { CinematicSession } from "./session.ts";

/** Pixels: of a row, and of the bar above them. */
export const rowHeight = 32;

/** Pixels of the tracks beside timelines and curves. */
export const namesWidth = 307;

interface TracksProps {
	session: CinematicSession;
	/** Another one draws them anew. At each step of a drag there is none. */
	version: number;
	tracksFilter: string;
	selectedTrack: CinematicTrack | null;
}

/** The tracks by themselves, beside the curves of one of them. */
export const CinematicEditorTracks = memo(({ session, tracksFilter, selectedTrack }: TracksProps) => {
	const tracks = session.cinematic.tracks.filter((track) => isTrackInFilter(track, tracksFilter));
	return (
		<div className="shrink-0 overflow-y-auto border-r" style={{ width: namesWidth }} data-testid="tracks">
			<div className="sticky top-0 z-10 border-b bg-muted" style={{ height: rowHeight }}>
				<TracksHeader session={session} />
			</div>
			{tracks.map((track) => (
				<div
					key={getObjectKey(track)}
					className={cn("border-b hover:bg-accent/50", track === selectedTrack && "bg-accent")}
					style={{ height: rowHeight }}
				>
					{!track.keyFrameEvents && <TrackControls session={session} track={track} isSelected={track === selectedTrack} />}
				</div>
			))}
		</div>
	);
});

export function TracksHeader({ session }: { session: CinematicSession }) {
	const { length } = session.cinematic.tracks;
	return (
		<div className="flex h-full items-center gap-2 px-2">
			<span className="shrink-0 text-muted-foreground">
				{length} {length === 1 ? "track" : "tracks"}
			</span>
			<SearchField
				label="Filter..."
				placeholder="Filter..."
				className="grow"
				value={session.view.tracksFilter}
				onChange={(tracksFilter) => session.setView({ tracksFilter })}
			/>
			<CinematicEditorTrackAdd session={session}>
				<Button variant="ghost" size="icon" title="Add Track">
					<Plus />
				</Button>
			</CinematicEditorTrackAdd>
		</div>
	);
}

/** A line of a submenu, with the property that it animates. */
type Preset = [text: string, path?: string];

const pipelinePresets: Preset[][] = [
	[
		["Exposure", "imageProcessing.exposure"],
		["Contrast", "imageProcessing.contrast"],
	],
	[
		["Depth-of-field Focus Distance", "depthOfField.focusDistance"],
		["Depth-of-field F-Stop", "depthOfField.fStop"],
		["Depth-of-field Lens Size", "depthOfField.lensSize"],
		["Depth-of-field Focal Length", "depthOfField.focalLength"],
	],
	[["Custom"]],
];

const getScatteringPresets = (): Preset[][] => [
	[
		["Exposure", "exposure"],
		["Weight", "weight"],
		["Decay", "decay"],
		["Density", "density"],
		...(getVLSPostProcess()?.useCustomMeshPosition ? [["Custom Mesh Position", "customMeshPosition"] as Preset] : []),
	],
];

/** What a film without tracks shows. */
export function EmptyFilm({ session }: { session: CinematicSession }) {
	return (
		<div
			className="absolute right-0 bottom-0 flex flex-col items-center justify-center gap-3 text-muted-foreground"
			style={{ left: namesWidth, top: rowHeight }}
			onPointerDown={(event) => event.stopPropagation()}
		>
			This film has no tracks yet.
			<CinematicEditorTrackAdd session={session}>
				<Button variant="secondary">
					<Plus /> Add Track
				</Button>
			</CinematicEditorTrackAdd>
		</div>
	);
}

/** A menu below the button that it is given. */
function CinematicEditorTrackAdd({ session, children }: { session: CinematicSession; children: ReactElement }) {
	const presets = (title: string, groups: Preset[][], options: PropertyTrackOptions) => (
		<DropdownMenuSub>
			<DropdownMenuSubTrigger>{title}</DropdownMenuSubTrigger>
			<DropdownMenuSubContent>
				{groups.map((group, index) => (
					<Fragment key={group[0]![0]}>
						{index > 0 && <DropdownMenuSeparator />}
						{group.map(([text, path]) => (
							<DropdownMenuItem key={text} onSelect={() => addPropertyTrack(session, { ...options, ...(path && { propertyPath: path }) })}>
								{text}
							</DropdownMenuItem>
						))}
					</Fragment>
				))}
			</DropdownMenuSubContent>
		</DropdownMenuSub>
	);
	return (
		<DropdownMenu>
			<DropdownMenuTrigger asChild>{children}</DropdownMenuTrigger>
			<DropdownMenuContent>
				<DropdownMenuItem onSelect={() => addPropertyTrack(session)}>Property Track</DropdownMenuItem>
				<DropdownMenuItem onSelect={() => addTrack(session, { animationGroups: [] })}>Animation Group Track</DropdownMenuItem>
				<DropdownMenuItem onSelect={() => addTrack(session, { sounds: [] })}>Sound Track</DropdownMenuItem>
				<DropdownMenuItem onSelect={() => addTrack(session, { keyFrameEvents: [] })}>Event Track</DropdownMenuItem>
				<DropdownMenuSeparator />
				{presets("Default Rendering Pipeline", pipelinePresets, { defaultRenderingPipeline: true })}
				{presets("Volumetric Light Scattering", getScatteringPresets(), { volumetricLightScattering: true })}
			</DropdownMenuContent>
		</DropdownMenu>
	);
}

const targetIcons: [is: (object: unknown) => boolean, Icon: LucideIcon][] = [
	[isTransformNode, BoxDashed],
	[isAbstractMesh, Box],
	[isLight, Lightbulb],
	[isCamera, Camera],
	[isParticleSystem, Sparkle],
	[isGPUParticleSystem, Sparkles],
	[(object) => object !== null && object === getDefaultRenderingPipeline(), Aperture],
];

interface TrackProps {
	session: CinematicSession;
	track: CinematicTrack;
	isSelected: boolean;
}

/** What a track animates. The first click on a row only selects it. */
export function TrackControls({ session, track, isSelected }: TrackProps) {
	const Controls = track.animationGroups ? GroupTrack : track.sounds ? SoundTrack : track.keyFrameEvents ? EventTrack : PropertyTrack;
	return (
		<div
			className={cn("group/track flex h-full items-center gap-2 px-2 transition-opacity", !isSelected && "opacity-60")}
			onClickCapture={() => session.view.selectedTrack !== track && session.setView({ selectedTrack: track })}
		>
			<Controls session={session} track={track} isSelected={isSelected} />
			<Button
				variant="ghost"
				size="icon-sm"
				title="Remove Track"
				className="invisible shrink-0 group-hover/track:visible"
				onClick={() => removeTrack(session, track)}
			>
				<Trash2 />
			</Button>
		</div>
	);
}

const slotLook = "grid size-7 shrink-0 place-content-center rounded-md border [&_svg]:size-4";
const controlLook = "min-w-0 grow justify-start px-2";

interface TargetProps {
	Icon: LucideIcon;
	/** Of the object; none while it is to be chosen. */
	name: string | undefined;
	missing: string;
	onDrop(id: string): void;
	dragged?: string | undefined;
	/** The control beside its icon. */
	children: ReactElement;
}

/** The object of a track. Rows of the scene tree can be dropped on it. */
function Target({ Icon, name, missing, onDrop, dragged, children }: TargetProps) {
	const { isOver, handlers } = useDropZone(graphNodeDragType, onDrop, { onlyOwn: true });
	return (
		<div {...handlers} className="flex min-w-0 grow items-center gap-2">
			<div
				role="img"
				aria-label={name ?? missing}
				title={name ?? "Drag an object from the graph to this row"}
				draggable={dragged !== undefined}
				onDragStart={(event) => event.dataTransfer.setData(graphNodeDragType, JSON.stringify([dragged]))}
				className={cn(slotLook, isOver && "border-ring bg-accent")}
			>
				<Icon />
			</div>
			{children}
		</div>
	);
}

/** Effects are switched off and on: the track's object is the one that is there now. */
const findTarget = ({ node, defaultRenderingPipeline, volumetricLightScattering }: CinematicTrack): object | null =>
	(defaultRenderingPipeline ? getDefaultRenderingPipeline() : volumetricLightScattering ? getVLSPostProcess() : node) ?? null;

function PropertyTrack({ session, track, isSelected }: TrackProps) {
	const { node, propertyPath, defaultRenderingPipeline, volumetricLightScattering } = track;
	const object = findTarget(track);
	const Icon = targetIcons.find(([is]) => is(object))?.[1] ?? CircleHelp;
	const effect = defaultRenderingPipeline ? "Default Rendering Pipeline" : volumetricLightScattering && "Volumetric Light Scattering";
	const { id, name } = (effect ? { name: effect } : (node ?? {})) as { id?: string; name?: string };
	const property = propertyPath?.split(".").at(-1) ?? "No property";
	const drop = (dropped: string) => {
		const { scene } = session;
		const target = scene?.getNodeById(dropped) ?? scene?.particleSystems.find((system) => system.id === dropped);
		// The object of an effect's track is the effect.
		if (target && !effect) {
			setTrackTarget(session, track, target);
		}
	};
	return (
		<Target Icon={Icon} name={name} missing="No object" onDrop={drop} dragged={id}>
			<Button
				variant="outline"
				aria-label={property}
				className={cn(controlLook, "justify-between disabled:opacity-100")}
				disabled={!isSelected}
				title={propertyPath}
				onClick={() => chooseProperty(session, track)}
			>
				<span className="max-w-3/4 shrink-0 truncate">{property}</span>
				<span className="truncate font-normal text-muted-foreground">{name ?? "No object"}</span>
			</Button>
		</Target>
	);
}

async function chooseProperty(session: CinematicSession, track: CinematicTrack): Promise<void> {
	const object = findTarget(track);
	const path = object && (await showAddTrackPrompt(object));
	if (!path || path === track.propertyPath) {
		return;
	}
	if (readAnimatedValue(object, path) === undefined) {
		showAlert("Property not found", `The property to animate "${path}" was not found on the object.`);
	} else if (session.cinematic.tracks.some((other) => findTarget(other) === object && other.propertyPath === path)) {
		showAlert("Property already animated", `The property "${path}" is already animated and cannot be animated twice.`);
	} else {
		setTrackProperty(session, track, object, path);
	}
}

function GroupTrack({ session, track, isSelected }: TrackProps) {
	const groups = session.scene?.animationGroups ?? [];
	return (
		<>
			<div className={slotLook}>
				<Film className="text-orange-400" />
			</div>
			<Select
				value={track.animationGroup?.name ?? ""}
				onValueChange={(name) => {
					const animationGroup = groups.find((group) => group.name === name);
					if (animationGroup) {
						editTrack(session, track, { animationGroup });
					}
				}}
			>
				<SelectTrigger aria-label="Animation Group" className={cn("min-w-0 grow", !isSelected && "pointer-events-none")}>
					<SelectValue placeholder="Animation Group..." />
				</SelectTrigger>
				<SelectContent>
					{groups.map((group) => (
						<SelectItem key={getObjectKey(group)} value={group.name}>
							{group.name}
						</SelectItem>
					))}
				</SelectContent>
			</Select>
		</>
	);
}

function SoundTrack({ session, track }: TrackProps) {
	const { name } = (track.sound ?? {}) as { name?: string }; // the editor's sounds are nodes
	const drop = (id: string) => {
		const node = session.scene?.getNodeById(id);
		if (isSoundNode(node) && node !== (track.sound as unknown)) {
			editTrack(session, track, { sound: node, sounds: [] });
		}
	};
	return (
		<Target Icon={Volume2} name={name} missing="No sound" onDrop={drop}>
			<Button variant="outline" className={controlLook} tabIndex={-1}>
				<span className="truncate">{name ?? "No sound"}</span>
			</Button>
		</Target>
	);
}

function EventTrack() {
	return (
		<>
			<div className={slotLook}>
				<Rocket />
			</div>
			<Button variant="outline" className={controlLook} tabIndex={-1}>
				Events
			</Button>
		</>
	);
}
