/*
 * Draws the left part of a track's row, where the user sees and chooses what the track animates.
 * The lists that a track has decide which of four controls it gets: animation group, sound, events
 * or property. Objects come in by a drop from the scene tree, by a select or by a prompt, are
 * looked up in the scene and then go to the edit functions. Names and the sign that an object is
 * gone are read again after each edit of the scene through one shared subscription, so a row
 * follows renames, removals and undo without a change to its track.
 */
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
	Rocket,
	Sparkle,
	Sparkles,
	Trash2,
	Volume2,
} from "lucide-react";
import { type DragEvent, type ReactElement, useSyncExternalStore } from "react";
import { isAbstractMesh, isCamera, isLight, isNode, isTransformNode } from "../../../tools/guards/nodes.ts";
import { isAnyParticleSystem, isGPUParticleSystem, isParticleSystem } from "../../../tools/guards/particles.ts";
import { isSoundNode } from "../../../tools/guards/sound.ts";
import { getAllLights } from "../../../tools/light/cluster.ts";
import { listen } from "../../../tools/listen.ts";
import { defaultPipeline } from "../../../tools/rendering/edited-effects.ts";
import { findOwn, findOwnNode, getFullName, keepOwn, listShown } from "../../../tools/scene/contents.ts";
import { onEditedObservable } from "../../../tools/undoredo.ts";
import { Button } from "../../../ui/button.tsx";
import { cn } from "../../../ui/class-names.ts";
import { showAlert } from "../../../ui/dialog.tsx";
import { getObjectKey } from "../../../ui/object-key.ts";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../../../ui/select.tsx";
import { removeOne } from "../../../ui/stray-click.ts";
import { useRedraw } from "../../../ui/use-redraw.ts";
import { graphNodeDragType, useDropZone } from "../../dragged.ts";
import { isPresent } from "../../edits/scene-order.ts";
import type { GraphObject } from "../../graph-object.ts";
import { showAddTrackPrompt } from "../../timeline/add-track-prompt.tsx";
import { readAnimatedValue } from "../../timeline/animated-value.ts";
import { editTrack } from "./edits/edit.ts";
import { removeTrack, setTrackProperty, setTrackTarget } from "./edits/tracks.ts";
import type { CinematicSession } from "./session.ts";
import { findTarget, getEffectName, nameOf } from "./target.ts";

/**
 * The first guard that accepts the object gives the icon, so the order matters where an object
 * fits several. The last entry rules out null, as a track without a target would otherwise pass
 * for the pipeline whenever that is null as well.
 */
const targetIcons: [is: (object: unknown) => boolean, Icon: LucideIcon][] = [
	[isTransformNode, BoxDashed],
	[isAbstractMesh, Box],
	[isLight, Lightbulb],
	[isCamera, Camera],
	[isParticleSystem, Sparkle],
	[isGPUParticleSystem, Sparkles],
	[(object) => object !== null && object === defaultPipeline.get(), Aperture],
];

interface TrackProps {
	session: CinematicSession;
	track: CinematicTrack;
	isSelected: boolean;
}

/** What a track animates. The first click on a row only selects the row. */
export function TrackControls({ session, track, isSelected }: TrackProps) {
	// The presence of a list decides, even of an empty one: a sound track whose `sounds` were
	// emptied still has to get the control for sounds. Whatever has none of the three lists is
	// taken for a property track.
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
				onClick={removeOne(() => removeTrack(session, track))}
			>
				<Trash2 />
			</Button>
		</div>
	);
}

const slotClasses = "grid size-7 shrink-0 place-content-center rounded-md border [&_svg]:size-4";
const controlClasses = "min-w-0 shrink grow justify-start px-2";

/**
 * What the property and sound controls share: a slot with an icon that takes drops, and beside it
 * the control that is passed as the child.
 */
interface TargetProps {
	Icon: LucideIcon;
	/** Of the object; none while it is to be chosen. */
	name: string | undefined;
	missing: string;
	/**
	 * Changes the tooltip here, to ask for another object. The icon is up to the caller, which
	 * passes a question mark in this case.
	 */
	isGone: boolean;
	/**
	 * Gets the id of the dropped row; finding the object, and refusing one that doesn't fit, is
	 * left to the caller.
	 */
	onDrop(id: string): void;
	/**
	 * Without it the slot can't be dragged.
	 */
	onDragStart?: ((event: DragEvent) => void) | undefined;
	/** The control beside its icon. */
	children: ReactElement;
}

