import { type Animation, type AnimationKey, Observable } from "korvale";
import { Component, createRef } from "react";
import { isGameRunning } from "../../../tools/activity.ts";
import { isDomElementFocusable, isDomTextInputFocused } from "../../../tools/dom.ts";
import { isNode } from "../../../tools/guards/nodes.ts";
import { isAnyParticleSystem } from "../../../tools/guards/particles.ts";
import { isScene } from "../../../tools/guards/scene.ts";
import { onEditedObservable } from "../../../tools/undoredo.ts";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../../ui/tooltip.tsx";
import type { AnimationPanel } from "../../editor-window.ts";
import type { AnimatedObject } from "../../edits/animation-tracks.ts";
import type { Editor } from "../../main.tsx";
import { isUneditable, ObjectNotices } from "../../object-notices.tsx";
import { areShortcutsPaused } from "../../paused-shortcuts.ts";
import type { Clock } from "../../timeline/clock.ts";
import { TimelineHeader } from "../../timeline/look.tsx";
import type { KeyOfTrack } from "../../timeline/timeline.tsx";
import { EditorAnimationInspector } from "./key-inspector.tsx";
import { getSceneOf, Playback, showFrame } from "./playback.ts";
import { EditorAnimationTimelinePanel, namesWidth } from "./timeline.tsx";
import { EditorAnimationToolbar } from "./toolbar.tsx";

/** A key that is edited, with the track that it stands on. */
export type TrackKey = KeyOfTrack<Animation, AnimationKey>;

interface AnimationState {
	animatable: AnimatedObject | null;
	playing: boolean;
	/** Pixels per frame. */
	scale: number;
	editedKey: TrackKey | null;
	/** Whether the panel is visible. Otherwise nothing is drawn. */
	isShown: boolean;
}

const isAnimatable = (object: unknown): object is AnimatedObject => isNode(object) || isScene(object) || isAnyParticleSystem(object);

const fresh = { scale: 1, editedKey: null };

/** After this many milliseconds without a change of time, the inspector shows the current values. */
const rest = 150;

/**
 * The animation editor: shows the tracks of one object, which are the engine's own. The panel has no copy of them, and every edit
 * is written to the object at once. Edits are in edits/animation-tracks.ts; everything shared with the cinematic editor is in
 * editor/timeline.
 */
export class EditorAnimation extends Component<{ editor: Editor }, AnimationState> implements AnimationPanel, Clock {
	override state: AnimationState = { animatable: null, playing: false, isShown: false, ...fresh };

	/** In frames. Not part of the state, since only the time cursor is redrawn during playback. */
	currentTime = 0;
	readonly onTimeChanged = new Observable<number>();
	/** The scroll position in pixels, to restore it when this tab comes back to the front. */
	readonly scrolled = { left: 0, top: 0 };

	private _playback: Playback | null = null;
	/** The fields of a key close with its scene. */
	private _forgetKeysScene = () => {};
	private _restTimer: ReturnType<typeof setTimeout> | undefined;
	/** After a click into the panel, keys belong to it until the pointer leaves. */
	private _isFocused = false;
	private readonly _body = createRef<HTMLDivElement>();
	private readonly _root = createRef<HTMLDivElement>();
	private readonly _stops: (() => void)[] = [];

	override componentDidMount() {
		const listening = new AbortController();
		const { signal } = listening;
		this._stops.push(() => listening.abort());
		window.addEventListener("keydown", (event) => this._keepKey(event), { signal, capture: true });
		window.addEventListener("keyup", (event) => this._handleKey(event), { signal });

		// With Ctrl it zooms the timeline, and the browser would zoom the page.
		const keepZoom = (event: WheelEvent) => (event.ctrlKey || event.metaKey) && event.preventDefault();
		this._root.current!.addEventListener("wheel", keepZoom, { signal, passive: false });

		// A panel behind another has no size.
		const sizes = new ResizeObserver(([entry]) => this.setState({ isShown: entry!.contentRect.width > 0 }));
		sizes.observe(this._root.current!);
		this._stops.push(() => sizes.disconnect());
	}

	override componentWillUnmount() {
		this.stop();
		clearTimeout(this._restTimer);
		for (const stop of this._stops.splice(0)) {
			stop();
		}
	}

	get shownTime(): number {
		return this.currentTime;
	}

	/** The frame at which the time will rest; null while nothing plays. */
	get playingUntil(): number | null {
		return this._playback?.end ?? null;
	}

	/** Objects that can't be animated are ignored. */
	setEditedObject(object: unknown): void {
		if (object && !isAnimatable(object)) {
			return;
		}
		const animatable = (object as AnimatedObject | null | undefined) ?? null;
		if (animatable) {
			animatable.animations ??= [];
		}
		if (this._playback && this._playback.object !== animatable) {
			this.stop();
		}
		this.setState({ animatable });
	}

