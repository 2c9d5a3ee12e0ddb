import type { AnimationKey } from "korvale";
import { isColor3, isColor4, isVector3 } from "../../../tools/guards/math.ts";
import { getObjectKey } from "../../../ui/object-key.ts";
import { sortKeys } from "../../edits/animation-tracks.ts";
import type { Row } from "../../fields/row-kinds.ts";
import { Rows } from "../../fields/rows.tsx";
import { isAngle } from "../../timeline/animated-value.ts";
import { getTangentRows } from "../../timeline/tangent-rows.ts";
import type { EditorAnimation, TrackKey } from "./animation.tsx";

/** `follow` updates the scene after a change of the key. */
export function getKeyRows({ track }: TrackKey, follow: () => void): Row<AnimationKey>[] {
	const settle = () => {
		sortKeys(track);
		follow();
	};
	const asDegrees = isAngle(track.targetProperty);
	return [
		{
			kind: "section",
			title: "Properties",
			rows: [
				{ kind: "number", label: "Frame", property: "frame", step: 1, min: 0, follow, settle },
				{ kind: "number", label: "Value", property: "value", when: ({ value }) => typeof value === "number", asDegrees, follow },
				{ kind: "vector", label: "Value", property: "value", when: ({ value }) => isVector3(value), asDegrees, follow },
				{ kind: "color", label: "Value", property: "value", when: ({ value }) => isColor3(value) || isColor4(value), follow },
			],
		},
		{ kind: "section", title: "Tangents", rows: getTangentRows(follow, asDegrees) },
	];
}

interface InspectorProps {
	animationEditor: EditorAnimation;
	edited: TrackKey | null;
	isLocked: boolean;
}

const closed = "pointer-events-none translate-x-full opacity-0 [transition:translate_.15s,opacity_.15s]";
// It accepts clicks only after a moment, so that the second click of a double click still reaches the key below.
const opened = "shadow-layer [transition:translate_.15s,opacity_.15s,pointer-events_.6s_allow-discrete]";

/** Slides in over the timeline while a key is edited. */
export function EditorAnimationInspector({ animationEditor, edited, isLocked }: InspectorProps) {
	// The key may belong to an object that was chosen before.
	const isOfShown = () => edited !== null && (animationEditor.state.animatable?.animations.includes(edited.track) ?? false);
	const follow = () => {
		if (isOfShown()) {
			animationEditor.updateTracksAtCurrentTime();
		}
		animationEditor.forceUpdate();
	};
	return (
		<aside
			aria-label="Key"
			inert={!edited || (isLocked && isOfShown())}
			className={`absolute inset-y-0 right-0 z-40 flex w-80 max-w-full flex-col gap-2 overflow-y-auto border-l bg-card p-2 dark:bg-background ${edited ? opened : closed}`}
		>
			{edited && (
				<>
					<h3 className="px-1 text-center text-lg font-semibold">Key</h3>
					<Rows
						key={getObjectKey(edited.key)}
						rows={getKeyRows(edited, follow)}
						object={edited.key}
						editor={animationEditor.props.editor}
					/>
				</>
			)}
		</aside>
	);
}
