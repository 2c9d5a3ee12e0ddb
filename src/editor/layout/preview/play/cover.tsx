import { Progress } from "../../../../ui/progress.tsx";
import { GridSpinner } from "../../../../ui/spinner.tsx";

/** Over the viewport until the game can be seen. */
export function PlayCover({ preparingPlay, loading, progress }: { preparingPlay: boolean; loading: boolean; progress: number }) {
	if (!preparingPlay && !loading) {
		return null;
	}
	return (
		<div data-testid="play-cover" className="absolute inset-0 flex flex-col items-center justify-center gap-5 bg-black">
			<GridSpinner />
			{loading && <Progress value={progress * 100} className="w-1/2" />}
		</div>
	);
}