	play(): void {
		const { animatable } = this.state;
		if (!this._playback && animatable) {
			const start = this.currentTime;
			this._playback = new Playback(
				animatable,
				start,
				(time) => this._showTime(time),
				() => {
					this._playback = null;
					this.setState({ playing: false });
					this._showTime(start);
					this._tellInspector();
				},
			);
			this.setState({ playing: true });
		}
	}

	/** Restores the object's values and the time. */
	stop(): void {
		const playback = this._playback;
		if (playback) {
			playback.stop();
			this._goTo(playback.object, playback.start);
		}
	}

	/** Gives the object the values of all its tracks at this frame. */
	setCurrentTime(time: number): void {
		const { animatable } = this.state;
		this.stop();
		if (animatable) {
			this._goTo(animatable, time);
		}
	}

	updateTracksAtCurrentTime(): void {
		this.setCurrentTime(this.currentTime);
	}

	setEditedKey(editedKey: TrackKey | null): void {
		if (editedKey?.key === this.state.editedKey?.key) {
			return;
		}
		this._forgetKeysScene();
		const scene = editedKey && this.state.animatable ? getSceneOf(this.state.animatable) : null;
		const observer = scene?.onDisposeObservable.add(() => this.setEditedKey(null));
		this._forgetKeysScene = () => void scene?.onDisposeObservable.remove(observer);
		this.setState({ editedKey });
	}

	/** Shows the tracks as they are now. */
	refresh(): void {
		if (!this.props.editor.state.enableExperimentalFeatures) {
			this.stop();
			this._showTime(0);
			this.setState(fresh);
		}
		this.forceUpdate();
	}

	private _goTo(object: AnimatedObject, time: number) {
		this._showTime(time);
		showFrame(object, time);
		this._tellInspector();
	}

	private _tellInspector() {
		clearTimeout(this._restTimer);
		// The inspector shows other values now, but nothing was edited that would have to be saved.
		this._restTimer = setTimeout(() => onEditedObservable.notify({ isShown: false }), rest);
	}

	private _showTime(time: number) {
		this.currentTime = time;
		this.onTimeChanged.notify(time);
	}

	/** The space bar would scroll. */
	private _keepKey(event: KeyboardEvent) {
		const hasKeys = this._isFocused || this._body.current?.contains(document.activeElement);
		if (event.key === " " && hasKeys && !isDomTextInputFocused() && !isDomElementFocusable(document.activeElement)) {
			event.preventDefault();
		}
	}

	private _handleKey(event: KeyboardEvent) {
		const hasKeys = this._isFocused && this._body.current?.matches(":hover");
		if (event.key === " " && hasKeys && !isDomElementFocusable(document.activeElement) && !areShortcutsPaused()) {
			this.state.playing ? this.stop() : this.play();
		}
	}

	override render() {
		return (
			<div ref={this._root} data-testid="animations" className="h-full w-full overflow-hidden">
				{this.state.isShown && this._renderContent()}
			</div>
		);
	}

	private _renderContent() {
		const { editor } = this.props;
		const { animatable, playing, scale, editedKey } = this.state;
		if (!editor.state.enableExperimentalFeatures) {
			return (
				<div className="grid h-full place-content-center text-lg text-muted-foreground">
					<Tooltip>
						<TooltipTrigger asChild>
							<span>Coming Soon</span>
						</TooltipTrigger>
						<TooltipContent>Try it now: switch on "Enable experimental features" in the preferences.</TooltipContent>
					</Tooltip>
				</div>
			);
		}
		const isLocked = isUneditable(animatable);
		const canAdd = !isLocked && !isGameRunning();
		return (
			<div className="flex h-full flex-col">
				<EditorAnimationToolbar animationEditor={this} animatable={animatable} playing={playing} scale={scale} canAdd={canAdd} />
				<div className="flex flex-col gap-1 px-2 empty:hidden">
					<ObjectNotices object={animatable} />
				</div>
				{/* If an object that can't be animated is selected, the present tracks stay. */}
				<TimelineHeader
					namesWidth={namesWidth}
					owner={isScene(animatable) ? "Scene" : (animatable as { name?: string } | null)?.name}
					title="Timeline"
				/>
				<div
					ref={this._body}
					className="relative min-h-0 flex-1 overflow-hidden"
					onPointerDownCapture={() => {
						this._isFocused = true;
					}}
					onPointerLeave={({ buttons }) => {
						// During a drag, a layer covers the page.
						this._isFocused &&= buttons !== 0;
					}}
				>
					<EditorAnimationTimelinePanel animationEditor={this} animatable={animatable} scale={scale} isLocked={isLocked} canAdd={canAdd} />
					<EditorAnimationInspector animationEditor={this} edited={editedKey} isLocked={isLocked} />
				</div>
			</div>
		);
	}
}