/** The object of a track. Rows of the scene tree can be dropped on it. */
function Target({ Icon, name, missing, isGone, onDrop, onDragStart, children }: TargetProps) {
	// The handlers go around the whole control, so a drop beside the icon counts as well, while
	// `isOver` lights up just the slot.
	const { isOver, handlers } = useDropZone(graphNodeDragType, onDrop, { onlyOwn: true });
	return (
		<div {...handlers} className="flex min-w-0 grow items-center gap-2">
			<div
				role="img"
				aria-label={name ?? missing}
				title={
					isGone ? `"${name}" is no longer in the scene. Drop another object here.` : (name ?? "Drag an object from the graph to this row")
				}
				draggable={onDragStart !== undefined}
				onDragStart={onDragStart}
				className={cn(slotClasses, isOver && "border-ring bg-accent")}
			>
				<Icon />
			</div>
			{children}
		</div>
	);
}

/**
 * Stands outside the components so that it stays the same function: `useSyncExternalStore`
 * subscribes anew whenever it is given another one.
 */
const followEdits = (redraw: () => void) => listen(onEditedObservable, redraw);

/** What a track displays about its object. It is read again after edits of the scene, without redrawing the track. */
const useSaid = (read: () => string | undefined): string | undefined => useSyncExternalStore(followEdits, read);

/** Whether the user has removed the object since. It still exists for undo, and so does its track. */
function useIsGone({ editor, scene }: CinematicSession, object: unknown): boolean {
	// The result is a plain boolean, so React redraws the control when the answer changes and not
	// after each edit. Nodes are looked up in the editor, particle systems in the list of the
	// shown ones. Without a scene no particle system counts as gone, and neither does null or an
	// effect, which pass neither guard.
	return useSyncExternalStore(
		followEdits,
		() =>
			(isNode(object) && !isPresent(editor, object)) ||
			(isAnyParticleSystem(object) && scene !== null && listShown(scene, "particleSystems").every((system) => system !== object)),
	);
}

/**
 * For tracks that animate one property of an object or of a camera effect. An effect belongs to
 * the track itself: it can be neither dragged out nor replaced by a drop.
 */
function PropertyTrack({ session, track, isSelected }: TrackProps) {
	const { node, propertyPath } = track;
	const object = findTarget(track);
	const isGone = useIsGone(session, object);
	// The question mark stands for an object that is gone, for no object, and for one that no
	// guard knows.
	const Icon = (!isGone && targetIcons.find(([is]) => is(object))?.[1]) || CircleHelp;
	const effect = getEffectName(track);
	// An effect's track is named after the effect, even while the effect is disabled and there is
	// no object to ask.
	const name = useSaid(() => effect ?? nameOf(node));
	// Without an id there is nothing to drag: this holds for effects and for tracks with no node
	// yet.
	const id = effect ? undefined : (node as { id?: string } | null | undefined)?.id;
	const drag = id === undefined ? undefined : (event: DragEvent) => session.editor.layout.graph.startDrag(node as GraphObject, id, event);
	// The button shows the end of the path, "y" for "rotation.y"; the full path follows in grey
	// and in the tooltip.
	const property = propertyPath?.split(".").at(-1) ?? "No property";
	// An id that isn't found, or a session without a scene, leaves the track as it is.
	const drop = (dropped: string) => {
		const { scene } = session;
		// Nodes come first, then lights, then particle systems, and the first with this id is
		// taken. The scene tree hands over just an id, which doesn't tell the kind of object.
		const target =
			scene &&
			(findOwnNode(scene, "id", dropped) ??
				keepOwn(getAllLights(scene)).find(({ id }) => id === dropped) ??
				findOwn(scene, "particleSystems", "id", dropped));
		// The object of an effect's track is the effect.
		if (target && !effect) {
			setTrackTarget(session, track, target);
		}
	};
	return (
		<Target Icon={Icon} name={name} isGone={isGone} missing="Drop an object here" onDrop={drop} onDragStart={drag}>
			<Button
				variant="outline"
				aria-label={property}
				className={cn(controlClasses, "justify-between disabled:opacity-100")}
				disabled={!isSelected}
				title={propertyPath}
				onClick={() => chooseProperty(session, track)}
			>
				<span className="max-w-3/4 shrink-0 truncate">{property}</span>
				{/* Several tracks may end alike, so if there isn't enough room, the object's name is cut off first. */}
				<span className="flex min-w-0 font-normal text-muted-foreground">
					<span className="shrink-[99] truncate">{name ?? "Drop an object here"}</span>
					{name && propertyPath && <span className="truncate">.{propertyPath}</span>}
				</span>
			</Button>
		</Target>
	);
}

