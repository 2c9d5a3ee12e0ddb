import { GridSpinner } from "./spinner.tsx";

/** Covers the nearest positioned ancestor while its content is being created. */
export function BusyOverlay() {
	return (
		<div className="absolute inset-0 z-10 grid place-content-center rounded-[inherit] bg-card/60">
			<GridSpinner />
		</div>
	);
}
