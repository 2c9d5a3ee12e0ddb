/*
 * Hides the viewport behind black while a game is prepared, loaded, or running but not yet drawn,
 * and renders nothing once all three flags are false.
 */
import { Progress } from "../../../../ui/progress.tsx";
import { GridSpinner } from "../../../../ui/spinner.tsx";

interface PlayCoverProps {
	preparingPlay: boolean;
	loading: boolean;
	unseen: boolean;
	/** From 0 to 1. */
	progress: number;
	/**
	 * Empty when there is nothing to tell; the line is then left out.
	 */
	work: string;
}

/** Over the viewport until the game can be seen. */
export function PlayCover({ preparingPlay, loading, unseen, progress, work }: PlayCoverProps) {
	if (!preparingPlay && !loading && !unseen) {
		return null;
	}
	return (
		<div data-testid="play-cover" className="absolute inset-0 flex flex-col items-center justify-center gap-5 bg-black">
			<GridSpinner />
			{work && <div className="text-sm text-muted-foreground">{work}</div>}
			{!preparingPlay && <Progress value={progress * 100} className="w-1/2" />}
		</div>
	);
}
