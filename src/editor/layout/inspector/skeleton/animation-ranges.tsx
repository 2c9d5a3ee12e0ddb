/*
 * Lists the animation ranges of a skeleton and lets the user play, add, rename, copy and delete
 * them. Adding and renaming first ask for a name that no other range has, and the edits to the
 * list then go through one function that also redraws it. Each row plays its range on a click, and
 * poses the skeleton at a frame when one of its limits is changed.
 */
import type { AnimationRange, Skeleton } from "korvale";
import { Copy, Plus, Trash2 } from "lucide-react";
import { Button } from "../../../../ui/button.tsx";
import { showAlert, showPrompt } from "../../../../ui/dialog.tsx";
import { toast } from "../../../../ui/toaster.tsx";
import { useRedraw } from "../../../../ui/use-redraw.ts";
import { tellFollowers } from "../../../edits/edit.ts";
import { EditorInspectorNumberField } from "../../../fields/number.tsx";
import { Searched } from "../../../fields/search.ts";
import { EditorInspectorSectionField } from "../../../fields/section.tsx";
import { playFrames } from "./play-frames.ts";

/** Named parts of the skeleton's animations, to play, add, rename and delete. */
export function AnimationRanges({ object: skeleton }: { object: Skeleton }) {
	const redraw = useRedraw();
	// The skeleton is changed in place, which React doesn't notice. So the edit comes first, then
	// followers are told, and the redraw reads the ranges again.
	const change = (edit: () => void) => {
		edit();
		tellFollowers(skeleton);
		redraw();
	};
	const add = async () => {
		const name = await askName(skeleton, "Add Animation Range", "Enter the name of the new animation range");
		if (name) {
			// A new range covers frames 0 to 100 until its limits are edited in its row.
			change(() => skeleton.createAnimationRange(name, 0, 100));
		}
	};
	const rename = async (range: AnimationRange) => {
		const name = await askName(skeleton, "Rename Animation Range", "Enter the new name for the animation range", range);
		if (name) {
			change(() => {
				range.name = name;
			});
		}
	};
	// The list can contain null, which has no name to show or to use as a key.
	const ranges = skeleton.getAnimationRanges().filter((range) => range !== null);
	return (
		<EditorInspectorSectionField title="Animation Ranges">
			{ranges.map((range) => (
				<Searched key={range.name} label={range.name}>
					<Range
						skeleton={skeleton}
						range={range}
						onRename={() => rename(range)}
						onDelete={() => change(() => skeleton.deleteAnimationRange(range.name, false))}
					/>
				</Searched>
			))}
			<Searched label="Add">
				<Button variant="secondary" className="w-full" onClick={add}>
					<Plus className="size-4" /> Add
				</Button>
			</Searched>
		</EditorInspectorSectionField>
	);
}

/** Ranges are identified by their names, so these must be unique. */
async function askName(skeleton: Skeleton, title: string, text: string, renamed?: AnimationRange): Promise<string | null> {
	const name = await showPrompt(title, text, renamed?.name);
	// Cancelling, an empty name and the unchanged name all end without a message. The unchanged
	// one must be sorted out before the next check, which would find the range itself and report
	// it as a duplicate.
	if (!name || name === renamed?.name) {
		return null;
	}
	if (skeleton.getAnimationRange(name)) {
		showAlert(title, `There is already an animation range "${name}".`);
		return null;
	}
	return name;
}

/**
 * Renaming and deleting are passed in, because the list above has to be redrawn after them.
 */
interface RangeProps {
	skeleton: Skeleton;
	range: AnimationRange;
	onRename: () => void;
	onDelete: () => void;
}

function Range({ skeleton, range, onRename, onDelete }: RangeProps) {
	// With the same frame as start and end, the skeleton holds that pose, so the user sees the
	// limit while changing it. Editing `to` to 40 shows frame 40.
	const pose = (frame: number) => playFrames(skeleton, frame, frame);
	// Writing to the clipboard can be refused, for example without permission, so the failure is
	// shown and not left as an unhandled rejection.
	const copyName = async () => {
		try {
			await navigator.clipboard.writeText(range.name);
			toast.success("Animation range name copied to clipboard");
		} catch {
			toast.error("Failed to copy animation range name");
		}
	};
	return (
		<div className="flex items-center gap-1">
			<Button
				variant="ghost"
				className="min-w-0 flex-1 justify-start truncate"
				title="Click to play, double-click to rename"
				onClick={() => playFrames(skeleton, range.from, range.to)}
				onDoubleClick={onRename}
			>
				{range.name}
			</Button>
			<span className="w-16">
				<EditorInspectorNumberField object={range} property="from" onChange={pose} />
			</span>
			<span className="w-16">
				<EditorInspectorNumberField object={range} property="to" onChange={pose} />
			</span>
			<Button variant="ghost" size="icon" aria-label={`Copy name of ${range.name}`} onClick={copyName}>
				<Copy className="size-4" />
			</Button>
			<Button variant="ghost" size="icon" aria-label={`Delete ${range.name}`} onClick={onDelete}>
				<Trash2 className="size-4" />
			</Button>
		</div>
	);
}