/**
 * Asks for a property and sets it once it has passed the checks. A track without a target opens no
 * prompt, and closing the prompt without a choice changes nothing.
 */
async function chooseProperty(session: CinematicSession, track: CinematicTrack): Promise<void> {
	const object = findTarget(track);
	const path = object && (await showAddTrackPrompt(object));
	// Besides saving a needless edit, this keeps the track from being reported as its own
	// duplicate: the search below goes through all tracks, this one included.
	if (!path || path === track.propertyPath) {
		return;
	}
	// Compared with undefined, because 0 and false are values that can be animated.
	if (readAnimatedValue(object, path) === undefined) {
		showAlert("Property not found", `The property to animate "${path}" was not found on the object.`);
	} else if (session.cinematic.tracks.some((other) => findTarget(other) === object && other.propertyPath === path)) {
		showAlert("Property already animated", `The property "${path}" is already animated and cannot be animated twice.`);
	} else {
		setTrackProperty(session, track, object, path);
	}
}

/**
 * For tracks that play animation groups. The select works with texts, so a group is represented by
 * its object key; an empty text means that none is chosen and brings up the placeholder.
 */
function GroupTrack({ session, track, isSelected }: TrackProps) {
	// The list of groups is read while drawing, and this forces a drawing when the select opens or
	// closes, so that it offers the present groups.
	const redraw = useRedraw();
	const groups = session.scene ? listShown(session.scene, "animationGroups") : [];
	// Kept apart from the list so that the name follows a rename even while the select stays
	// closed.
	const text = useSaid(() => (track.animationGroup ? getFullName(track.animationGroup) : undefined));
	return (
		<>
			<div className={slotClasses}>
				<Film className="text-orange-400" />
			</div>
			<Select
				value={track.animationGroup ? String(getObjectKey(track.animationGroup)) : ""}
				onOpenChange={redraw} // groups come and go without the track
				onValueChange={(key) => {
					// Found by key in the list of this drawing. A key that matches no group
					// changes nothing.
					const animationGroup = groups.find((group) => String(getObjectKey(group)) === key);
					if (animationGroup) {
						// Only the group is replaced; the keys in `animationGroups` aren't part of
						// this edit.
						editTrack(session, track, { animationGroup });
					}
				}}
			>
				<SelectTrigger aria-label="Animation Group" className={cn("min-w-0 grow", !isSelected && "pointer-events-none")}>
					<SelectValue placeholder="Animation Group...">
						<span className="truncate">{text}</span>
					</SelectValue>
				</SelectTrigger>
				<SelectContent>
					{groups.length === 0 && (
						<SelectItem value="none" disabled>
							No animation groups
						</SelectItem>
					)}
					{groups.map((group) => (
						<SelectItem key={getObjectKey(group)} value={String(getObjectKey(group))}>
							{getFullName(group)}
						</SelectItem>
					))}
				</SelectContent>
			</Select>
		</>
	);
}

/**
 * For tracks of sounds. The sound is chosen by dropping its node; the button beside it just shows
 * the name and is skipped by the Tab key.
 */
function SoundTrack({ session, track }: TrackProps) {
	const name = useSaid(() => nameOf(track.sound));
	const isGone = useIsGone(session, track.sound);
	const drop = (id: string) => {
		const node = session.scene && findOwnNode(session.scene, "id", id);
		// Other nodes are ignored, and so is the sound that the track already has: taking it again
		// would remove its keys for nothing.
		if (isSoundNode(node) && node !== (track.sound as unknown)) {
			// The keys go together with the old sound, in the same edit, so the new sound starts
			// with an empty track.
			editTrack(session, track, { sound: node, sounds: [] });
		}
	};
	return (
		<Target Icon={isGone ? CircleHelp : Volume2} isGone={isGone} name={name} missing="No sound" onDrop={drop}>
			<Button variant="outline" className={controlClasses} tabIndex={-1}>
				<span className="truncate">{name ?? "No sound"}</span>
			</Button>
		</Target>
	);
}

/**
 * Event tracks have no object to choose, so this takes no props and looks the same for each of
 * them. A click on it still selects the row, since `TrackControls` catches clicks around it.
 */
function EventTrack() {
	return (
		<>
			<div className={slotClasses}>
				<Rocket />
			</div>
			<Button variant="outline" className={controlClasses} tabIndex={-1}>
				Events
			</Button>
		</>
	);
}
