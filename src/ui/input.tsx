/*
 * Styles the text input, keeping its height out of the exported classes so that other fields can
 * set theirs.
 */
import { styled } from "./styled.tsx";

export const fieldClasses =
	"field w-full min-w-0 px-2 text-foreground disabled:pointer-events-none disabled:opacity-50 aria-invalid:outline-destructive";

export const Input = styled("input", `${fieldClasses} h-7`);
