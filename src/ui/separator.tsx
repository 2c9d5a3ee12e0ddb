import { Separator as Parts } from "radix-ui";
import { dress } from "./dress.tsx";

export const Separator = dress(
	Parts.Root,
	"shrink-0 bg-border data-[orientation=horizontal]:h-px data-[orientation=horizontal]:w-full data-[orientation=vertical]:h-full data-[orientation=vertical]:w-px",
);
