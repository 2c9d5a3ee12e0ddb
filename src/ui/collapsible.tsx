import { Collapsible as Parts } from "radix-ui";

/** A part that can be folded away; what is folded doesn't exist. */
export const Collapsible = Parts.Root;
export const CollapsibleTrigger = Parts.Trigger;
export const CollapsibleContent = Parts.Content;
