import { Circle, Play, RefreshCw } from "lucide-react";
import { Button } from "../../../ui/button.tsx";

interface PlayBarProps {
	/** The tree follows the running game by itself. */
	isFollowing: boolean;
	onFollow(isFollowing: boolean): void;
	onRefresh(): void;
}

/** A notice that the tree shows the running game, and not the edited scene. */
export function GraphPlayBar({ isFollowing, onFollow, onRefresh }: PlayBarProps) {
	return (
		<div className="flex items-center gap-2 rounded-md bg-muted px-2 py-1">
			<Play className="size-4 shrink-0" />
			<span className="min-w-0 flex-1">Runtime scene. Changes are not saved.</span>
			{!isFollowing && (
				<Button variant="ghost" size="icon" aria-label="Refresh" onClick={onRefresh}>
					<RefreshCw className="size-4" />
				</Button>
			)}
			<Button
				variant="ghost"
				size="icon"
				aria-label="Refresh automatically"
				aria-pressed={isFollowing}
				onClick={() => onFollow(!isFollowing)}
			>
				<Circle className={`size-3 fill-current ${isFollowing ? "animate-pulse text-destructive" : "text-muted-foreground"}`} />
			</Button>
		</div>
	);
}
