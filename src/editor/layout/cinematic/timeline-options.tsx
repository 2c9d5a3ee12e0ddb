/*
 * Lets the user choose a cinematic's output frame rate from a popover. The button builds the
 * popover's content from the session, and a choice there stops playback, writes the rate straight
 * onto the cinematic and then tells the session of the change.
 */
import { Settings } from "lucide-react";
import { buttonVariants } from "../../../ui/button.tsx";
import { PopoverButton } from "../../../ui/popover-button.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../../../ui/select.tsx";
import type { CinematicSession } from "./session.ts";

/**
 * The first entry of each pair must read as the number does when turned into text, since the
 * current rate is looked up by its `toString()`: 29.97 finds "29.97". A rate that isn't set shows
 * the placeholder instead.
 */
const rates = [
	["24", "24 ips (Classic cinema film)"],
	["29.97", "29.97 ips (NTSC)"],
	["30", "30 ips (NTSC)"],
	["50", "50 ips (PAL)"],
	["60", "60 ips (PAL)"],
] as const;

export function CinematicEditorTimelineOptions({ session }: { session: CinematicSession }) {
	return (
		<PopoverButton
			title="Timeline options"
			className={buttonVariants({ variant: "ghost", size: "icon-sm", className: "rounded-full" })}
			layer={{ className: "w-96" }}
			content={() => <Options session={session} />}
		>
			<Settings />
		</PopoverButton>
	);
}

function Options({ session }: { session: CinematicSession }) {
	const { cinematic } = session;
	return (
		<div className="flex flex-col gap-3 p-3">
			<h4 className="font-semibold">Timeline options</h4>
			<p className="whitespace-normal text-muted-foreground">Configure the options of the timeline.</p>
			<div className="flex items-center justify-between gap-2">
				<span className="shrink-0">Frames per second</span>
				<Select
					defaultValue={cinematic.outputFramesPerSecond?.toString()}
					onValueChange={(rate) => {
						// Playback ends first, so that the rate doesn't change under a running
						// film.
						session.stop();
						cinematic.outputFramesPerSecond = Number(rate);
						// The cinematic is a plain object that notifies nobody, so the session has
						// to be told after the write.
						session.change();
					}}
				>
					<SelectTrigger aria-label="Frames per second" className="flex-1">
						<SelectValue placeholder="Default (60 ips)" />
					</SelectTrigger>
					<SelectContent>
						{rates.map(([value, text]) => (
							<SelectItem key={value} value={value}>
								{text}
							</SelectItem>
						))}
					</SelectContent>
				</Select>
			</div>
		</div>
	);
}
