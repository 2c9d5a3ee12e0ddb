/*
 * Draws SVG icons on a shared grid of 24 by 24 units. The exported icons supply only shapes and
 * pass their props to one base component, which sets the size, the outline and aria-hidden.
 */
import type { ReactNode, SVGProps } from "react";

export interface IconProps extends Omit<SVGProps<SVGSVGElement>, "width" | "height"> {
	/** Width and height. */
	size?: number | string;
	width?: number | string;
	height?: number | string;
}

/**
 * The defaults build on each other: size 16 with width 20 gives 20 by 16, and no size at all gives
 * 24 by 24.
 */
function Icon({ size = 24, width = size, height = size, children, ...props }: IconProps & { children: ReactNode }) {
	return (
		<svg viewBox="0 0 24 24" width={width} height={height} fill="none" stroke="currentColor" strokeWidth={1.5} aria-hidden {...props}>
			{children}
		</svg>
	);
}

/** A document with the three letters of its format. */
export function EXRIcon(props: IconProps) {
	return (
		<Icon {...props}>
			<path d="M14 2.75H6.5a1.75 1.75 0 0 0-1.75 1.75v15c0 .97.78 1.75 1.75 1.75h11c.97 0 1.75-.78 1.75-1.75V8z" strokeLinejoin="round" />
			<path d="M14 2.75V8h5.25" strokeLinejoin="round" />
			<text x="12" y="17" textAnchor="middle" fontSize="5.6" fontWeight="700" fontFamily="sans-serif" fill="currentColor" stroke="none">
				EXR
			</text>
		</Icon>
	);
}

/** A sphere made of triangles. */
export function WireframeIcon(props: IconProps) {
	// These values follow the spread, so a caller can't change them, and they replace the base
	// width of 1.5.
	return (
		<Icon {...props} strokeWidth={1.25} strokeLinejoin="round">
			<path d="M12 2.5 20.2 7.2v9.6L12 21.5l-8.2-4.7V7.2z M12 7l4.6 8H7.4z M12 2.5V7 M3.8 7.2 12 7l8.2.2 M3.8 7.2 7.4 15 3.8 16.8 M20.2 7.2 16.6 15l3.6 1.8 M7.4 15l4.6 6.5 4.6-6.5" />
		</Icon>
	);
}

export function ScalingIcon({ color = "currentColor", ...props }: IconProps) {
	// The arrow is a filled shape without an outline, so the color goes to the fill.
	return (
		<Icon {...props} fill={color} stroke="none">
			<path d="M12 1.5 17 7h-3.6v10H17l-5 5.5L7 17h3.6V7H7z" />
		</Icon>
	);
}
