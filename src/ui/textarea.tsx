import { dress } from "./dress.tsx";
import { fieldLook } from "./input.tsx";

export const Textarea = dress("textarea", `${fieldLook} min-h-16 py-1`);
