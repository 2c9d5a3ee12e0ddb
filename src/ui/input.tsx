import { dress } from "./dress.tsx";

export const fieldLook =
	"field w-full min-w-0 px-2 text-foreground disabled:pointer-events-none disabled:opacity-50 aria-invalid:outline-destructive";

export const Input = dress("input", `${fieldLook} h-7`);
