/*
 * Adds a minimum height and vertical padding to shared field classes.
 */
import { fieldClasses } from "./input.tsx";
import { styled } from "./styled.tsx";

export const Textarea = styled("textarea", `${fieldClasses} min-h-16 py-1`);
