import { dress } from "./dress.tsx";

export const fieldLook =
	"w-full min-w-0 rounded-md border border-input bg-field px-2 text-foreground outline-none transition-colors hover:border-muted-foreground focus:border-ring focus:outline-1 focus:outline-ring disabled:pointer-events-none disabled:opacity-50 aria-invalid:border-destructive";

export const Input = dress("input", `${fieldLook} h-7`);
