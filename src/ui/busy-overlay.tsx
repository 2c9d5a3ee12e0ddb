import { GridSpinner } from "./spinner.tsx";

/** Covers the nearest positioned element while something in it is being made. */
export function BusyOverlay() {
	return (
		<div className="absolute inset-0 z-10 grid place-content-center rounded-[inherit] bg-card/60">
			<GridSpinner />
		</div>
	);
}
