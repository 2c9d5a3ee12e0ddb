import { styled } from "./dress.tsx";
import { fieldClasses } from "./input.tsx";

export const Textarea = styled("textarea", `${fieldClasses} min-h-16 py-1`);
