import { Label as Parts } from "radix-ui";
import { dress } from "./dress.tsx";

export const Label = dress(Parts.Root, "select-none peer-disabled:opacity-50");
