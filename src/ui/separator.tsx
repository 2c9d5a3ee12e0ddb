/*
 * Draws a one-pixel line, lying or standing according to the `data-orientation` that Radix sets.
 */
import { Separator as Parts } from "radix-ui";
import { styled } from "./styled.tsx";

export const Separator = styled(
	Parts.Root,
	"shrink-0 bg-border data-[orientation=horizontal]:h-px data-[orientation=horizontal]:w-full data-[orientation=vertical]:h-full data-[orientation=vertical]:w-px",
);
