/*
 * Draws a light, a camera and a speaker as inline SVG. One wrapper sets the grid, fill and stroke,
 * which the shapes inherit, so an icon adds only its shapes and an outline width.
 */
import type { ReactNode } from "react";

// White with a thin black line around, so that they stand out from every scene.

function ViewportIcon({ outline, children }: { outline: number; children: ReactNode }) {
	// The outline is measured in grid units and grows with the icon: 0.35 of 24 is 0.7 pixels at a
	// size of 48.
	return (
		<svg viewBox="0 0 24 24" className="size-full" fill="white" stroke="black" strokeWidth={outline} strokeLinejoin="round" aria-hidden>
			{children}
		</svg>
	);
}

export const LightViewportIcon = () => (
	<ViewportIcon outline={0.35}>
		<path d="M12 3.2a6 6 0 0 0-3.6 10.8c.7.5 1.1 1.2 1.1 2v.4h5V16c0-.8.4-1.5 1.1-2A6 6 0 0 0 12 3.2Z" />
		<rect x="9.5" y="17.2" width="5" height="1.5" rx="0.75" />
		<rect x="10.3" y="19.4" width="3.4" height="1.4" rx="0.7" />
	</ViewportIcon>
);

export const CameraViewportIcon = () => (
	<ViewportIcon outline={0.3}>
		<rect x="3.5" y="7" width="11.5" height="10" rx="1.8" />
		<path d="m16 10.7 3.6-2.3a.6.6 0 0 1 .9.5v6.2a.6.6 0 0 1-.9.5L16 13.3Z" />
	</ViewportIcon>
);

/**
 * The sound waves are open arcs, so they turn the inherited fill off and replace the black outline
 * with a thicker white stroke.
 */
export const SpeakerViewportIcon = () => (
	<ViewportIcon outline={0.35}>
		<path d="M4 9.5h3.4l4.4-3.6a.6.6 0 0 1 1 .5v11.2a.6.6 0 0 1-1 .5l-4.4-3.6H4a.6.6 0 0 1-.6-.6v-3.8c0-.3.3-.6.6-.6Z" />
		<path d="M15.2 9.3a4 4 0 0 1 0 5.4M17.3 7a7 7 0 0 1 0 10" fill="none" stroke="white" strokeWidth="1.5" strokeLinecap="round" />
	</ViewportIcon>
);
